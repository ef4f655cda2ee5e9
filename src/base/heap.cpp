#include "base/heap.h"

#include <atomic>
#include <cstdlib>
#include <future>
#include <latch>
#include <system_error>
#include <thread>
#include <vector>

#ifdef __GLIBC__
#include <malloc.h>
#endif

namespace base {

#ifdef __GLIBC__
namespace {

constexpr int heaps = 4;
constexpr int wenig = 128 << 10;  // what the library itself leaves free at the end of a heap
std::atomic<int> am_ende_frei = wenig;

// Only what is freed in the heap of a thread shortens it, and only when more is free at its end than the
// limit says. New threads take the heaps in turn.
void enden_zurueckgeben() {
  constexpr int genug = 2 * heaps;  // the first of them get heaps that no thread uses any more
  std::vector<std::jthread> faeden;
  std::latch alle(genug);
  std::promise<void> ende;  // they stay until it goes, so that no two of them get the same heap
  const std::shared_future<void> bis = ende.get_future().share();
  const auto kuerzen = [&alle, bis] {
    void* volatile stueck = std::malloc(wenig);
    std::free(stueck);
    alle.count_down();
    bis.wait();
  };
  try {
    while (faeden.size() < genug) faeden.emplace_back(kuerzen);
  } catch (const std::system_error&) {  // no more threads to be had: the next time will do
    alle.count_down(genug - static_cast<ptrdiff_t>(faeden.size()));
  }
  alle.wait();
}

}  // namespace

void heap_klein_halten() {
  // Otherwise each of the many short-lived threads gets a heap of its own, which keeps what it once held.
  mallopt(M_ARENA_MAX, heaps);
  // By itself the limit rises to the largest piece that was ever freed.
  mallopt(M_MMAP_THRESHOLD, 2 << 20);
}

void heap_grosses_behalten() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);  // more is refused
  am_ende_frei = 64 << 20;
  mallopt(M_TRIM_THRESHOLD, am_ende_frei);
}

void heap_zurueckgeben() {
  mallopt(M_TRIM_THRESHOLD, wenig);
  enden_zurueckgeben();
  mallopt(M_TRIM_THRESHOLD, am_ende_frei);
  malloc_trim(0);
}
#else
void heap_klein_halten() {}
void heap_grosses_behalten() {}
void heap_zurueckgeben() {}
#endif

}  // namespace base
