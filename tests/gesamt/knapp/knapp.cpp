// Makes a program run on a computer that is short of memory. Preloaded into it, this refuses blocks of more
// than a megabyte for as long as the file SPEICHER is there.

#include <unistd.h>

#include <cerrno>
#include <cstdlib>

extern "C" void* __libc_malloc(size_t size);  // the name under which the C library keeps its own

extern "C" void* malloc(size_t size) {
  const char* file = size > (1 << 20) ? std::getenv("SPEICHER") : nullptr;
  if (!file || ::access(file, F_OK) != 0) return __libc_malloc(size);
  errno = ENOMEM;
  return nullptr;
}
