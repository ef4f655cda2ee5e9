// Makes a program run on a computer that is short of something. Preloaded into it, this refuses the threads
// whose numbers are in FAEDEN ("7 3": the seventh and the two after it, without those that the main thread
// starts), and blocks of more than a megabyte for as long as the file SPEICHER is there.

#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// It ends the whole program when it gets no thread.
static bool by_glib(void* (*work)(void*)) {
  Dl_info where{};
  return ::dladdr(reinterpret_cast<void*>(work), &where) && std::strstr(where.dli_fname, "glib");
}

extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* how, void* (*work)(void*),
                              void* with) {
  static const auto real = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
  static std::atomic<int> number = 0;
  int first = 0, count = 0;
  const char* refused = std::getenv("FAEDEN");
  if (refused && ::gettid() != ::getpid() && !by_glib(work) && std::sscanf(refused, "%d %d", &first, &count) == 2) {
    const int mine = ++number;
    if (mine >= first && mine < first + count) return EAGAIN;
  }
  return real(thread, how, work, with);
}

extern "C" void* __libc_malloc(size_t size);  // the name under which the C library keeps its own

extern "C" void* malloc(size_t size) {
  const char* file = size > (1 << 20) ? std::getenv("SPEICHER") : nullptr;
  if (!file || ::access(file, F_OK) != 0) return __libc_malloc(size);
  errno = ENOMEM;
  return nullptr;
}
