#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"

// Models reckon badly with milliseconds: a Friday becomes a Thursday, and summer time an hour. So each time
// that they get to see stands there as a clock on the wall shows it, too.
namespace tamrek::mitarbeiter {

std::string ortszeit(int64_t ms);  // "Fr 08.05.2026 14:00 MESZ"

// "beginnMs" gets a "beginn" beside it, and so on. Of entries that last whole days, and of tasks, only the
// date is shown.
base::Json mit_ortszeiten(const base::Json& wert);

}  // namespace tamrek::mitarbeiter
