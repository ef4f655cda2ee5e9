#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

#include "base/sperre.h"

namespace tamrek {

// The search of the pages. The next letter typed ends the search before it: nobody wants its result any more.
struct Suchlauf {
  std::atomic<uint64_t> nummer = 0;
  base::Sperre<std::function<void()>> abbrechen;  // empty while none runs
};

}  // namespace tamrek
