#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "shell/rahmen/zustand.h"

// A user who starts the program a second time wants to see the one that runs.
namespace tamrek {

enum class Ruf { gezeigt, niemand, stumm };  // stumm: it runs, but hangs

// Has the running program show its main window.
Ruf laufendes_zeigen(const std::filesystem::path& datenverzeichnis);

// Listens for second starts as long as the program runs. `zeigen` shows the main window and answers whether
// that went well; it gets the mark with which the desktop allows a window to come to the front.
void zweitstarts_annehmen(AppState& state, std::function<bool(const std::string& marke)> zeigen);

}  // namespace tamrek
