#pragma once

#include <cstdint>
#include <functional>

namespace tamrek {

// Milliseconds since the Unix epoch, 0 before it. The clock of the whole program.
int64_t now_ms();

// Milliseconds that only ever grow, whatever is done to the clock, also while the computer sleeps; the same
// for all processes until it is started anew.
int64_t laufzeit_ms();

}  // namespace tamrek

namespace base {

// Components that act on the time take it as an argument, so that tests can set it.
using Clock = std::function<int64_t()>;
inline Clock system_clock() {
  return tamrek::now_ms;
}

}  // namespace base
