#include "shell/modell/modell.h"

#include <semaphore>

#include "app/api.h"
#include "app/einbetter.h"
#include "app/leser.h"
#include "app/leser/ki.h"
#include "auth/tokenquelle.h"
#include "base/http.h"
#include "base/leistung.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/klingel.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "shell/rahmen/sperren.h"
#include "store/konten.h"

namespace tamrek {

using tamrek_app::Modellzugang;
using Modell = std::shared_ptr<tamrek_agent::LlmProvider>;

base::Result<Modell> modell_nehmen(AppState& state) {
  Modell modell = *state.modell->lock_trotzdem();
  if (!modell) return std::unexpected("Es ist kein Modell eingerichtet.");
  return modell;
}

base::Result<Modellzugang> modellzugang(AppState& state) {
  Modellzugang zugang = TRY(tamrek_app::geltendes_modell(TRY(sperren(*state.leser, "leser"))->store()));
  if (zugang.aus_umgebung) return zugang;
  if (auto hinterlegt = modellschluessel(state); hinterlegt && hinterlegt->gilt_fuer(zugang.einstellung.url))
    zugang.schluessel = std::move(hinterlegt->schluessel);
  return zugang;
}

namespace {
constexpr const char* schluessel_fuer = "llm_schluessel_fuer";

base::Result<void> zuordnen(AppState& state, const std::string& dienst) {
  const auto gemerkt = set_meta(TRY(sperren(*state.leser, "leser"))->store(), schluessel_fuer, dienst);
  if (!gemerkt) return std::unexpected(gemerkt.error().text());
  return {};
}
}  // namespace

std::string dienst(std::string_view url) {
  const auto adresse = base::http::parse_url(base::trim(url));
  return adresse ? adresse->origin() : "";
}

// Without its key the endpoint says best itself what is missing.
std::optional<Modellschluessel> modellschluessel(AppState& state) {
  const auto eintrag = state.anmeldedienst->speicher.lesen(tamrek_auth::eintrag_modell);
  if (!eintrag || !*eintrag || (*eintrag)->erneuerung.value_or("").empty()) return std::nullopt;
  const auto leser = state.leser->lock_trotzdem();
  auto fuer = meta(leser->store(), schluessel_fuer).value_or("");
  if (!fuer) {
    // Earlier versions had one service at a time. The key stays with it, whatever is set up next.
    fuer = dienst(meta(leser->store(), "llm_url").value_or("").value_or(""));
    if (!set_meta(leser->store(), schluessel_fuer, *fuer)) fuer = "";
  }
  return Modellschluessel{*(*eintrag)->erneuerung, *fuer};
}

// In between it is nobody's, so that no crash gives a key to another service.
base::Result<void> modellschluessel_merken(AppState& state, const std::string& schluessel,
                                           std::string_view url) {
  TRY(zuordnen(state, ""));
  auto gemerkt = state.anmeldedienst->speicher.schreiben(
      {.konto = tamrek_auth::eintrag_modell, .erneuerung = schluessel});
  if (!gemerkt) return std::unexpected(gemerkt.error().text());
  return zuordnen(state, dienst(url));
}

base::Result<void> modellschluessel_loeschen(AppState& state) {
  auto geloescht = state.anmeldedienst->speicher.loeschen(tamrek_auth::eintrag_modell);
  if (!geloescht) return std::unexpected(geloescht.error().text());
  return zuordnen(state, "");
}

bool modell_stockt(AppState& state) {
  const Modell modell = *state.modell->lock_trotzdem();
  return modell && modell->stockt();
}
bool modell_vergeben(AppState& state) {
  return state.modellarbeiten > 0 && !modell_stockt(state);
}

void modell_einsetzen(AppState& state, Modell modell) {
  const bool bereit = modell != nullptr;
  const bool stockte = modell_stockt(state);
  *state.modell->lock_trotzdem() = std::move(modell);
  // What the former one has said nothing to is a question for the new one.
  if (stockte) state.mitarbeiter->neu_fragen();
  *state.modell_bereit->lock_trotzdem() = bereit;
  state.neuigkeiten->melden(Neuigkeit::mitarbeiter);  // the chat names its model
}

base::Result<void> einbetter_einsetzen(AppState& state, const Modellzugang& zugang) {
  const std::string modell =
      meta(TRY(sperren(*state.leser, "leser"))->store(), "llm_einbett_modell").value_or("").value_or("");
  if (base::blank(modell)) return {};
  TRY(tamrek_app::Api::einbetter_setzen(
      kern_schrittweise(state, "kern"),
      std::make_shared<tamrek_app::Endpunkteinbetter>(zugang.endpunkt(modell)), std::nullopt));
  return {};
}
base::Result<void> einbetter_abschalten(AppState& state) {
  const auto kern = kern_schrittweise(state, "kern");
  TRY(tamrek_app::Api::einbetter_setzen(kern, nullptr, std::nullopt));
  TRY(kern([](tamrek_app::Api& api) { return api.store_schreiben("llm_einbett_modell", ""); }));
  return {};
}

void modell_starten(AppState& state) {
  const auto geltendes = tamrek_app::geltendes_modell(state.leser->lock_trotzdem()->store());
  if (!geltendes || !geltendes->einstellung.eingerichtet()) return;
  *state.modell_bereit->lock_trotzdem() = true;
  // Calls that need the model before the keychain has answered wait for it.
  const auto gesperrt = std::make_shared<std::counting_semaphore<>>(0);
  state.pool->keep("Modell", [&state, gesperrt] {
    auto platz = state.modell->lock_trotzdem();
    gesperrt->release();
    const auto zugang = modellzugang(state);
    if (!zugang) return;
    *platz = zugang->anbieter();
    platz.loslassen();

    if (const auto gesetzt = einbetter_einsetzen(state, *zugang); !gesetzt)
      state.hinweise->setzen(Hinweisquelle::modell,
                             "Das Einbettungsmodell liess sich nicht einsetzen: " + gesetzt.error());
  });
  gesperrt->acquire();
}

namespace {
constexpr const char* ruht = "llm_ruht";
}  // namespace

void modellruhe_beginnen(AppState& state, const std::string& klage) {
  if (auto leser = sperren(*state.leser)) (void)set_meta((*leser)->store(), ruht, "1");
  // Whoever has switched it off knows that, but not what waits for it.
  state.hinweise->setzen(
      Hinweisquelle::modell,
      *state.modell_bereit->lock_trotzdem()
          ? "Neue Nachrichten werden nicht mehr von selbst zusammengefasst, weil das Modell versagt. Unter "
            "Einstellungen → KI lässt es sich prüfen. " +
                klage
          : "Was der Assistent im Hintergrund tut, wartet, bis unter Einstellungen → KI ein Modell "
            "eingerichtet ist.");
}
void modellruhe_beenden(AppState& state) {
  if (!modellruhe(state)) return;
  if (auto leser = sperren(*state.leser)) (void)set_meta((*leser)->store(), ruht, "");
  state.hinweise->setzen(Hinweisquelle::modell, std::nullopt);
  auto speicher = mitarbeiter::Speicher::oeffnen(state.datenverzeichnis);
  if (const auto weiter = speicher ? speicher->nebenarbeit_geht_weiter() : std::unexpected(speicher.error());
      !weiter)
    leistung::fehler("Hintergrundarbeit wartet weiter: " + weiter.error().text());
  state.mitarbeiter->laeuten();
}
bool modellruhe(AppState& state) {
  auto leser = sperren(*state.leser);
  return leser && meta((*leser)->store(), ruht).value_or("").value_or("") == "1";
}

tamrek_agent::Wartender wartender(Leitung& leitung) {
  return {[&leitung](const std::string& bisher) { leitung.zeigen(bisher); }, leitung.stop()};
}

void verbrauch_buchen(AppState& state, std::string_view konto, std::string_view anlass,
                      std::string_view modell, const tamrek_agent::Verbrauch& verbrauch) {
  if (verbrauch.summe() == 0) return;
  auto leser = sperren(*state.leser);
  if (!leser) return;
  const auto gebucht = tamrek_app::verbrauch_buchen(**leser, konto, anlass, modell, verbrauch, now_ms());
  if (!gebucht)
    leistung::fehler("Verbrauch nicht gebucht (" + std::string(konto) + "/" + std::string(anlass) +
                     "): " + gebucht.error().text());
}

}  // namespace tamrek
