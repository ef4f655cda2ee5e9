#pragma once

#include "app/api.h"
#include "app/dto/abgleich.h"

namespace tamrek_app {

// For tests that have the kernel to themselves: it is held for the whole sync.
inline Api::Zugriff gehalten(Api& api) {
  return [&api](const Api::Schritt& schritt) { return schritt(api); };
}
inline Result<SyncResultDto> sync_now(Api& api, int64_t now) {
  return Api::abgleichen(
      gehalten(api), [](const FortschrittDto&) {}, now);
}

}  // namespace tamrek_app
