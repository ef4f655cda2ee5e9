#include "base/worker.h"

#include <condition_variable>
#include <mutex>
#include <utility>

#include "base/shutdown.h"

namespace base {

struct Worker::State {
  void run() {
    std::unique_lock lock(mutex);
    while (wanted) {
      wanted = false;
      working = true;
      lock.unlock();
      bool done = false;
      guarded(name, [&] { done = work(); });
      lock.lock();
      working = false;
      if (done) continue;
      woken.wait_for(lock, shutdown_token(), after_failure, [&] { return wanted; });
      if (shutdown_token().stop_requested()) break;
      wanted = true;
    }
    has_thread = false;
  }

  Pool& pool;
  const std::string_view name;
  const std::function<bool()> work;
  const std::chrono::milliseconds after_failure;
  std::mutex mutex{};
  std::condition_variable_any woken{};
  bool wanted = false, working = false, has_thread = false;
};

Worker::Worker(Pool& pool, std::string_view name, std::function<bool()> work,
               std::chrono::milliseconds after_failure)
    : state_(new State{pool, name, std::move(work), after_failure}) {}

void Worker::wake() {
  const std::lock_guard lock(state_->mutex);
  if (!state_->has_thread) state_->pool.post(state_->name, [state = state_] { state->run(); });
  state_->has_thread = state_->wanted = true;
  state_->woken.notify_one();
}

bool Worker::running() const {
  const std::lock_guard lock(state_->mutex);
  return state_->wanted || state_->working;
}

}  // namespace base
