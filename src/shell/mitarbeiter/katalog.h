#pragma once

#include "shell/mitarbeiter/gang.h"
#include "shell/rahmen/rufer.h"

namespace tamrek::mitarbeiter {

const Rufer& rufer();  // the assistant, with all rights that there are for it

// What its model can choose from: {"name", "beschreibung", "schema"} of each tool, without those of connected
// systems.
Json katalog();

}  // namespace tamrek::mitarbeiter
