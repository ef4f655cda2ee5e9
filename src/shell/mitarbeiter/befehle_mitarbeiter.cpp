// The assistant: its conversations, approvals and settings.
#include "shell/mitarbeiter/befehle_mitarbeiter.h"
#include "agent/provider.h"
#include "app/ausgenommen.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "core/grenzen.h"
#include "mitarbeiter/klingel.h"
#include "mitarbeiter/vergessen.h"
#include "shell/mitarbeiter/geschriebenes.h"
#include "shell/mitarbeiter/stand.h"
#include "shell/mitarbeiter/vorenthalten.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

using base::Json;
using mitarbeiter::Result;
using mitarbeiter::Speicher;
using std::string;
using Gespraech = std::optional<int64_t>;
using mitarbeiter::allgemein;

// ---- chat

mitarbeiter::Result<void> mailbezug_pruefen(const AppState& state, const Json& kontext) {
  const string *kennung = kontext["kennung"].text(), *konto = kontext["konto"].text();
  if (kontext["art"] != Json("mail") || !kennung || !konto || kontext.write().size() > 4'000)
    return std::unexpected("Der ausgewählte Mailbezug ist ungültig.");
  auto leser = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
  if (!leser) return std::unexpected(leser.error().text());
  const auto nachricht = message(*leser, *konto, *kennung);
  if (!nachricht) return std::unexpected(nachricht.error().text());
  if (!*nachricht) return std::unexpected("Die ausgewählte Nachricht ist nicht mehr vorhanden.");
  if (const auto erlaubt = tamrek_app::ki_erlaubt(leser->store(), *konto); !erlaubt)
    return std::unexpected(erlaubt.error().text());
  return {};
}

mitarbeiter::Result<void> senden(AppState& state, const Rufer& rufer, mitarbeiter::Eingabe eingabe) {
  TRY(im_hauptfenster(rufer));
  if (eingabe.kontext) TRY(mailbezug_pruefen(state, *eingabe.kontext));
  if (base::blank(eingabe.text) || eingabe.text.size() > tamrek_core::grenzen::chatnachricht)
    return std::unexpected("Bitte eine Nachricht mit höchstens 20.000 Zeichen eingeben.");
  const int64_t gespraech = eingabe.gespraech.value_or(allgemein);
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  TRY(speicher.annehmen(eingabe, now_ms(),
                        [&] { return mitarbeiter::nicht_zu_stoppen(state, speicher, gespraech); }));
  if (TRY(speicher.geht_vor(gespraech))) state.mitarbeiter->vorlassen(gespraech);
  return {};
}

mitarbeiter::Result<void> stoppen(AppState& state, Speicher& speicher, int64_t gespraech) {
  TRY(speicher.abbrechen(gespraech, now_ms(),
                         TRY(mitarbeiter::nicht_zu_stoppen(state, speicher, gespraech))));
  TRY(speicher.setzen("status", "Bereit"));  // what it said was of this job
  state.mitarbeiter->anhalten(gespraech);
  return {};
}
mitarbeiter::Result<void> abbrechen(AppState& state, const Rufer& rufer, Gespraech gespraech) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech.value_or(allgemein)));
  return stoppen(state, speicher, gespraech.value_or(allgemein));
}

mitarbeiter::Result<Json> stand(AppState& state, const Rufer& rufer, Gespraech gespraech) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech.value_or(allgemein)));
  std::optional<string> name;
  if (const auto modell = *state.modell->lock_trotzdem()) name = modell->name();
  return mitarbeiter::stand(speicher, gespraech.value_or(allgemein), state.datenverzeichnis, name);
}

mitarbeiter::Result<Json> ausfuhr(AppState& state, const Rufer& rufer, Gespraech gespraech) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech.value_or(allgemein)));
  return mitarbeiter::ausfuhr(speicher, gespraech.value_or(allgemein));
}

mitarbeiter::Result<void> gelesen(AppState& state, const Rufer& rufer, int64_t bis) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer));
  return mitarbeiter::gelesen(speicher, bis);
}

mitarbeiter::Result<int64_t> gespraech_neu(AppState& state, const Rufer& rufer, string titel) {
  return TRY(mitarbeiter_oeffnen(state, rufer)).gespraech_neu(titel, now_ms());
}

mitarbeiter::Result<void> gespraech_aendern(AppState& state, const Rufer& rufer, int64_t id, string titel,
                                            bool archiviert) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, id));
  TRY(speicher.gespraech_aendern(id, titel, archiviert));
  if (archiviert) TRY(stoppen(state, speicher, id));
  return {};
}

// ---- approvals, memory, settings

mitarbeiter::Result<void> entscheiden(AppState& state, const Rufer& rufer, int64_t id, bool erlauben) {
  return TRY(mitarbeiter_oeffnen(state, rufer)).entscheiden(allgemein, id, erlauben, now_ms());
}

mitarbeiter::Result<void> merken(AppState& state, const Rufer& rufer, string art, string text) {
  return TRY(mitarbeiter_oeffnen(state, rufer)).merken(allgemein, art, text, "Nutzer", now_ms());
}

mitarbeiter::Result<void> vergessen(AppState& state, const Rufer& rufer, int64_t id) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer));
  TRY(mitarbeiter::vergessen(speicher, id));
  return restlos(speicher, "Der Eintrag ist vergessen");
}

mitarbeiter::Result<void> einstellen(AppState& state, const Rufer& rufer,
                                     mitarbeiter::NeueEinstellungen einstellungen) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer));
  return mitarbeiter::einstellen(state, speicher, einstellungen);
}

}  // namespace

mitarbeiter::Result<Speicher> mitarbeiter_oeffnen(AppState& state, const Rufer& rufer, int64_t gespraech) {
  TRY(im_hauptfenster(rufer));
  Speicher speicher = TRY(Speicher::oeffnen(state.datenverzeichnis));
  speicher.db().on_change([&state] {
    state.neuigkeiten->melden(Neuigkeit::mitarbeiter);
    state.mitarbeiter->laeuten();
  });
  TRY(speicher.gespraech_pruefen(gespraech));
  return speicher;
}

BEFEHLE(mitarbeiter) {
  return {
      befehl("agent_abbrechen", abbrechen, "gespraech").nebenher(),
      befehl("agent_einstellen", einstellen, "einstellungen").nebenher(),
      befehl("agent_entscheiden", entscheiden, "id", "erlauben").nebenher(),
      befehl("agent_export", ausfuhr, "gespraech").nebenher(),
      befehl("agent_gelesen", gelesen, "bis").nebenher(),
      befehl("agent_gespraech_aendern", gespraech_aendern, "id", "titel", "archiviert").nebenher(),
      befehl("agent_gespraech_neu", gespraech_neu, "titel").nebenher(),
      befehl("agent_merken", merken, "art", "text").nebenher(),
      befehl("agent_senden", senden).nebenher(),
      befehl("agent_stand", stand, "gespraech").nebenher(),
      befehl("agent_vergessen", vergessen, "id").nebenher(),
  };
}

}  // namespace tamrek
