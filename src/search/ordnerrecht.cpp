#include "search/ordnerrecht.h"

#include <condition_variable>
#include <mutex>
#include <set>

namespace tamrek_search {

namespace {

struct Alle {
  std::mutex mutex;
  std::condition_variable frei;
  std::set<std::filesystem::path> belegt;
};
Alle& alle() {
  static auto* const eine = new Alle;  // a thread that hangs may outlive everything else
  return *eine;
}

}  // namespace

Ordnerrecht::Ordnerrecht(std::optional<std::filesystem::path> dateien) : dateien_(std::move(dateien)) {
  if (!dateien_) return;
  std::unique_lock lock(alle().mutex);
  alle().frei.wait(lock, [&] { return alle().belegt.insert(*dateien_).second; });
}

Ordnerrecht::~Ordnerrecht() {
  if (!dateien_) return;
  const std::lock_guard lock(alle().mutex);
  alle().belegt.erase(*dateien_);
  alle().frei.notify_all();
}

}  // namespace tamrek_search
