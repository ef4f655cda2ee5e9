#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "fenster/plattform.h"

namespace tamrek {

// What tests and tools may point elsewhere. The program itself always runs with the defaults.
struct Optionen {
  std::string graph;              // base address of Microsoft Graph
  std::string identitaet;         // base address of the sign-in service
  std::vector<std::string> ca{};  // files with certificates to trust besides the system's
  std::chrono::milliseconds abgleich_alle = std::chrono::minutes(5);
  std::string updates, updates_schluessel;  // instead of what was set when building
  uint16_t agentenanschluss = 38'473;       // where agents on this computer find the program
  int zeitraffer = 1;                       // the pauses of background tasks are shorter by this factor
};

std::filesystem::path datenverzeichnis();

// Runs the program until its last window is closed and nothing is left to do. Answers the exit status; no
// thread of the program runs any more then.
int starten(fenster::Plattform& plattform, const Optionen& optionen = {});

}  // namespace tamrek
