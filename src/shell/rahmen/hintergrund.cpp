#include "shell/rahmen/hintergrund.h"

#include "base/shutdown.h"
#include "shell/rahmen/sperren.h"

namespace tamrek {

tamrek_app::Api::Zugriff kern_schrittweise(AppState& state, std::string_view name) {
  return [&state, name](const tamrek_app::Api::Schritt& schritt) -> tamrek_app::Result<void> {
    auto kern = sperren(*state.kern, name);
    if (!kern) return std::unexpected(tamrek_app::ApiError::ungueltig(std::move(kern).error()));
    return schritt(**kern);
  };
}

bool pause(const AppState& state, std::chrono::milliseconds dauer, const std::stop_token& stop) {
  return base::rest(dauer / state.zeitraffer, stop);
}

}  // namespace tamrek
