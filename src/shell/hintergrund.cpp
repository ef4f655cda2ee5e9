#include "shell/hintergrund.h"

#ifdef __GLIBC__
#include <malloc.h>
#endif

#include <condition_variable>
#include <mutex>
#include <thread>

#include "app/leser.h"
#include "shell/befehle/abgleich.h"
#include "shell/hinweise.h"
#include "shell/rahmen/sperren.h"

namespace tamrek {

using namespace std::chrono_literals;

tamrek_app::Api::Zugriff kern_schrittweise(AppState& state, std::string_view name) {
  return [&state, name](const tamrek_app::Api::Schritt& schritt) -> tamrek_app::ApiResult<void> {
    auto kern = sperren(*state.kern, name);
    if (!kern) return std::unexpected(tamrek_app::ApiError::ungueltig(std::move(kern).error()));
    return schritt(**kern);
  };
}

base::Sperre<tamrek_app::Api>::Ergebnis kern_abwarten(AppState& state) {
  const auto beginn = std::chrono::steady_clock::now();
  while (true) {
    auto kern = state.kern->try_lock();
    if (kern || kern.error() == base::SperreFehler::beschaedigt) return kern;
    const bool lange = std::chrono::steady_clock::now() - beginn > 3s;
    if (lange && state.abgleich->fortschritt.lock_trotzdem()->laeuft) return kern;
    std::this_thread::sleep_for(20ms);
  }
}

bool pause(const AppState& state, std::chrono::milliseconds dauer, const std::stop_token& stop) {
  std::mutex mutex;
  std::condition_variable_any niemals;
  std::unique_lock sperre(mutex);
  niemals.wait_for(sperre, stop, dauer / state.zeitraffer, [] { return false; });
  return !stop.stop_requested();
}

void hintergrund_ersetzen(base::Sperre<std::optional<std::stop_source>>& platz,
                          std::optional<std::stop_source> neu) {
  auto laufend = platz.lock_trotzdem();
  if (*laufend) (*laufend)->request_stop();
  *laufend = std::move(neu);
}

void volltext_aufbau_starten(AppState& state) {
  state.pool->post([&state] {
    pause(state, 3s);
    // On a connection of its own: nobody waits for it.
    if (auto eigener = tamrek_app::Leser::oeffnen(state.datenverzeichnis))
      while (eigener->store().kurztexte_ergaenzen(100, now_ms()).value_or(false)) pause(state, 120ms);
    for (int fehlversuche = 0;;) {
      auto leser = state.leser->lock();
      if (!leser) return;
      const auto offen = (*leser)->volltext_aufbau_schritt(200);
      leser->loslassen();
      if (offen) {
        if (*offen == 0) return;
        fehlversuche = 0;
      } else if (++fehlversuche == 20) {
        return state.hinweise->setzen(Hinweisquelle::volltext,
                                      "Der Volltextindex liess sich nicht aufbauen: " + offen.error().text());
      } else {
        pause(state, 5s);
      }
      pause(state, 120ms);
    }
  });
}

void aufraeumen_im_speicher_starten([[maybe_unused]] AppState& state) {
#ifdef __GLIBC__
  state.pool->post([&state] {
    for (auto ruhe = 20s;; ruhe = 300s) {
      pause(state, ruhe);
      malloc_trim(0);
    }
  });
#endif
}

}  // namespace tamrek
