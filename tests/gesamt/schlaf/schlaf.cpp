// Makes a program run on a computer that has slept. Preloaded into it, this adds the seconds that the file
// SCHLAF names to the clocks that go on meanwhile; the one that programs wait by stands still.

#include <dlfcn.h>

#include <cstdlib>
#include <ctime>
#include <fstream>

extern "C" int clock_gettime(clockid_t clock, timespec* now) {
  static const auto real = reinterpret_cast<decltype(&clock_gettime)>(dlsym(RTLD_NEXT, "clock_gettime"));
  const int result = real(clock, now);
  if (clock != CLOCK_REALTIME && clock != CLOCK_BOOTTIME) return result;
  const char* file = std::getenv("SCHLAF");
  time_t slept = 0;
  if (file && std::ifstream(file) >> slept) now->tv_sec += slept;
  return result;
}
