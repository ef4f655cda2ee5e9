#pragma once

#include "shell/mitarbeiter/gang.h"

namespace tamrek::mitarbeiter {

// The text of an attachment, as much as a model can take.
Antwort<Json> anhang_lesen(Gang& gang, const Json& argumente);

}  // namespace tamrek::mitarbeiter
