#include "shell/mitarbeiter/erinnern.h"

#include <set>

#include "app/leser.h"
#include "app/modell.h"
#include "base/unicode.h"
#include "mitarbeiter/lernen.h"
#include "mitarbeiter/quellen.h"
#include "mitarbeiter/verdichtung.h"
#include "shell/mitarbeiter/gedaechtnissuche.h"
#include "shell/modell.h"
#include "shell/rahmen/sperren.h"

namespace tamrek::mitarbeiter {

using tamrek_agent::LlmProvider;
using tamrek_agent::Verbrauch;

namespace {

// What company systems know better is compared with them before it gets into an answer.
Ergebnis<void> quellen_nachpruefen(Gang& gang, const Json& treffer) {
  std::set<int64_t> gepruefte;
  const auto quellen = anbindungen_leser(gang.state.datenverzeichnis);
  for (size_t i = 0; i < treffer.size() && gepruefte.size() < 3; ++i) {
    if (TRY(gang.speicher.abgebrochen(gang.id))) return {};
    const Json& jeder = treffer.at(i);
    const auto erinnerung = jeder["erinnerung"].int64();
    if (erinnerung && jeder["pflege"]["erneutPruefen"] == Json(true) &&
        jeder["pflege"]["referenz"].is_object() && jeder["version"] == jeder["aktuell"] &&
        gepruefte.insert(*erinnerung).second)
      (void)quelle_pruefen(gang.speicher, *erinnerung, *quellen);  // the fact itself says how that went
  }
  return {};
}

}  // namespace

Ergebnis<KontextEinstellungen> kontextgrenzen(AppState& state, Speicher& speicher) {
  constexpr uint32_t mindestens = 16'384;
  auto leser = TRY(sperren(*state.leser, "leser"));
  const auto modell = tamrek_app::geltendes_modell(leser->store());
  leser.loslassen();
  const uint32_t fenster = modell ? modell->einstellung.fenster : 0;
  if (fenster > 0 && fenster < mindestens)
    return std::unexpected("Das Modell fasst nur " + std::to_string(fenster) +
                           " Token. Der Assistent braucht " + std::to_string(mindestens) + ".");
  return TRY(speicher.einstellungen()).kontext.hoechstens(fenster);
}

Ergebnis<void> erinnern(Gang& gang, const LlmProvider& modell) {
  Speicher& speicher = gang.speicher;
  if (!gang.im_chat() || gang.inhalt["gedaechtnisRevision"].int64() == TRY(speicher.gedaechtnis_revision()))
    return {};
  const bool analysiert = gang.inhalt["analyseVersucht"] == Json(true);
  gang.inhalt.set("analyseVersucht", true);
  if (const auto nachricht = gang.inhalt["nachricht"].int64(); !analysiert && nachricht && *nachricht >= 0) {
    const auto buchen = [&](const Verbrauch& verbrauch) {
      verbrauch_buchen(gang.state, "", "desktop-gedaechtnis-analyse", modell.name(), verbrauch);
    };
    if (const auto gelernt =
            analysieren(speicher, modell, {.arbeit = gang.id, .nachricht = *nachricht}, buchen, gang.stop);
        !gelernt)
      TRY(speicher.setzen(analysehinweis(speicher), gelernt.error().text()));
  }
  if (TRY(speicher.abgebrochen(gang.id))) return {};
  const std::string frage(base::first_chars(gang.inhalt["text"].text_or(), 2'000));
  const auto gefunden = gedaechtnis_suchen(gang.state, speicher, frage);
  gang.inhalt.set("erinnerungsTreffer", nullptr);  // those of an older state may be forgotten by now
  if (!gefunden) return {};
  gang.inhalt.set("erinnerungsTreffer", (*gefunden)["erinnerungen"]);
  return quellen_nachpruefen(gang, (*gefunden)["erinnerungen"]);
}

Ergebnis<void> platz_schaffen(Gang& gang, const LlmProvider& modell, std::string_view system,
                              const Json& auftrag) {
  Speicher& speicher = gang.speicher;
  if (!gang.im_chat() || gang.inhalt["kompressionVersucht"] == Json(true) ||
      !TRY(automatisch_noetig(speicher, TRY(kontextgrenzen(gang.state, speicher)), system, auftrag)))
    return {};
  gang.inhalt.set("kompressionVersucht", true);
  if (const auto verdichtet = verdichten_buchen(gang, modell, false); !verdichtet)
    TRY(speicher.setzen("kompressionHinweis:" + std::to_string(speicher.gespraech),
                        verdichtet.error().text()));
  return {};
}

Ergebnis<bool> verdichten_buchen(Gang& gang, const LlmProvider& modell, bool ausdruecklich) {
  Speicher& speicher = gang.speicher;
  TRY(speicher.setzen(verbrauchsplatz(speicher), ""));
  const auto verdichtet = verdichten(speicher, modell, TRY(kontextgrenzen(gang.state, speicher)),
                                     {.arbeit = gang.id, .ausdruecklich = ausdruecklich}, gang.stop);
  if (const auto verbrauch =
          base::from_json<Verbrauch>(TRY(speicher.meta(verbrauchsplatz(speicher))).value_or("")))
    verbrauch_buchen(gang.state, "", "desktop-gedaechtnis", modell.name(), *verbrauch);
  return verdichtet;
}

}  // namespace tamrek::mitarbeiter
