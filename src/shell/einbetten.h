#pragma once

#include "shell/zustand.h"

namespace tamrek {

// Gives mail the vectors that the search by meaning needs, in the background until nothing waits. The model
// is asked without holding the kernel.
void einbetten_starten(AppState& state);

}  // namespace tamrek
