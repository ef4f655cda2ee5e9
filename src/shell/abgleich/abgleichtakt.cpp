#include "shell/abgleich/abgleichtakt.h"

#include "app/api.h"
#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "app/postfaecher.h"
#include "base/leistung.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/abgleich/abgleichstand.h"
#include "shell/abgleich/postausgang.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/sperren.h"

namespace tamrek {

using namespace std::chrono_literals;
using tamrek_app::Api;
using tamrek_app::SyncResultDto;
using Uhr = std::chrono::steady_clock;
using std::chrono::milliseconds;

namespace {

// Pages hear of a sync at most so often: each of them wakes up for it. One that finds nothing is over by
// then.
constexpr milliseconds meldeabstand{500};

// What a page shows of a sync apart from new mail: what went wrong, and the folders with their numbers.
std::string bild(AppState& state, const tamrek_app::Result<SyncResultDto>& ergebnis) {
  std::string text =
      ergebnis ? base::to_json(ergebnis->teilFehler) + "\n" + std::to_string(ergebnis->haengtImPostausgang)
               : ergebnis.error().text();
  for (const std::string& konto : state.postfaecher->konten())
    if (const auto ordner = folders(*state.leser->lock_trotzdem(), konto)) text += base::to_json(*ordner);
  return text;
}

}  // namespace

Result<SyncResultDto> abgleichen(AppState& state) {
  if (state.anderswo)
    return std::unexpected("QXV Vemra läuft bereits in einem anderen Fenster; abgeglichen wird dort.");
  if (!TRY(sperren(*state.kern))->datenverzeichnis())
    return std::unexpected(
        "Auf diesem Rechner lässt sich gerade nichts speichern, deshalb wird nichts abgeglichen.");
  const leistung::Messung messung("abgleich", 50);
  const auto beginn = Uhr::now();
  auto gemeldet = beginn;
  const auto melden = [&](const tamrek_app::FortschrittDto& stand) {
    *state.abgleich->fortschritt.lock_trotzdem() = stand;
    if (Uhr::now() - gemeldet < meldeabstand) return;
    gemeldet = Uhr::now();
    state.neuigkeiten->melden(Neuigkeit::abgleich);
  };
  const auto ergebnis = Api::abgleichen(kern_schrittweise(state), melden, now_ms());
  state.abgleich->fortschritt.lock_trotzdem()->laeuft = false;
  state.abgleich->zuletzt = laufzeit_ms();
  if (gemeldet != beginn) state.neuigkeiten->melden(Neuigkeit::abgleich);
  messung.ende(ergebnis ? std::to_string(ergebnis->upserted) + " neu, " + std::to_string(ergebnis->deleted) +
                              " weg"
                        : "gescheitert");
  if (!ergebnis) leistung::fehler(ergebnis.error().text());
  *state.abgleich->bild.lock_trotzdem() = bild(state, ergebnis);
  postausgang_melden(state);
  return ergebnis;
}

namespace {

std::vector<Abgleichbericht::Zubehoer> zubehoer_abgleichen(AppState& state) {
  std::vector<Abgleichbericht::Zubehoer> alle;
  for (const std::string& konto : state.postfaecher->konten()) {
    auto postfach = state.postfaecher->oeffnen(konto);
    if (!postfach) continue;
    auto geholt = postfach->sync_zubehoer(now_ms());
    if (!geholt && geholt.error().fehlt()) continue;  // removed meanwhile
    if (geholt)
      alle.push_back({konto, std::move(geholt->klagen), geholt->kalenderDa});
    else
      alle.push_back({konto, {base::Klage::von(geholt.error())}, false});
  }
  return alle;
}

// Grows only while the computer sleeps.
milliseconds geschlafen() {
  return milliseconds(laufzeit_ms()) - duration_cast<milliseconds>(Uhr::now().time_since_epoch());
}

}  // namespace

void abgleichtakt_starten(AppState& state, milliseconds abstand) {
  state.abgleich->zuletzt = laufzeit_ms();
  state.pool->keep("Abgleich", [&state, abstand] {
    auto schlaf = geschlafen();
    bool alles = false;
    for (uint64_t lauf = 1;;) {
      // Whoever asks for a sync in between puts this one off. Waiting ends late when the computer sleeps
      // meanwhile, so it is done in pieces.
      const int64_t jetzt = laufzeit_ms();
      const milliseconds offen = milliseconds(state.abgleich->zuletzt - jetzt) + abstand;
      if (offen.count() > 0) {
        if (!base::rest(std::min<milliseconds>(offen, 15s / state.zeitraffer))) return;
        continue;
      }
      if (state.postfaecher->konten().empty() || state.anderswo) {
        state.abgleich->zuletzt = jetzt;
        continue;
      }
      const std::string vorher = *state.abgleich->bild.lock_trotzdem();
      auto ergebnis = abgleichen(state);
      if (base::shutdown_token().stop_requested()) return;
      bool neues = !ergebnis || ergebnis->upserted || ergebnis->deleted || ergebnis->versandt;
      neues |= vorher != *state.abgleich->bild.lock_trotzdem();
      state.abgleich->zuletzt = laufzeit_ms();
      Abgleichbericht bericht{.nummer = lauf};
      if (ergebnis)
        bericht.ergebnis = std::move(*ergebnis);
      else
        bericht.fehler = base::Klage::von(ergebnis.error());
      alles |= lauf++ % 3 == 0 || geschlafen() - schlaf > abstand;
      if (alles) {
        bericht.zubehoer = zubehoer_abgleichen(state);
        alles = !bericht.ergebnis;  // a computer that wakes up may have no network yet
        schlaf = geschlafen();
      }
      neues |= !bericht.zubehoer.empty();
      *state.abgleich->bericht.lock_trotzdem() = std::move(bericht);
      // All that is shown would load again.
      if (neues) ++*state.sync_stand;
    }
  });
}

}  // namespace tamrek
