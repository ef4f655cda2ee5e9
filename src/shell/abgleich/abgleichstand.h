#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "base/sperre.h"
#include "shell/abgleich/abgleichtakt.h"
#include "shell/abgleich/postfachlagen.h"

namespace tamrek {

struct Abgleichstand {
  base::Sperre<tamrek_app::FortschrittDto> fortschritt;
  base::Sperre<std::optional<tamrek_app::StatusDto>> letzter_status;
  base::Sperre<Abgleichbericht> bericht;
  base::Sperre<Postfachlagen> lagen;
  base::Sperre<std::string> bild;    // what the pages could tell of the last sync
  std::atomic<int64_t> zuletzt = 0;  // when a sync ended, by laufzeit_ms()
};

}  // namespace tamrek
