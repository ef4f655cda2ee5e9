#pragma once

#include <optional>
#include <utility>

namespace base {

// Does something when it ends, however that comes about. Whoever says that something is running takes it back
// so: an exception would leave that standing for ever. A task that begins later can take it along.
template <class F>
class [[nodiscard]] AtEnd {
public:
  explicit AtEnd(F work) : work_(std::move(work)) {}
  AtEnd(AtEnd&& other) noexcept : work_(std::move(other.work_)) { other.work_.reset(); }
  AtEnd& operator=(AtEnd&&) = delete;
  ~AtEnd() {
    if (work_) (*work_)();
  }

private:
  std::optional<F> work_;
};

}  // namespace base
