#pragma once

#include "shell/rahmen/zustand.h"

namespace tamrek {

// Puts damaged files of the data directory aside, takes over what can still be read of them, and tells the
// user. Before anybody opens them.
void schaeden_beheben(AppState& state);

}  // namespace tamrek
