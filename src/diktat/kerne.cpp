#include "diktat/kerne.h"

#include <sched.h>

#include <algorithm>

namespace tamrek_diktat {

Kerne::Kerne() {
  cpu_set_t erlaubt;
  const int kerne = sched_getaffinity(0, sizeof erlaubt, &erlaubt) == 0 ? CPU_COUNT(&erlaubt) : 1;
  // More of them only wait for the memory.
  for (int i = 1; i < std::min(kerne, 16); ++i) threads_.emplace_back([this] { mitarbeiten(); });
}

Kerne::~Kerne() {
  {
    const std::lock_guard sperre(mutex_);
    ende_ = true;
  }
  arbeit_da_.notify_all();
  for (std::thread& thread : threads_) thread.join();
}

void Kerne::mitarbeiten() {
  std::unique_lock sperre(mutex_);
  while (true) {
    arbeit_da_.wait(sperre, [&] { return ende_ || naechster_ < anzahl_; });
    if (ende_) return;
    while (naechster_ < anzahl_) {
      const size_t meiner = naechster_++;
      ++unterwegs_;
      sperre.unlock();
      (*teil_)(meiner);
      sperre.lock();
      --unterwegs_;
    }
    if (unterwegs_ == 0) alle_fertig_.notify_one();
  }
}

void Kerne::fuer(size_t anzahl, const std::function<void(size_t)>& teil) {
  if (anzahl < 2 || threads_.empty()) {
    for (size_t i = 0; i < anzahl; ++i) teil(i);
    return;
  }
  std::unique_lock sperre(mutex_);
  teil_ = &teil;
  naechster_ = 0;
  anzahl_ = anzahl;
  if (anzahl > threads_.size()) {
    arbeit_da_.notify_all();
  } else {
    for (size_t i = 1; i < anzahl; ++i) arbeit_da_.notify_one();
  }
  while (naechster_ < anzahl_) {
    const size_t meiner = naechster_++;
    sperre.unlock();
    teil(meiner);
    sperre.lock();
  }
  alle_fertig_.wait(sperre, [&] { return unterwegs_ == 0; });
  anzahl_ = 0;
}

}  // namespace tamrek_diktat
