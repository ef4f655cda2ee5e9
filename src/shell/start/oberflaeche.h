#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/result.h"
#include "shell/rahmen/verteiler.h"

namespace tamrek {

// Serves the user interface under tamrek://localhost. `plugin_schemata` are those of the verified plugins,
// whose pages it may frame, `anlagen` the folder with the pictures of letters.
void seiten_anbinden(fenster::Plattform& plattform, Verteiler& verteiler, Neuigkeiten& neuigkeiten,
                     base::Pool& pool, const std::vector<std::string>& plugin_schemata,
                     const std::filesystem::path& anlagen);

// Takes the calls of the user interface at aufruf://localhost/NAME.
void aufrufe_anbinden(fenster::Plattform& plattform, Verteiler& verteiler, Neuigkeiten& neuigkeiten);

base::Result<void> hauptfenster_oeffnen(fenster::Plattform& plattform);

}  // namespace tamrek
