#include "base/heap.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <thread>

namespace {

// Megabytes that belong to this process alone.
long eigenes() {
  std::ifstream datei("/proc/self/smaps_rollup");
  for (std::string wort; datei >> wort;)
    if (wort == "Anonymous:") {
      long kb = 0;
      datei >> kb;
      return kb / 1024;
    }
  return 0;
}

char* volatile stueck;  // where every compiler has to believe that it is used

// What a thread needed and gave free, while others still use its heap.
[[noreturn]] void grosses_eines_fadens() {
  base::heap_klein_halten();
  base::heap_grosses_behalten();
  std::thread([] {
    constexpr std::size_t viel = 24 << 20;
    stueck = static_cast<char*>(std::malloc(viel));
    std::memset(stueck, 1, viel);
    std::free(stueck);
  }).join();
  const long vorher = eigenes();
  base::heap_zurueckgeben();
  const long nachher = eigenes();
  std::fprintf(stderr, "%ld MB, then %ld\n", vorher, nachher);
  std::_Exit(vorher - nachher > 20 ? 0 : 1);
}

TEST(Heap, WhatAThreadFreedGoesBackToTheSystem) {
#if !defined(__GLIBC__) || defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "another heap";
#endif
  // In a process of its own: the first setting has to come before the first thread.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(grosses_eines_fadens(), testing::ExitedWithCode(0), "");
}

}  // namespace
