#pragma once

#include "shell/werkzeuge/einlass.h"
#include "shell/werkzeuge/gang.h"

namespace tamrek::mitarbeiter {

// What the gate has to know of a call beside its arguments: what the job is about, who reads there, and what
// it would do to what is there.
Result<werkzeuge::Lage> lage(const Gang& gang, const werkzeuge::Werkzeug& werkzeug, const Json& argumente);

}  // namespace tamrek::mitarbeiter
