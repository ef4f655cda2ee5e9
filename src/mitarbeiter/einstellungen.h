#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "base/record.h"

namespace tamrek::mitarbeiter {

// How the model's window is shared between answer, history and memory. Reading does not check the ranges;
// passt() does, where settings are changed and before each request.
struct KontextEinstellungen {
  uint32_t fensterToken = 250'000;
  uint32_t antwortToken = 6'000;
  uint32_t verdichtenAbProzent = 70;
  size_t letzteRunden = 4;  // never compacted
  uint32_t erinnerungToken = 6'000;
  bool automatisch = true;
  bool themenAutomatisch = true;
  bool semantischeSuche = true;
  FIELDS(fensterToken, antwortToken, verdichtenAbProzent, letzteRunden, erinnerungToken, automatisch,
         themenAutomatisch, semantischeSuche)
  DEFAULTED(fensterToken, antwortToken, verdichtenAbProzent, letzteRunden, erinnerungToken, automatisch,
            themenAutomatisch, semantischeSuche)
  static constexpr bool only_known_keys = true;
  bool operator==(const KontextEinstellungen&) const = default;

  // What the settings allow begins higher than what a model must be able to hold.
  static constexpr uint32_t kleinstes_fenster = 16'384, kleinstes_modell = 8'192;
  bool passt(uint32_t mindestens = kleinstes_fenster) const;
  KontextEinstellungen hoechstens(
      uint32_t token) const;  // for a model that can hold less; 0: it doesn't tell
};
inline constexpr const char* kontext_grenzen =
    "Kontext: 16.384–1.048.576 Token; Antwort: 1.024–16.384; Gedächtnis: 1.000–32.000, jeweils höchstens ein "
    "Drittel; Verdichtung: 40–85 %; letzte Runden: 2–20.";

struct Einstellungen {
  bool aktiv = false;  // works on its own: new mail and the like, the daily proposal
  bool proaktiv = true;
  std::string persoenlichkeit =
      "Ich heiße Vemra. Ich arbeite aufmerksam, verlässlich und freundlich. Ich fasse mich kurz, benenne "
      "Unsicherheit und mache konkrete Vorschläge. Ich lerne aus unserer Zusammenarbeit, ohne Erfahrungen "
      "oder Gefühle zu erfinden.";
  uint32_t tageslimit = 120;  // model calls
  KontextEinstellungen kontext;
  FIELDS(aktiv, proaktiv, persoenlichkeit, tageslimit, kontext)
  DEFAULTED(aktiv, proaktiv, persoenlichkeit, tageslimit, kontext)
};

// What is to be changed. The rest stays as it is by then: the user, the assistant and several pages change
// them, and none of them may bring back what it has read before.
struct NeueEinstellungen {
  std::optional<bool> aktiv, proaktiv;
  std::optional<std::string> persoenlichkeit;
  std::optional<uint32_t> tageslimit;
  std::optional<KontextEinstellungen> kontext;
  FIELDS(aktiv, proaktiv, persoenlichkeit, tageslimit, kontext)

  Einstellungen auf(Einstellungen bisher) const {
    if (aktiv) bisher.aktiv = *aktiv;
    if (proaktiv) bisher.proaktiv = *proaktiv;
    if (persoenlichkeit) bisher.persoenlichkeit = *persoenlichkeit;
    if (tageslimit) bisher.tageslimit = *tageslimit;
    if (kontext) bisher.kontext = *kontext;
    return bisher;
  }
};

}  // namespace tamrek::mitarbeiter
