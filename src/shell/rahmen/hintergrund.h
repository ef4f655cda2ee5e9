#pragma once

#include <chrono>
#include <stop_token>
#include <string>

#include "app/api.h"
#include "shell/rahmen/zustand.h"

// What the background tasks share. They run on the pool, end with the first pause() that answers false, and
// report through the notices and the counter of changes only.
namespace tamrek {

// For a sync, which takes the kernel for single steps only. `name` is for the performance log.
tamrek_app::Api::Zugriff kern_schrittweise(AppState& state, std::string_view name = "kern (Abgleich)");

// Lets time pass and tells whether the task should go on. Tests make all pauses shorter.
bool pause(const AppState& state, std::chrono::milliseconds dauer, const std::stop_token& stop = {});

}  // namespace tamrek
