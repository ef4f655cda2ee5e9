#pragma once

#include "mitarbeiter/speicher.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {

// A connection of the call's own to the assistant's database, in the conversation that it is about. Only the
// main window gets one.
mitarbeiter::Result<mitarbeiter::Speicher> mitarbeiter_oeffnen(AppState& state, const Rufer& rufer,
                                                               int64_t gespraech = 1);

}  // namespace tamrek
