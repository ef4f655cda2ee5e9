#pragma once

#include "shell/werkzeuge/einlass.h"
#include "shell/werkzeuge/gang.h"

namespace tamrek::mitarbeiter {

// What the gate has to know of a call beside its arguments: whose words may be behind it, and what it would
// do to what is there.
Result<werkzeuge::Lage> lage(const Gang& gang, const werkzeuge::Werkzeug& werkzeug, const Json& argumente);

// Whether a tool has read what others wrote: from then on the conversation may repeat it.
Result<bool> liest_fremdes(const Gang& gang, const werkzeuge::Werkzeug& werkzeug, const Json& argumente,
                           const Json& ergebnis);

}  // namespace tamrek::mitarbeiter
