#pragma once

#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::mitarbeiter {

// The text of an attachment, as much as a model can take.
werkzeuge::Ausgang anhang_lesen(Gang& gang, const werkzeuge::Argumente& argumente);

}  // namespace tamrek::mitarbeiter
