#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "dokument/fehler.h"

// Reads a part of an office document piece by piece. Prefixes are dropped from all names. Document types are
// refused, because they can pull files of this computer into a document.
namespace tamrek_dokument::xml {

struct Attribut {
  std::string_view name;  // without its prefix
  std::string_view roh;   // as it stands between the quotes
};

// Valid until the next piece is read.
struct Stueck {
  enum class Art { start, ende, text } art;
  std::string_view name;  // of the element
  std::string_view text;
  std::span<const Attribut> attribute;

  std::optional<std::string> attr(std::string_view name) const;
};

class Leser {
public:
  Leser(std::string teil, uint64_t tiefe);
  Leser(const Leser&) = delete;
  Leser& operator=(const Leser&) = delete;

  // None at the end. An empty element comes as its start and its end. Text comes in several pieces when there
  // are references in it; a reference to an unknown entity is left out.
  Result<std::optional<Stueck>> weiter();

private:
  using Moeglich = Result<std::optional<Stueck>>;  // none: there was nothing to tell

  Moeglich tag();
  Moeglich starten();
  Moeglich beenden();
  Moeglich verweis();
  Result<std::string_view> abschnitt(size_t anfang, std::string_view ende);
  Result<void> attribut();
  Result<void> keines_doppelt();
  Stueck text(std::string_view inhalt);
  std::string_view name_nehmen();
  void leerraum();

  std::string teil_;
  std::string_view rest_;
  size_t tiefe_;
  std::vector<std::string_view> offen_;   // full names
  std::optional<std::string_view> leer_;  // the element whose end is still to be told
  std::vector<Attribut> attribute_;
  std::vector<std::string_view> volle_namen_;
  std::string puffer_;
};

}  // namespace tamrek_dokument::xml
