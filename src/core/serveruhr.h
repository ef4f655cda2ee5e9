#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>

namespace tamrek_core {

// The time as a server told it with its last answer, counted on by a clock that never jumps.
class Serveruhr {
public:
  void stellen(std::optional<int64_t> gemeldet) {
    if (!gemeldet) return;
    const std::lock_guard lock(mutex_);
    gemeldet_ = *gemeldet;
    seit_ = Uhr::now();
  }
  std::optional<int64_t> jetzt() const {
    using namespace std::chrono;
    const std::lock_guard lock(mutex_);
    if (!gemeldet_) return std::nullopt;
    return *gemeldet_ + duration_cast<milliseconds>(Uhr::now() - seit_).count();
  }

private:
  using Uhr = std::chrono::steady_clock;
  mutable std::mutex mutex_;
  std::optional<int64_t> gemeldet_;
  Uhr::time_point seit_;
};

}  // namespace tamrek_core
