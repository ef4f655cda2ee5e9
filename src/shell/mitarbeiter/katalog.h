#pragma once

#include "shell/rahmen/rufer.h"
#include "shell/werkzeuge/gang.h"

namespace tamrek::mitarbeiter {

const Rufer& rufer();  // the assistant, with all rights that there are for it

// What its model can choose from: {"name", "beschreibung", "schema"} of each tool, without those of connected
// systems.
Json katalog();

}  // namespace tamrek::mitarbeiter
