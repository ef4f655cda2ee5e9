#include "base/pool.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <list>
#include <mutex>
#include <new>
#include <string>
#include <system_error>
#include <thread>
#include <utility>

#include "base/haltung.h"
#include "base/leistung.h"
#include "base/patient_thread.h"
#include "base/shutdown.h"

namespace base {
namespace {

constexpr std::chrono::seconds kIdle{10}, kAfterDefect{30};
constexpr std::chrono::milliseconds kNextTry{100};  // to get a thread

void run_guarded(std::string_view name, std::move_only_function<void()>& task) {
  (void)guarded(name, [&task] { task(); });
}

}  // namespace

bool guarded(std::string_view name, const std::function<void()>& work) {
  const auto log = [name](const char* cause) {
    try {
      tamrek::leistung::fehler("A background task (" + std::string(name) + ") broke off: " + cause);
    } catch (...) {  // no memory left for that either
    }
  };
  try {
    work();
    return true;
  } catch (const std::exception& defect) {
    log(defect.what());
  } catch (...) {
    log("unknown exception");
  }
  return false;
}

struct Pool::State {
  struct Task {
    std::string_view name;
    std::move_only_function<void()> work;
  };

  explicit State(size_t max) : max_threads(max), supplier(patient_thread([this] { supply(); })) {}

  // Woken threads count as idle until they take their task, so every waiting task has one of its own.
  bool short_of_threads() const { return tasks.size() > idle && threads.size() < max_threads; }

  bool add_thread() {
    const auto self = threads.emplace(threads.end());
    try {
      *self = std::thread([this, self] { work(self); });
      return true;
    } catch (const std::system_error&) {
      threads.erase(self);
      return false;
    }
  }

  // Gets the threads that the system refused when they were wanted: those at work may take for ever.
  void supply() {
    std::unique_lock lock(mutex);
    while (!ending) {
      refused.wait(lock, [&] { return ending || short_of_threads(); });
      while (!ending && short_of_threads() && !add_thread()) refused.wait_for(lock, kNextTry);
    }
  }

  void work(std::list<std::thread>::iterator self) {
    std::unique_lock lock(mutex);
    for (;;) {
      ++idle;
      const bool woken = wake.wait_for(lock, kIdle, [&] { return ending || !tasks.empty(); });
      --idle;
      if (ending) return;
      if (!woken) break;
      const auto task = tasks.begin();
      running.splice(running.end(), tasks, task);
      lock.unlock();
      // Tools that look at the program from outside tell its threads apart by what they do; 15 bytes fit.
      ::pthread_setname_np(::pthread_self(), std::string(task->name.substr(0, 15)).c_str());
      {
        const tamrek::leistung::Taetigkeit taetigkeit(task->name);
        run_guarded(task->name, task->work);
        task->work = nullptr;  // what it holds may take time to go, too
      }
      lock.lock();
      running.erase(task);
      if (ending) done.notify_all();
    }
    // No thread can join itself: leave that to the next one that ends, or to the end of the pool.
    std::list<std::thread> before = std::move(finished);
    finished.clear();
    finished.splice(finished.end(), threads, self);
    lock.unlock();
    for (std::thread& thread : before) thread.join();
  }

  const size_t max_threads;
  mutable std::mutex mutex;
  std::condition_variable wake, done, refused;
  std::list<Task> tasks, running;
  std::list<std::thread> threads, finished;
  size_t idle = 0;
  bool ending = false;
  std::thread supplier;  // needs all the others
};

Pool::Pool(size_t max_threads) : state_(std::make_unique<State>(std::max<size_t>(max_threads, 1))) {}

std::vector<std::string> Pool::finish(std::chrono::milliseconds patience) {
  std::list<State::Task> dropped;
  std::unique_lock lock(state_->mutex);
  state_->ending = true;
  dropped.swap(state_->tasks);
  state_->wake.notify_all();
  state_->refused.notify_all();
  state_->done.wait_for(lock, patience, [&] { return state_->running.empty(); });
  std::vector<std::string> others;
  for (const auto& each : state_->running) others.emplace_back(each.name);
  return others;
}

Pool::~Pool() {
  (void)finish({});
  state_->supplier.join();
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
  if (state.short_of_threads() && !state.add_thread()) state.refused.notify_one();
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
    while (state->running) {
      auto task = std::move(state->tasks.front());
      state->tasks.pop_front();
      lock.unlock();
      run_guarded("in order", task);
      task = nullptr;
      lock.lock();
      state->running = !state->tasks.empty();
      try {
        if (state->running) return state->pool.post([state] { run_next(state); });
      } catch (const std::bad_alloc&) {  // then it goes on here
      }
    }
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
  if (state_->running) return;
  try {
    state_->pool.post([state = state_] { State::run_next(state); });
  } catch (...) {
    state_->tasks.pop_back();
    throw;
  }
  state_->running = true;
}

}  // namespace base
