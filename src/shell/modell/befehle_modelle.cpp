// Setting up the language model and the one for the search by meaning.
#include "agent/assist.h"
#include "agent/schema.h"
#include "app/api.h"
#include "app/einbetter.h"
#include "app/konto.h"
#include "auth/schluesselbund.h"
#include "base/http.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "shell/modell/einbetten.h"
#include "shell/modell/modell.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/sperren.h"
#include "store/einbettung.h"
#include "store/konten.h"

namespace tamrek {
namespace {

using tamrek_agent::LlmError;
using tamrek_agent::LlmProvider;
using tamrek_agent::Verbrauch;
using tamrek_app::Modellzugang;

void buchen(AppState& state, std::string_view anlass, const Modellzugang& zugang,
            const Verbrauch& verbrauch) {
  auto leser = sperren(*state.leser);
  if (!leser) return;
  const auto konto = hauptkonto(**leser);
  leser->loslassen();
  if (konto && *konto) verbrauch_buchen(state, **konto, anlass, zugang.einstellung.modell, verbrauch);
}

// One small question, which shows whether address, model and key go together. It is paid like any other.
base::Result<Verbrauch, LlmError> modell_probe(AppState& state, const Modellzugang& zugang,
                                               const LlmProvider& modell, const Leitung& leitung) {
  const auto antwort = modell.complete_json(
      {"Antworte ausschliesslich mit dem geforderten JSON.", "Sage hallo.",
       tamrek_agent::schema::objekt({{"gruss", tamrek_agent::schema::text()}}), /*max_tokens=*/4000},
      leitung.stop());
  const Verbrauch verbrauch = antwort ? antwort->verbrauch : antwort.error().verbrauch();
  buchen(state, "modellprobe", zugang, verbrauch);
  if (!antwort) return std::unexpected(antwort.error());
  return verbrauch;
}

Result<void> merken(AppState& state, const tamrek_app::ModellEinstellung& einstellung) {
  auto leser = TRY(sperren(*state.leser, "leser"));
  return tamrek_app::modell_merken(leser->store(), einstellung);
}

// Made up, so that trying a model tells it nothing.
const tamrek_agent::AssistEingabe& probenachricht() {
  static const tamrek_agent::AssistEingabe nachricht{
      .von = "Martina Kessler <m.kessler@kessler-bau.example>",
      .betreff = "Angebot 2024-118 — Rückfrage und Termin",
      .text =
          "Guten Tag,\n\nvielen Dank für Ihr Angebot 2024-118. Zwei Punkte dazu:\n\nIn Position 4 "
          "(Blechverkleidung Nordseite) stehen 18 laufende Meter, nach unserem Aufmass sind es 21. Bitte "
          "prüfen und berichtigen Sie das.\n\nAusserdem würden wir das Angebot gern mit Ihnen durchgehen, am "
          "Dienstag um 14:00 Uhr bei uns im Büro. Sonst ginge auch Mittwoch oder Donnerstag.\n\nDie "
          "endgültige Fassung brauchen wir bis Freitag, sonst verschiebt sich der Bauabschnitt.\n\nMit "
          "freundlichen Grüssen\nMartina Kessler\nKessler Bau GmbH\nTelefon 030 555 0118",
      .faden = {}};
  return nachricht;
}

// ---- the text model

// The models for the search by meaning, each under its service's address: one goes with its service, and
// comes back with it. When the user has switched it off, none is kept, and none comes back.
constexpr const char* fruehere_einbetter = "llm_einbett_zuvor";

tamrek_app::Result<base::Json> fruehere(tamrek_store::Store& store) {
  auto gemerkt = base::Json::parse(TRY(meta(store, fruehere_einbetter)).value_or(""));
  return gemerkt && gemerkt->is_object() ? std::move(*gemerkt) : base::Json::object();
}

Result<void> einbetter_merken(AppState& state, const Modellzugang& bisher) {
  if (!bisher.einstellung.eingerichtet()) return {};
  auto leser = TRY(sperren(*state.leser, "leser"));
  const std::string modell = TRY(meta(leser->store(), "llm_einbett_modell")).value_or("");
  if (modell.empty()) return {};
  base::Json alle = TRY(fruehere(leser->store()));
  alle.set(bisher.adresse(), modell);
  TRY(set_meta(leser->store(), fruehere_einbetter, alle.write()));
  return {};
}

Result<void> einbetter_zurueckholen(AppState& state, const Modellzugang& zugang) {
  {
    auto leser = TRY(sperren(*state.leser, "leser"));
    const std::string modell = TRY(fruehere(leser->store()))[zugang.adresse()].text_or();
    if (modell.empty()) return {};
    TRY(set_meta(leser->store(), "llm_einbett_modell", modell));
  }
  TRY(einbetter_einsetzen(state, zugang));
  return alles_einbetten(state);
}

Result<void> modell_abschalten(AppState& state) {
  TRY(einbetter_merken(state, TRY(modellzugang(state))));
  TRY(merken(state, {}));
  modell_einsetzen(state, nullptr);
  return einbetter_abschalten(state);
}

// Key and setting go together: a new key must never reach the old endpoint.
Result<void> uebernehmen(AppState& state, const Modellzugang& zugang) {
  const auto bisher = modellschluessel(state);
  if (zugang.schluessel) TRY(modellschluessel_merken(state, *zugang.schluessel, zugang.einstellung.url));
  if (auto gemerkt = merken(state, zugang.einstellung); !gemerkt) {
    if (zugang.schluessel && bisher)
      (void)modellschluessel_merken(state, bisher->schluessel, bisher->dienst);
    else if (zugang.schluessel)
      (void)modellschluessel_loeschen(state);
    return gemerkt;
  }
  modell_einsetzen(state, zugang.anbieter());
  modellruhe_beenden(state);
  return {};
}

// The one that the same service has had before.
std::optional<std::string> bekannter_schluessel(AppState& state, const Modellzugang& bisher,
                                                const Modellzugang& neu) {
  if (bisher.schluessel && dienst(bisher.einstellung.url) == dienst(neu.einstellung.url))
    return bisher.schluessel;
  const auto hinterlegt = modellschluessel(state);
  if (!hinterlegt || !hinterlegt->gilt_fuer(neu.einstellung.url)) return std::nullopt;
  return hinterlegt->schluessel;
}

Result<void> modell_setzen(AppState& state, Leitung& leitung, std::string url, std::string modell,
                           std::optional<std::string> schluessel) {
  const Modellzugang bisher = TRY(modellzugang(state));
  Modellzugang zugang{{std::string(base::trim(url)), std::string(base::trim(modell)), /*denken=*/false}, {}};
  if (zugang.einstellung.url.empty()) return modell_abschalten(state);
  if (!zugang.einstellung.url.starts_with("http://") && !zugang.einstellung.url.starts_with("https://"))
    return std::unexpected("Der Endpunkt muss mit http:// oder https:// beginnen.");
  // The address is kept with the settings and named in messages; only the key goes to the keychain.
  if (const auto adresse = base::http::parse_url(zugang.einstellung.url);
      adresse && !(adresse->user + adresse->password).empty())
    return std::unexpected("Zugangsdaten gehören nicht in die Adresse. Dafür gibt es den Schlüssel.");
  if (zugang.einstellung.modell.empty())
    return std::unexpected("Es fehlt der Name des Modells — etwa „qwen3-32b“.");
  const std::string_view neuer = base::trim(schluessel ? std::string_view(*schluessel) : "");
  zugang.schluessel = neuer.empty() ? bekannter_schluessel(state, bisher, zugang) : std::string(neuer);

  auto anbieter = zugang.anbieter();
  auto probe = modell_probe(state, zugang, *anbieter, leitung);
  if (!probe && (probe.error().status() == 400 || probe.error().status() == 422)) {
    // Some endpoints don't know the switch that asks for an answer without thinking.
    const std::string ohne = probe.error().text();
    zugang.einstellung.denken = true;
    anbieter = zugang.anbieter();
    probe = modell_probe(state, zugang, *anbieter, leitung);
    if (!probe)
      return std::unexpected("Der Endpunkt nimmt weder eine Anfrage ohne Denkmodus (" + ohne +
                             ") noch eine mit (" + probe.error().text() + ").");
  }
  if (!probe) return std::unexpected(probe.error().text());
  // A model that says hello may still not be able to assess a message.
  const auto einschaetzung = tamrek_agent::assess(*anbieter, probenachricht(), {.stop = leitung.stop()});
  buchen(state, "modellprobe", zugang,
         einschaetzung ? einschaetzung->second : einschaetzung.error().verbrauch());
  if (!einschaetzung) return std::unexpected(einschaetzung.error().text());

  zugang.einstellung.eigenheiten = anbieter->eigenheiten();
  zugang.einstellung.fenster = anbieter->fenster_erfragen(leitung.stop());
  TRY(leitung.noch_gewollt());
  const bool anderer_dienst = !zugang.gleicher_dienst(bisher);
  if (anderer_dienst) TRY(einbetter_merken(state, bisher));
  TRY(uebernehmen(state, zugang));
  if (!anderer_dienst) return einbetter_einsetzen(state, zugang);
  TRY(einbetter_abschalten(state));
  return einbetter_zurueckholen(state, zugang);
}

Result<std::string> modell_pruefen(AppState& state, Leitung& leitung) {
  const Modellzugang zugang = TRY(modellzugang(state));
  if (!zugang.einstellung.eingerichtet()) return std::unexpected("Es ist noch kein Modell eingerichtet.");
  const auto modell = zugang.anbieter();
  const auto verbrauch = modell_probe(state, zugang, *modell, leitung);
  if (!verbrauch) return std::unexpected(verbrauch.error().text());
  modellruhe_beenden(state);
  return modell->name() + " antwortet (" + std::to_string(verbrauch->summe()) + " Token).";
}

// What is set up goes on without it, if it can.
Result<void> modell_schluessel_entfernen(AppState& state) {
  TRY(modellschluessel_loeschen(state));
  const Modellzugang zugang = TRY(modellzugang(state));
  if (!zugang.einstellung.eingerichtet() || zugang.aus_umgebung) return {};
  modell_einsetzen(state, zugang.anbieter());
  return einbetter_einsetzen(state, zugang);
}

constexpr const char* kein_endpunkt = "Es ist kein Endpunkt eingerichtet.";

struct VarianteDto {
  std::string name;
  bool denken = false;
  uint64_t dauerMs = 0;
  uint32_t eingabeToken = 0, ausgabeToken = 0;
  std::optional<std::string> probe, fehler;
  FIELDS(name, denken, dauerMs, eingabeToken, ausgabeToken, probe, fehler)
};

Result<std::vector<VarianteDto>> modell_vergleichen(AppState& state, Leitung& leitung) {
  Modellzugang zugang = TRY(modellzugang(state));
  if (!zugang.einstellung.eingerichtet()) return std::unexpected(kein_endpunkt);
  std::vector<VarianteDto> varianten;
  Verbrauch summe;
  for (const bool denken : {false, true}) {
    zugang.einstellung.denken = denken;
    const auto beginn = std::chrono::steady_clock::now();
    const auto antwort = tamrek_agent::assess(*zugang.anbieter(), probenachricht(), {.stop = leitung.stop()});
    const auto dauer = std::chrono::steady_clock::now() - beginn;
    const Verbrauch verbrauch = antwort ? antwort->second : antwort.error().verbrauch();
    summe += verbrauch;
    VarianteDto variante{
        .name = denken ? "Mit Denkmodus" : "Ohne Denkmodus",
        .denken = denken,
        .dauerMs = static_cast<uint64_t>(std::chrono::floor<std::chrono::milliseconds>(dauer).count()),
        .eingabeToken = verbrauch.eingabe_token,
        .ausgabeToken = verbrauch.ausgabe_token};
    if (antwort)
      variante.probe = tamrek_agent::dringlichkeitswort(antwort->first.priority) + " · " +
                       std::to_string(antwort->first.bullets.size()) + " Stichpunkte";
    else
      variante.fehler = antwort.error().text();
    varianten.push_back(std::move(variante));
  }
  buchen(state, "vergleich", zugang, summe);
  return varianten;
}

Result<void> modell_denkmodus_setzen(AppState& state, bool denken) {
  Modellzugang zugang = TRY(modellzugang(state));
  if (!zugang.einstellung.eingerichtet()) return std::unexpected(kein_endpunkt);
  zugang.einstellung.denken = denken;
  return uebernehmen(state, zugang);
}

// ---- the search by meaning

struct EinbettDto {
  uint64_t breite = 0;
  uint64_t verworfen = 0;  // vectors that have to be made again
  FIELDS(breite, verworfen)
};

Result<EinbettDto> einbett_modell_setzen(AppState& state, Leitung& leitung, std::string modell) {
  modell = base::trim(modell);
  if (modell.empty()) {
    TRY(set_meta(TRY(sperren(*state.leser, "leser"))->store(), fruehere_einbetter, ""));
    TRY(einbetter_abschalten(state));
    return EinbettDto();
  }
  const Modellzugang zugang = TRY(modellzugang(state));
  if (!zugang.einstellung.eingerichtet())
    return std::unexpected(
        "Richte zuerst den Endpunkt beim Textmodell ein — das Einbettungsmodell spricht denselben.");
  const auto einbetter = std::make_shared<tamrek_app::Endpunkteinbetter>(zugang.endpunkt(modell));
  const auto breite = einbetter->breite_erfragen(leitung.stop());
  if (!breite)
    return std::unexpected("Der Endpunkt nimmt „" + modell +
                           "“ nicht als Einbettungsmodell: " + breite.error().text());
  TRY(leitung.noch_gewollt());
  const uint64_t verworfen =
      TRY(tamrek_app::Api::einbetter_setzen(kern_schrittweise(state, "kern"), einbetter, *breite));
  TRY(alles_einbetten(state));
  return EinbettDto{*breite, verworfen};
}

// ---- the settings

struct ModellDto {
  std::string url, modell;
  bool hatSchluessel = false, bereit = false, denken = false;
  std::string schluesselFuer;  // the service that it is for: scheme, host and port
  std::string einbettModell;
  uint64_t einbettBreite = 0;
  uint64_t einbettRueckstand = 0;  // texts without their vector
  uint32_t fenster = 0;            // tokens that the model can hold; 0: it doesn't tell
  FIELDS(url, modell, hatSchluessel, schluesselFuer, bereit, denken, einbettModell, einbettBreite,
         einbettRueckstand, fenster)
};

Result<ModellDto> modell_lesen(AppState& state) {
  tamrek_auth::schluesselbund::wieder_fragen();
  const Modellzugang zugang = TRY(modellzugang(state));
  const auto hinterlegt = modellschluessel(state);
  ModellDto dto{.url = zugang.einstellung.url,
                .modell = zugang.einstellung.modell,
                .hatSchluessel = hinterlegt || zugang.schluessel,
                .bereit = *state.modell_bereit->lock_trotzdem(),
                .denken = zugang.einstellung.denken,
                .schluesselFuer = hinterlegt ? hinterlegt->dienst : dienst(zugang.einstellung.url),
                .fenster = zugang.einstellung.fenster};
  auto leser = TRY(sperren(*state.leser, "leser"));
  tamrek_store::Store& store = leser->store();
  dto.einbettRueckstand = embed_backlog(store).value_or(0);
  if (!dto.bereit) return dto;
  dto.einbettModell = meta(store, "llm_einbett_modell").value_or("").value_or("");
  if (!dto.einbettModell.empty())
    dto.einbettBreite =
        base::parse_u32(meta(store, "llm_einbett_breite").value_or("").value_or("")).value_or(0);
  return dto;
}

}  // namespace

BEFEHLE(modelle) {
  return {
      befehl("einbett_modell_setzen", einbett_modell_setzen, "modell").nebenher(),
      befehl("has_model", [](AppState& state) { return *state.modell_bereit->lock_trotzdem(); }),
      befehl("modell_denkmodus_setzen", modell_denkmodus_setzen, "denken").nebenher(),
      befehl("modell_lesen", modell_lesen).nebenher(),
      befehl("modell_pruefen", modell_pruefen).nebenher(),
      befehl("modell_schluessel_entfernen", modell_schluessel_entfernen).nebenher(),
      befehl("modell_setzen", modell_setzen, "url", "modell", "schluessel").nebenher(),
      befehl("modell_vergleichen", modell_vergleichen).nebenher(),
  };
}

}  // namespace tamrek
