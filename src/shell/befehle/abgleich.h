#pragma once

#include <optional>

#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "base/sperre.h"

namespace tamrek {

struct Abgleichstand {
  base::Sperre<tamrek_app::FortschrittDto> fortschritt;
  base::Sperre<std::optional<tamrek_app::StatusDto>> letzter_status;
};

}  // namespace tamrek
