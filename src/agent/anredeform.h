#pragma once

#include <string>
#include <string_view>

namespace tamrek_agent {

// How the user and somebody else address each other, as far as it is known.
enum class Anredeform { offen, du, sie };

// The line that tells a model so; empty when it is not known.
inline std::string anredezeile(Anredeform anrede) {
  if (anrede == Anredeform::offen) return "";
  return std::string("Mit dieser Person wird ") + (anrede == Anredeform::du ? "geduzt" : "gesiezt") + ".\n";
}

// The tone that goes with it, as a sentence to append.
inline std::string_view tonfall(Anredeform anrede) {
  switch (anrede) {
    case Anredeform::du:
      return " Der Ton ist freundlich und direkt: persoenlich, ohne Floskeln, ohne Geschaeftssprache — und "
             "komm zur Sache.";
    case Anredeform::sie:
      return " Der Ton ist sachlich und verbindlich: vollstaendige Saetze, keine Saloppheit, und der "
             "Zusammenhang gehoert dazu statt nur das Ergebnis.";
    case Anredeform::offen:
      break;
  }
  return "";
}

}  // namespace tamrek_agent
