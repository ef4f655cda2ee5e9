#include "shell/mitarbeiter/gedaechtnissuche.h"

#include "agent/einbetten.h"
#include "app/leser.h"
#include "auth/tokenquelle.h"
#include "base/bytes.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "shell/modell/modell.h"
#include "shell/rahmen/sperren.h"
#include "store/konten.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

using Uhr = std::chrono::steady_clock;

class Gedaechtniseinbetter : public Einbetter {
public:
  // All that is asked of it has to be done in this time.
  Gedaechtniseinbetter(AppState& state, tamrek_agent::Endpunkt endpunkt, std::chrono::seconds hoechstens)
      : state_(state),
        bis_(Uhr::now() + hoechstens),
        raum_(base::hex(
            base::sha256(ohne_strich(endpunkt.basis) + "\n" + endpunkt.modell + "\ngedaechtnis-v1"))),
        endpunkt_(std::move(endpunkt)) {}

  const std::string& raum() const override { return raum_; }
  Result<std::vector<Vektor>> einbetten(const std::vector<std::string>& texte) override {
    const auto rest = std::chrono::ceil<std::chrono::seconds>(bis_ - Uhr::now());
    if (rest.count() <= 0) return std::unexpected(nicht_verfuegbar);
    auto einbettungen = tamrek_agent::EinbettAnbieter(endpunkt_, rest).einbetten(texte);
    verbrauch_buchen(state_, "", "desktop-gedaechtnis-suche", endpunkt_.modell,
                     einbettungen ? einbettungen->verbrauch : einbettungen.error().verbrauch());
    if (!einbettungen) return std::unexpected(nicht_verfuegbar);
    return std::move(einbettungen->vektoren);
  }

private:
  static constexpr const char* nicht_verfuegbar =
      "Einbettungsmodell derzeit nicht verfügbar. Wortsuche bleibt verfügbar.";
  static std::string ohne_strich(std::string url) {
    while (url.ends_with('/')) url.pop_back();
    return url;
  }

  AppState& state_;
  const Uhr::time_point bis_;
  const std::string raum_;
  const tamrek_agent::Endpunkt endpunkt_;
};

// Searches with the model, or says why it could not be used.
Result<Json> mit_modell(AppState& state, Speicher& speicher, int64_t gespraech, std::string_view frage,
                        std::chrono::seconds hoechstens) {
  const auto einbetter = gedaechtnis_einbetter(state, hoechstens);
  Json ergebnis = TRY(gedaechtnis_suchen(speicher, gespraech, frage, einbetter ? einbetter->get() : nullptr));
  if (!einbetter) ergebnis.set("suchHinweis", einbetter.error());
  return ergebnis;
}

}  // namespace

base::Result<std::unique_ptr<Einbetter>> gedaechtnis_einbetter(AppState& state,
                                                               std::chrono::seconds hoechstens) {
  auto leser = TRY(sperren(*state.leser, "leser"));
  const std::string modell = meta(leser->store(), "llm_einbett_modell").value_or("").value_or("");
  leser.loslassen();
  if (base::blank(modell)) return nullptr;
  const auto zugang = TRY(modellzugang(state));
  if (!zugang.schluessel && !state.anmeldedienst->speicher.lesen(tamrek_auth::eintrag_modell))
    return std::unexpected("Modellschlüssel konnte nicht gelesen werden.");
  return std::make_unique<Gedaechtniseinbetter>(state, zugang.endpunkt(modell), hoechstens);
}

Result<Json> gedaechtnis_suchen(AppState& state, Speicher& speicher, int64_t gespraech,
                                std::string_view frage) {
  if (!TRY(speicher.einstellungen()).kontext.semantischeSuche)
    return gedaechtnis_suchen(speicher, gespraech, frage);
  return mit_modell(state, speicher, gespraech, frage, std::chrono::seconds(3));
}

Result<Json> gedaechtnis_durchsuchen(AppState& state, Speicher& speicher, int64_t gespraech,
                                     std::string_view frage) {
  return mit_modell(state, speicher, gespraech, frage, std::chrono::seconds(45));
}

}  // namespace tamrek::mitarbeiter
