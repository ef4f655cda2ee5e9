#pragma once

#include <functional>
#include <optional>
#include <span>
#include <stop_token>
#include <string>

#include "base/result.h"
#include "diktat/modellpfade.h"

// Dictation works in a process of its own: it takes gigabytes that go back at once, it can be ended in the
// middle of its sums, and a broken model ends only itself.
namespace tamrek_diktat {

// Loads the model and writes the recording down; `zeigen` gets the text so far each time that there is more.
// The error is the sentence for the user.
base::Result<std::string> nebenher_umschreiben(const Modellpfade& pfade, std::span<const float> aufnahme,
                                               const std::stop_token& stop,
                                               const std::function<void(const std::string&)>& zeigen = {});

// The other side of it: every program that calls the function above begins with this one, and ends with the
// status that it answers. None when the program was started for something else.
std::optional<int> als_diktat_gestartet(int argc, char** argv);

}  // namespace tamrek_diktat
