#pragma once

#include <string>

#include "shell/werkzeuge/gang.h"

namespace tamrek::mitarbeiter {

// The answer with cards that say what their entries say. Models copy times into another zone and mix up rows,
// and the user takes a card for the entry itself. What isn't stored here stays as it was written.
std::string mit_wahren_karten(const Gang& gang, std::string antwort);

}  // namespace tamrek::mitarbeiter
