#pragma once

#include "mitarbeiter/speicher.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {

// A connection of the call's own to the assistant's database. Only the main window gets one, and only for a
// conversation that there is.
mitarbeiter::Result<mitarbeiter::Speicher> mitarbeiter_oeffnen(AppState& state, const Rufer& rufer,
                                                               int64_t gespraech = mitarbeiter::allgemein);

}  // namespace tamrek
