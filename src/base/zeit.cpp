#include "base/zeit.h"

#include <time.h>

#include <algorithm>
#include <chrono>

namespace tamrek {

int64_t now_ms() {
  using namespace std::chrono;
  const auto since_epoch = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
  return std::max<int64_t>(since_epoch, 0);
}

int64_t laufzeit_ms() {
  timespec zeit{};
#ifdef CLOCK_BOOTTIME
  clock_gettime(CLOCK_BOOTTIME, &zeit);
#else
  clock_gettime(CLOCK_MONOTONIC, &zeit);
#endif
  return int64_t{zeit.tv_sec} * 1000 + zeit.tv_nsec / 1'000'000;
}

}  // namespace tamrek
