// The assistant's memory: what the settings show of it and how the user changes it.
#include "base/zeit.h"
#include "mitarbeiter/entscheidung.h"
#include "mitarbeiter/fadenpflege.h"
#include "mitarbeiter/quellen.h"
#include "shell/mitarbeiter/befehle_mitarbeiter.h"
#include "shell/mitarbeiter/gedaechtnissuche.h"
#include "shell/mitarbeiter/stand.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

using base::Json;
using mitarbeiter::Result;
using mitarbeiter::Speicher;
using std::string;

// ---- looking

Result<mitarbeiter::Gedaechtnisstand> stand(AppState& state, const Rufer& rufer, int64_t gespraech,
                                            std::optional<uint32_t> erste) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return gedaechtnis_stand(speicher, gespraech, now_ms(), erste);
}

Result<Json> lesen(AppState& state, const Rufer& rufer, int64_t gespraech, int64_t nachricht,
                   uint64_t start) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return gedaechtnis_lesen(speicher, gespraech, Json::object({{"nachricht", nachricht}, {"start", start}}));
}

Result<Json> suchen(AppState& state, const Rufer& rufer, int64_t gespraech, string frage) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return gedaechtnis_durchsuchen(state, speicher, gespraech, frage);
}

Result<mitarbeiter::Verlauf> verlauf(AppState& state, const Rufer& rufer, int64_t gespraech, int64_t id) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return erinnerung_verlauf(speicher, gespraech, id);
}

// ---- changing

struct Entscheidung {
  int64_t gespraech = 0, id = 0, erwartet = 0, revision = 0, version = 0;
  bool sperren = false;
  FIELDS(gespraech, id, erwartet, revision, version, sperren)
};
Result<void> entscheiden(AppState& state, const Rufer& rufer, Entscheidung e) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, e.gespraech));
  return erinnerung_entscheiden(speicher, e.gespraech,
                                {.id = e.id,
                                 .erwartet = e.erwartet,
                                 .revision = e.revision,
                                 .version = e.version,
                                 .sperren = e.sperren},
                                now_ms());
}

Result<mitarbeiter::Quellenpruefung> pruefen(AppState& state, const Rufer& rufer, int64_t gespraech,
                                             int64_t id) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return quelle_pruefen(speicher, gespraech, id, *mitarbeiter::anbindungen_leser(state.datenverzeichnis));
}

Result<void> pflegen(AppState& state, const Rufer& rufer, int64_t gespraech, int64_t revision,
                     mitarbeiter::Pflegebefehl befehl) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return pflege_befehl(speicher, gespraech, befehl,
                       {.revision = revision, .datenverzeichnis = state.datenverzeichnis}, now_ms());
}

Result<void> thema_verbinden(AppState& state, const Rufer& rufer, int64_t gespraech, int64_t thema) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return mitarbeiter::thema_verbinden(speicher, gespraech, thema, now_ms());
}

Result<void> abschnitt_sperren(AppState& state, const Rufer& rufer, int64_t id, bool gesperrt) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer));
  return mitarbeiter::abschnitt_sperren(speicher, mitarbeiter::allgemein, id, gesperrt, now_ms());
}

Result<void> kontext_einstellen(AppState& state, const Rufer& rufer,
                                mitarbeiter::KontextEinstellungen kontext) {
  if (rufer.ist_hauptfenster() && !kontext.passt()) return std::unexpected(mitarbeiter::kontext_grenzen);
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer));
  return einstellen(state, speicher, {.kontext = kontext});
}

// ---- keeping and deleting

Result<void> aufbewahrung(AppState& state, const Rufer& rufer, int64_t gespraech, int64_t revision,
                          mitarbeiter::Regel regel) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return aufbewahrung_einstellen(speicher, gespraech, regel, revision);
}

Result<Json> loeschvorschau(AppState& state, const Rufer& rufer, int64_t gespraech) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return bereinigung_vorschau(speicher, gespraech, now_ms());
}

Result<Json> bereinigen(AppState& state, const Rufer& rufer, int64_t gespraech, string marke) {
  auto speicher = TRY(mitarbeiter_oeffnen(state, rufer, gespraech));
  return bereinigung_ausfuehren(speicher, gespraech, marke, now_ms());
}

}  // namespace

BEFEHLE(gedaechtnis) {
  return {
      befehl("agent_abschnitt_sperren", abschnitt_sperren, "id", "gesperrt").nebenher(),
      befehl("agent_aufbewahrung_einstellen", aufbewahrung, "gespraech", "revision", "regel").nebenher(),
      befehl("agent_bereinigung_ausfuehren", bereinigen, "gespraech", "marke").nebenher(),
      befehl("agent_bereinigung_vorschau", loeschvorschau, "gespraech").nebenher(),
      befehl("agent_erinnerung_entscheiden", entscheiden).nebenher(),
      befehl("agent_erinnerung_pruefen", pruefen, "gespraech", "id").nebenher(),
      befehl("agent_erinnerung_verlauf", verlauf, "gespraech", "id").nebenher(),
      befehl("agent_gedaechtnis_lesen", lesen, "gespraech", "nachricht", "start").nebenher(),
      befehl("agent_gedaechtnis_pflegen", pflegen, "gespraech", "revision", "befehl").nebenher(),
      befehl("agent_gedaechtnis_stand", stand, "gespraech", "erste").nebenher(),
      befehl("agent_gedaechtnis_suchen", suchen, "gespraech", "frage").nebenher(),
      befehl("agent_kontext_einstellen", kontext_einstellen, "einstellungen").nebenher(),
      befehl("agent_thema_verbinden", thema_verbinden, "gespraech", "thema").nebenher(),
  };
}

}  // namespace tamrek
