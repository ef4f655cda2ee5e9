#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace tamrek::mitarbeiter {

// What the model gets to read of a tool's answer: short, with times that it can read, and to its end where
// that fits. What the words of the job speak of stays longest. `seiten`: there may be pages in HTML.
std::string lesestoff(base::Json gelesen, bool seiten, size_t zeichen, std::string_view auftrag);

}  // namespace tamrek::mitarbeiter
