#include "shell/mitarbeiter/erinnern.h"

#include <set>

#include "app/leser.h"
#include "app/modell.h"
#include "base/unicode.h"
#include "mitarbeiter/initiative.h"
#include "mitarbeiter/lernen.h"
#include "mitarbeiter/quellen.h"
#include "mitarbeiter/verdichtung.h"
#include "shell/mitarbeiter/gedaechtnissuche.h"
#include "shell/mitarbeiter/protokoll.h"
#include "shell/modell/modell.h"
#include "shell/rahmen/sperren.h"

namespace tamrek::mitarbeiter {

using tamrek_agent::LlmProvider;
using tamrek_agent::Verbrauch;

namespace {

// What company systems know better is compared with them before it gets into an answer.
Result<void> quellen_nachpruefen(Gang& gang, const Json& treffer) {
  std::set<int64_t> gepruefte;
  const auto quellen = fachquellen(gang);
  for (size_t i = 0; i < treffer.size() && gepruefte.size() < 3; ++i) {
    if (TRY(gang.speicher.abgebrochen(gang.id))) return {};
    const Json& jeder = treffer.at(i);
    const auto erinnerung = jeder["erinnerung"].int64();
    if (erinnerung && jeder["pflege"]["erneutPruefen"] == Json(true) &&
        jeder["pflege"]["referenz"].is_object() && jeder["version"] == jeder["aktuell"] &&
        gepruefte.insert(*erinnerung).second)
      (void)quelle_pruefen(gang.speicher, gang.gespraech, *erinnerung,
                           *quellen);  // the fact itself says how that went
  }
  return {};
}

// Old rounds are compacted while nobody waits for an answer.
Result<void> nachverdichten(Gang& gang, const LlmProvider& modell) {
  const KontextEinstellungen grenzen = TRY(kontextgrenzen(gang.state, gang.speicher));
  while (!gang.unterbrochen() && TRY(verdichten_lohnt(gang.speicher, gang.gespraech, grenzen)))
    if (!verdichten_buchen(gang, modell, false).value_or(false)) break;
  return {};
}

}  // namespace

Result<KontextEinstellungen> kontextgrenzen(AppState& state, Speicher& speicher) {
  constexpr uint32_t mindestens = KontextEinstellungen::kleinstes_modell;
  const std::shared_ptr<LlmProvider> modell = *state.modell->lock_trotzdem();
  const uint32_t fenster = modell ? modell->fenster() : 0;
  if (fenster > 0 && fenster < mindestens)
    return std::unexpected("Das Modell fasst nur " + std::to_string(fenster) +
                           " Token. Der Assistent braucht " + std::to_string(mindestens) + ".");
  return TRY(speicher.einstellungen()).kontext.hoechstens(fenster);
}

Result<void> lernen(Gang& gang) {
  constexpr uint32_t versuche = 3;
  constexpr int64_t pause_ms = 120'000;
  Speicher& speicher = gang.speicher;
  const NeueNachricht neue{.arbeit = gang.id, .nachricht = gang.inhalt.nachricht};
  const std::shared_ptr<LlmProvider> modell = *gang.state.modell->lock_trotzdem();
  Result<bool> gelernt = false;
  if (modell)
    gelernt = analysieren(
        speicher, gang.gespraech, *modell, neue,
        [&](const Verbrauch& verbrauch) {
          verbrauch_buchen(gang.state, "", "desktop-gedaechtnis-analyse", modell->name(), verbrauch);
        },
        gang.stop);
  if (!gelernt) TRY(speicher.setzen(analysehinweis(gang.gespraech), gelernt.error().text()));
  if (gelernt.value_or(true)) {
    if (gelernt) TRY(widerspruch_melden(speicher, gang.gespraech, neue.arbeit, neue.nachricht, now_ms()));
    if (modell) TRY(nachverdichten(gang, *modell));
    return speicher.beenden(gang.id);
  }
  // The user asks something else, or nobody answers. What he has told waits for a better moment.
  gang.inhalt.gewichen = gang.unterbrochen();
  if (!gang.inhalt.gewichen) {
    if (++gang.inhalt.lernversuche >= versuche) return speicher.beenden(gang.id);
    gang.inhalt.bereitMs = now_ms() + pause_ms / gang.state.zeitraffer;
  }
  return speicher.vormerken(gang.id, gang.inhalt);
}

Result<void> erinnern(Gang& gang) {
  Speicher& speicher = gang.speicher;
  if (!gang.im_chat() || gang.inhalt.gedaechtnisRevision == TRY(speicher.gedaechtnis_revision())) return {};
  const std::string frage(base::first_chars(gang.inhalt.text, 2'000));
  const auto gefunden = gedaechtnis_suchen(gang.state, speicher, gang.gespraech, frage);
  gang.inhalt.erinnerungsTreffer = nullptr;  // those of an older state may be forgotten by now
  if (!gefunden) return {};
  gang.inhalt.erinnerungsTreffer = (*gefunden)["erinnerungen"];
  return quellen_nachpruefen(gang, (*gefunden)["erinnerungen"]);
}

Result<void> platz_schaffen(Gang& gang, const LlmProvider& modell, std::string_view system,
                            const Json& auftrag) {
  Speicher& speicher = gang.speicher;
  if (!gang.im_chat() || gang.inhalt.kompressionVersucht ||
      !TRY(automatisch_noetig(speicher, gang.gespraech, TRY(kontextgrenzen(gang.state, speicher)), system,
                              auftrag)))
    return {};
  gang.inhalt.kompressionVersucht = true;
  if (const auto verdichtet = verdichten_buchen(gang, modell, false); !verdichtet)
    TRY(speicher.setzen("kompressionHinweis:" + std::to_string(gang.gespraech), verdichtet.error().text()));
  return {};
}

Result<bool> verdichten_buchen(Gang& gang, const LlmProvider& modell, bool ausdruecklich) {
  Speicher& speicher = gang.speicher;
  TRY(speicher.setzen(verbrauchsplatz(gang.gespraech), ""));
  const auto verdichtet =
      verdichten(speicher, gang.gespraech, modell, TRY(kontextgrenzen(gang.state, speicher)),
                 {.arbeit = gang.id, .ausdruecklich = ausdruecklich}, gang.stop);
  if (const auto verbrauch =
          base::from_json<Verbrauch>(TRY(speicher.meta(verbrauchsplatz(gang.gespraech))).value_or("")))
    verbrauch_buchen(gang.state, "", "desktop-gedaechtnis", modell.name(), *verbrauch);
  return verdichtet;
}

}  // namespace tamrek::mitarbeiter
