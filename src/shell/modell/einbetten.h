#pragma once

#include "app/fehler.h"
#include "shell/rahmen/zustand.h"

namespace tamrek {

// Gives mail the vectors that the search by meaning needs, in the background until nothing waits. The model
// is asked without holding the kernel.
void einbetten_starten(AppState& state);

// Queues what has no vector, of all accounts.
tamrek_app::Result<void> alles_einbetten(AppState& state);

}  // namespace tamrek
