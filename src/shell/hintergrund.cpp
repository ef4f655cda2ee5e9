#include "shell/hintergrund.h"

#include "base/shutdown.h"
#include "shell/befehle/abgleich.h"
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
    base::rest(20ms);
  }
}

bool pause(const AppState& state, std::chrono::milliseconds dauer, const std::stop_token& stop) {
  return base::rest(dauer / state.zeitraffer, stop);
}

void hintergrund_ersetzen(base::Sperre<std::optional<std::stop_source>>& platz,
                          std::optional<std::stop_source> neu) {
  auto laufend = platz.lock_trotzdem();
  if (*laufend) (*laufend)->request_stop();
  *laufend = std::move(neu);
}

}  // namespace tamrek
