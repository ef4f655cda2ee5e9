#pragma once

#include <string>

#include "core/fehler.h"

namespace tamrek_core {

// A server has refused to tell the guests of a meeting, for the reason that `warum` gives. `stand` says what
// has become of the meeting, and that they don't know.
Error ungesagt(const std::string& stand, const Error& warum);
// … while all else was done as it was ordered.
Error nur_ungesagt(const std::string& stand, const Error& warum);
bool ist_nur_ungesagt(const Error& error);

}  // namespace tamrek_core
