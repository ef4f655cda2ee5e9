// Syncing, the state of the local data, notifications and how long mail is kept.
#include "shell/abgleich/abgleichstand.h"

#include "app/api.h"
#include "app/leser.h"
#include "app/leser/einstellungen.h"
#include "app/leser/mail.h"
#include "app/postfaecher.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hinweise.h"
#include "shell/rahmen/unversehrt.h"

namespace tamrek {
namespace {

using tamrek_app::FortschrittDto;
using tamrek_app::Leser;
using tamrek_app::StatusDto;
using tamrek_app::ZubehoerDto;

Result<bool> erreichbar(AppState& state, tamrek_app::Kontowahl konto) {
  return TRY(TRY(state.postfaecher->oeffnen(konto)).backend())->erreichbar();
}

tamrek_app::Result<ZubehoerDto> sync_zubehoer(AppState& state, tamrek_app::Kontowahl konto) {
  auto geholt = zubehoer_abgleichen(state, TRY(state.postfaecher->oeffnen(konto)).konto());
  if (!geholt || geholt->neues) ++*state.sync_stand;  // before it failed it may have brought something
  return geholt;
}

Abgleichbericht sync_bericht(AppState& state) {
  Abgleichbericht bericht = *state.abgleich->bericht.lock_trotzdem();
  bericht.lagen = state.abgleich->lagen.lock_trotzdem()->alle;
  return bericht;
}

// Never waits for a sync: meanwhile the store tells what it can, and the rest is as it was before.
Result<StatusDto> status(AppState& state) {
  if (auto kern = state.kern->try_lock()) {
    StatusDto stand = TRY(unversehrt(*kern, [&] { return (*kern)->status(); }));
    *state.abgleich->letzter_status.lock_trotzdem() = stand;
    return stand;
  }
  StatusDto stand = TRY(status_ohne_index(*TRY(sperren(*state.leser, "leser"))));
  if (const auto letzter = state.abgleich->letzter_status.lock_trotzdem(); *letzter) {
    stand.vectorStart = (*letzter)->vectorStart;
    stand.indexedDocuments = (*letzter)->indexedDocuments;
    stand.indexedVectors = (*letzter)->indexedVectors;
    stand.semanticReady = (*letzter)->semanticReady;
  }
  return stand;
}

// Who is signed in to the operating system, where it knows such accounts. This one doesn't.
struct Identitaet {
  std::string benutzer;
  std::optional<std::string> adresse, domaene, ewsServer;
  bool windows = false;
  FIELDS(benutzer, adresse, domaene, ewsServer, windows)
};

}  // namespace

BEFEHLE(abgleich) {
  return {
      befehl("aufbewahrung", tamrek_app::kuerzeste_aufbewahrung),
      befehl("erreichbar", erreichbar, "konto").nebenher(),
      befehl(
          "aufbewahrung_loescht",
          [](Leser& leser, uint32_t tage) { return aufbewahrung_loescht(leser, tage, now_ms()); }, "tage"),
      befehl("hinweis", [](AppState& state) { return state.hinweise->text(); }),
      befehl("meldungen_an", tamrek_app::meldungen_an),
      befehl("meldungen_fuer_setzen", tamrek_app::meldungen_fuer_setzen, "adresse", "an"),
      befehl("meldungen_postfaecher", tamrek_app::meldungen_postfaecher),
      befehl("meldungen_setzen", tamrek_app::meldungen_setzen, "an"),
      befehl("set_aufbewahrung", tamrek_app::set_aufbewahrung, "tage"),
      befehl("status", status),
      befehl("sync_bericht", sync_bericht),
      befehl("sync_fortschritt",
             [](AppState& state) { return *state.abgleich->fortschritt.lock_trotzdem(); }),
      befehl("sync_zubehoer", sync_zubehoer, "konto").nebenher().abriss("Der Abruf brach ab: "),
      befehl("windows_identitaet", [] { return Identitaet{}; }).nebenher(),
  };
}

}  // namespace tamrek
