#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace base {

// Does the work. An exception that leaves it is a defect: it is logged and goes no further. Answers whether
// there was none. `name` says in the log what it was.
bool guarded(std::string_view name, const std::function<void()>& work);

// Threads for blocking work. Tasks never wait for one another: when all threads are busy the pool grows, and
// idle threads end after a while. Tasks are started in the order they were posted.
class Pool {
public:
  explicit Pool(size_t max_threads = 512);
  ~Pool();  // waits for the running tasks; those not started yet are dropped
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;

  // The task is guarded. Its name outlives it, and tells whom the end of the program waits for.
  void post(std::string_view name, std::move_only_function<void()> task);
  void post(std::move_only_function<void()> task) { post("", std::move(task)); }

  // A task that lasts as long as the program. After an exception it starts anew.
  void keep(std::string_view name, std::function<void()> task);

  // As post(), with the result or the exception in a future. The future's destructor does not wait.
  template <class F>
  auto run(F&& function) -> std::future<std::invoke_result_t<std::decay_t<F>>> {
    std::packaged_task<std::invoke_result_t<std::decay_t<F>>()> task(std::forward<F>(function));
    auto result = task.get_future();
    post([task = std::move(task)]() mutable { task(); });
    return result;
  }

  size_t threads() const;

  // Takes no more tasks, drops those not started yet and waits for the others. Answers the names of those
  // that still run after this time.
  std::vector<std::string> finish(std::chrono::milliseconds patience);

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
