#include "shell/mitarbeiter/gedaechtnissuche.h"

#include "agent/einbetten.h"
#include "app/leser.h"
#include "auth/tokenquelle.h"
#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "shell/modell.h"
#include "shell/rahmen/sperren.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

class Gedaechtniseinbetter : public Einbetter {
public:
  Gedaechtniseinbetter(AppState& state, tamrek_agent::Endpunkt endpunkt)
      : state_(state),
        raum_(base::hex(
            base::sha256(ohne_strich(endpunkt.basis) + "\n" + endpunkt.modell + "\ngedaechtnis-v1"))),
        anbieter_(std::move(endpunkt)) {}

  const std::string& raum() const override { return raum_; }
  Ergebnis<std::vector<Vektor>> einbetten(const std::vector<std::string>& texte) override {
    auto einbettungen = anbieter_.einbetten(texte);
    verbrauch_buchen(state_, "", "desktop-gedaechtnis-suche", anbieter_.modell(),
                     einbettungen ? einbettungen->verbrauch : einbettungen.error().verbrauch());
    if (!einbettungen)
      return std::unexpected("Einbettungsmodell derzeit nicht verfügbar. Wortsuche bleibt verfügbar.");
    return std::move(einbettungen->vektoren);
  }

private:
  static std::string ohne_strich(std::string url) {
    while (url.ends_with('/')) url.pop_back();
    return url;
  }

  AppState& state_;
  const std::string raum_;
  const tamrek_agent::EinbettAnbieter anbieter_;
};

// Searches with the model, or says why it could not be used.
Ergebnis<Json> mit_modell(AppState& state, Speicher& speicher, std::string_view frage) {
  const auto einbetter = gedaechtnis_einbetter(state);
  Json ergebnis = TRY(gedaechtnis_suchen(speicher, frage, einbetter ? einbetter->get() : nullptr));
  if (!einbetter) ergebnis.set("suchHinweis", einbetter.error());
  return ergebnis;
}

}  // namespace

std::expected<std::unique_ptr<Einbetter>, std::string> gedaechtnis_einbetter(AppState& state) {
  auto leser = TRY(sperren(*state.leser, "leser"));
  const std::string modell = leser->store().meta("llm_einbett_modell").value_or("").value_or("");
  leser.loslassen();
  if (base::blank(modell)) return nullptr;
  const auto zugang = TRY(modellzugang(state));
  if (!zugang.schluessel && !state.anmeldedienst->speicher.lesen(tamrek_auth::eintrag_modell))
    return std::unexpected("Modellschlüssel konnte nicht gelesen werden.");
  return std::make_unique<Gedaechtniseinbetter>(state, zugang.endpunkt(modell));
}

Ergebnis<Json> gedaechtnis_suchen(AppState& state, Speicher& speicher, std::string_view frage) {
  if (!TRY(speicher.einstellungen()).kontext.semantischeSuche) return gedaechtnis_suchen(speicher, frage);
  return mit_modell(state, speicher, frage);
}

Ergebnis<Json> gedaechtnis_durchsuchen(AppState& state, Speicher& speicher, std::string_view frage) {
  return mit_modell(state, speicher, frage);
}

}  // namespace tamrek::mitarbeiter
