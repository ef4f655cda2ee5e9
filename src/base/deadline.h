#pragma once

#include <chrono>
#include <stop_token>
#include <thread>

#include "base/shutdown.h"

namespace base {

// A sign to stop that comes after this time.
class Deadline {
public:
  explicit Deadline(std::chrono::milliseconds time)
      : clock_([over = over_, time](const std::stop_token& done) mutable {
          if (rest(time, done)) over.request_stop();
        }) {}
  std::stop_token token() const { return over_.get_token(); }

private:
  std::stop_source over_;
  std::jthread clock_;  // ends with this
};

}  // namespace base
