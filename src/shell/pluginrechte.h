#pragma once

#include <string_view>
#include <vector>

#include "app/recht.h"
#include "shell/rahmen/sperren.h"
#include "shell/zustand.h"

namespace tamrek {

// What the plugin of this id may do. An error when it isn't installed.
Antwort<std::vector<tamrek_app::Recht>> rechte_von(const AppState& state, std::string_view plugin);

}  // namespace tamrek
