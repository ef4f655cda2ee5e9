#include "app/rueckmeldung.h"

#include "base/unicode.h"

namespace tamrek_app {

std::expected<void, std::string> Rueckmeldung::taugt() const {
  if (base::blank(titel))
    return std::unexpected("Ohne Überschrift lässt sich der Vorgang später nicht wiederfinden.");
  if (base::char_count(titel) > 160)
    return std::unexpected("Die Überschrift ist zu lang — sie soll in eine Zeile passen.");
  if (base::blank(text)) return std::unexpected("Ohne Beschreibung steht im Vorgang nur eine Überschrift.");
  return {};
}

std::string Rueckmeldung::rumpf() const {
  const auto oder = [](std::string_view wert, std::string_view sonst) {
    return std::string(base::blank(wert) ? sonst : base::trim(wert));
  };
  std::string rumpf = oder(text, "_(ohne Beschreibung)_") + "\n\n---\n\n";
  rumpf += "* Fassung: " + oder(fassung, "—") + "\n";
  rumpf += "* System: " + oder(system, "—") + "\n";
  rumpf += "* Postfächer: " + oder(postfaecher, "—") + "\n";
  if (!base::blank(protokoll)) {
    rumpf += "\n<details><summary>Leistungsprotokoll (letzte Zeilen)</summary>\n\n```\n";
    rumpf += base::trim_end(protokoll);
    rumpf += "\n```\n\n</details>\n";
  }
  return rumpf;
}

std::string protokoll_kuerzen(std::string_view protokoll) {
  constexpr size_t hoechstens = 4000;  // characters
  const size_t laenge = base::char_count(protokoll);
  if (laenge <= hoechstens) return std::string(base::trim(protokoll));
  protokoll.remove_prefix(base::first_chars(protokoll, laenge - hoechstens).size());
  if (const size_t zeile = protokoll.find('\n'); zeile != protokoll.npos) protokoll.remove_prefix(zeile + 1);
  return "… (gekürzt)\n" + std::string(base::trim_end(protokoll));
}

}  // namespace tamrek_app
