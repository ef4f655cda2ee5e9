#include "base/zeit.h"

#include <algorithm>
#include <chrono>

namespace tamrek {

int64_t now_ms() {
  using namespace std::chrono;
  const auto since_epoch = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
  return std::max<int64_t>(since_epoch, 0);
}

}  // namespace tamrek
