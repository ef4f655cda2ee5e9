#pragma once

#include <chrono>
#include <system_error>
#include <thread>

#include "base/shutdown.h"

namespace base {

// For a thread that must be there. The system may have none to give for a moment: that is waited for.
template <class F>
std::thread patient_thread(const F& work) {
  constexpr std::chrono::milliseconds pause{50};
  for (int tries_left = 100;; --tries_left) {
    try {
      return std::thread(work);
    } catch (const std::system_error&) {
      if (tries_left == 0 || !rest(pause)) throw;
    }
  }
}

}  // namespace base
