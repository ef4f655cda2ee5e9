#pragma once

#include <cstddef>
#include <functional>
#include <future>
#include <memory>
#include <type_traits>

namespace base {

// Threads for blocking work. Tasks never wait for one another: when all threads are busy the pool grows, and
// idle threads end after a while. Tasks are started in the order they were posted.
class Pool {
public:
  explicit Pool(size_t max_threads = 512);
  ~Pool();  // waits for the running tasks; those not started yet are dropped
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;

  // An exception that leaves the task is a defect; it is reported on standard error and the pool goes on.
  void post(std::move_only_function<void()> task);

  // As post(), with the result or the exception in a future. The future's destructor does not wait.
  template <class F>
  auto run(F&& function) -> std::future<std::invoke_result_t<std::decay_t<F>>> {
    std::packaged_task<std::invoke_result_t<std::decay_t<F>>()> task(std::forward<F>(function));
    auto result = task.get_future();
    post([task = std::move(task)]() mutable { task(); });
    return result;
  }

  size_t threads() const;

private:
  struct State;
  std::unique_ptr<State> state_;
};

// One task after the other, in order, on threads of a pool.
class Strand {
public:
  explicit Strand(Pool& pool);
  void post(std::move_only_function<void()> task);

private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace base
