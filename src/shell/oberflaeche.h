#pragma once

#include <string>
#include <vector>

#include "shell/rahmen/verteiler.h"

namespace tamrek {

// Serves the user interface under tamrek://localhost and the calls of its pages under
// aufruf://localhost/NAME. `plugin_schemata` are those of the verified plugins, whose pages the user
// interface may frame.
void oberflaeche_anbinden(fenster::Plattform& plattform, Verteiler& verteiler, base::Pool& pool,
                          const std::vector<std::string>& plugin_schemata);

std::expected<void, std::string> hauptfenster_oeffnen(fenster::Plattform& plattform);

}  // namespace tamrek
