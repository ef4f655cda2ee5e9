#pragma once

#include "shell/mitarbeiter/gang.h"

namespace tamrek::mitarbeiter {

// Names what a call is about, for the user who decides on it: an id says nothing, and the model could call
// anything by it. Sets "_vemraEintrag" and "_vemraOrdner". An error when there is no such thing.
Antwort<void> benennen(const Gang& gang, std::string_view werkzeug, Json& argumente);

}  // namespace tamrek::mitarbeiter
