#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string_view>

#include "base/pool.h"

namespace base {

// Work that is wanted again and again, for one thread at a time. It runs after each wake(), and once for all
// those that came while it ran. What answers false or is ended by an exception runs again by itself a while
// later.
class Worker {
public:
  // The name outlives it.
  Worker(Pool& pool, std::string_view name, std::function<bool()> work,
         std::chrono::milliseconds after_failure = std::chrono::seconds(30));
  void wake();
  bool running() const;  // or about to; not during the rest after a failure

private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace base
