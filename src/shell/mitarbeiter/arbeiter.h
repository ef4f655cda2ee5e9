#pragma once

#include "shell/rahmen/zustand.h"

namespace tamrek::mitarbeiter {

// Works off the assistant's jobs as long as the program runs. Of several processes
// with the same data only one does.
void starten(AppState& state);

}  // namespace tamrek::mitarbeiter
