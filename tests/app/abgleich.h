#pragma once

#include <memory>
#include <mutex>

#include "app/api.h"
#include "app/dto/abgleich.h"

namespace tamrek_app {

// For tests that have the kernel to themselves.
inline Api::Zugriff gehalten(Api& api) {
  return [&api, einer = std::make_shared<std::recursive_mutex>()](const Api::Schritt& schritt) {
    const std::lock_guard lock(*einer);
    return schritt(api);
  };
}
inline Result<SyncResultDto> sync_now(Api& api, int64_t now) {
  return Api::abgleichen(
      gehalten(api), [](const FortschrittDto&) {}, now);
}

}  // namespace tamrek_app
