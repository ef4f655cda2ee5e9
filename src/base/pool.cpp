#include "base/pool.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <list>
#include <mutex>
#include <string>
#include <system_error>
#include <thread>
#include <utility>

#include "base/haltung.h"
#include "base/leistung.h"
#include "base/shutdown.h"

namespace base {
namespace {

constexpr std::chrono::seconds kIdle{10}, kAfterDefect{30};

void run_guarded(std::string_view name, std::move_only_function<void()>& task) {
  (void)guarded(name, [&task] { task(); });
}

}  // namespace

bool guarded(std::string_view name, const std::function<void()>& work) {
  std::string cause = "unknown exception";
  try {
    work();
    return true;
  } catch (const std::exception& defect) {
    cause = defect.what();
  } catch (...) {
  }
  tamrek::leistung::fehler("A background task (" + std::string(name) + ") broke off: " + cause);
  return false;
}

struct Pool::State {
  struct Task {
    std::string_view name;
    std::move_only_function<void()> work;
  };

  explicit State(size_t max) : max_threads(max) {}

  void work(std::list<std::thread>::iterator self) {
    std::unique_lock lock(mutex);
    for (;;) {
      ++idle;
      const bool woken = wake.wait_for(lock, kIdle, [&] { return ending || !tasks.empty(); });
      --idle;
      if (ending) return;
      if (!woken) break;
      auto task = std::move(tasks.front());
      tasks.pop_front();
      const auto mine = running.insert(running.end(), task.name);
      lock.unlock();
      // Tools that look at the program from outside tell its threads apart by what they do; 15 bytes fit.
      ::pthread_setname_np(::pthread_self(), std::string(task.name.substr(0, 15)).c_str());
      {
        const tamrek::leistung::Taetigkeit taetigkeit(task.name);
        run_guarded(task.name, task.work);
        task.work = nullptr;  // what it holds may take time to go, too
      }
      lock.lock();
      running.erase(mine);
      if (ending) done.notify_all();
    }
    // Nobody can join himself: leave that to the next one who goes, or to the end of the pool.
    std::list<std::thread> before = std::move(finished);
    finished.clear();
    finished.splice(finished.end(), threads, self);
    lock.unlock();
    for (std::thread& thread : before) thread.join();
  }

  const size_t max_threads;
  mutable std::mutex mutex;
  std::condition_variable wake, done;
  std::deque<Task> tasks;
  std::list<std::string_view> running;
  std::list<std::thread> threads, finished;
  size_t idle = 0;
  bool ending = false;
};

Pool::Pool(size_t max_threads) : state_(std::make_unique<State>(std::max<size_t>(max_threads, 1))) {}

std::vector<std::string> Pool::finish(std::chrono::milliseconds patience) {
  std::deque<State::Task> dropped;
  std::unique_lock lock(state_->mutex);
  state_->ending = true;
  dropped.swap(state_->tasks);
  state_->wake.notify_all();
  state_->done.wait_for(lock, patience, [&] { return state_->running.empty(); });
  return {state_->running.begin(), state_->running.end()};
}

Pool::~Pool() {
  (void)finish({});
  std::list<std::thread> threads;
  {
    const std::lock_guard lock(state_->mutex);
    threads.splice(threads.end(), state_->threads);
    threads.splice(threads.end(), state_->finished);
  }
  for (std::thread& thread : threads) thread.join();
}

void Pool::post(std::string_view name, std::move_only_function<void()> task) {
  State& state = *state_;
  const std::lock_guard lock(state.mutex);
  if (state.ending) return;
  state.tasks.push_back({name, std::move(task)});
  // Woken threads count as idle until they take their task, so every waiting task has one of its own.
  if (state.tasks.size() > state.idle && state.threads.size() < state.max_threads) {
    const auto self = state.threads.emplace(state.threads.end());
    try {
      *self = std::thread([&state, self] { state.work(self); });
    } catch (const std::system_error&) {
      state.threads.erase(self);
      if (state.threads.empty()) {
        state.tasks.pop_back();
        throw;
      }
    }
  }
  state.wake.notify_one();
}

void Pool::keep(std::string_view name, std::function<void()> task) {
  post(name, [name, task = std::move(task)] {
    while (!guarded(name, task) && rest(kAfterDefect)) {
    }
  });
}

size_t Pool::threads() const {
  const std::lock_guard lock(state_->mutex);
  return state_->threads.size();
}

struct Strand::State {
  explicit State(Pool& pool) : pool(pool) {}

  // Runs the first task and posts itself for the next: other work of the pool gets its turn between them.
  static void run_next(const std::shared_ptr<State>& state) {
    std::unique_lock lock(state->mutex);
    auto task = std::move(state->tasks.front());
    state->tasks.pop_front();
    lock.unlock();
    run_guarded("in order", task);
    task = nullptr;
    lock.lock();
    state->running = !state->tasks.empty();
    if (state->running) state->pool.post([state] { run_next(state); });
  }

  Pool& pool;
  std::mutex mutex;
  std::deque<std::move_only_function<void()>> tasks;
  bool running = false;
};

Strand::Strand(Pool& pool) : state_(std::make_shared<State>(pool)) {}

void Strand::post(std::move_only_function<void()> task) {
  const std::lock_guard lock(state_->mutex);
  state_->tasks.push_back(std::move(task));
  if (std::exchange(state_->running, true)) return;
  state_->pool.post([state = state_] { State::run_next(state); });
}

}  // namespace base
