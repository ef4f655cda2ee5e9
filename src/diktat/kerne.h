#pragma once

#include <condition_variable>
#include <cstddef>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace tamrek_diktat {

// The processor's cores, for work that falls into equal parts. One caller at a time.
class Kerne {
public:
  Kerne();  // as many as this process may use
  ~Kerne();
  Kerne(const Kerne&) = delete;
  Kerne& operator=(const Kerne&) = delete;

  // Calls teil(0) to teil(anzahl - 1), side by side, and returns after the last. On a busy machine the cores
  // that are free do more of them.
  void fuer(size_t anzahl, const std::function<void(size_t)>& teil);

private:
  void mitarbeiten();

  std::mutex mutex_;  // guards what follows
  std::condition_variable arbeit_da_, alle_fertig_;
  const std::function<void(size_t)>* teil_ = nullptr;
  size_t naechster_ = 0, anzahl_ = 0, unterwegs_ = 0;
  bool ende_ = false;
  std::vector<std::thread> threads_;
};

}  // namespace tamrek_diktat
