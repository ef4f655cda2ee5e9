// Loaded before a program, this makes its disk a slow one: whoever waits until something lies on it waits for
// PLATTE_MS milliseconds and for all that was written into the file since the last time, at PLATTE_MB
// megabytes a second. There is one disk for all threads. What the system keeps in memory is as fast as
// always.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <pthread.h>
#include <stdatomic.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

// The function that this library stands in front of.
#define REAL(name)                   \
  static __typeof__(&name) real = 0; \
  if (!real) real = (__typeof__(&name))dlsym(RTLD_NEXT, #name)

// Bytes that wait for the disk, by file: each connection to a database has a descriptor of its own.
static atomic_long waiting[4096];

static atomic_long* waiting_in(int fd) {
  struct stat file;
  if (fstat(fd, &file) != 0 || !S_ISREG(file.st_mode)) return 0;
  return &waiting[file.st_ino % (sizeof waiting / sizeof *waiting)];
}

static ssize_t written(int fd, ssize_t bytes) {
  atomic_long* sum = bytes > 0 ? waiting_in(fd) : 0;
  if (sum) *sum += bytes;
  return bytes;
}

static double setting(const char* name, double otherwise) {
  const char* text = getenv(name);
  return text ? atof(text) : otherwise;
}

static void wait_for_disk(int fd) {
  static pthread_mutex_t disk = PTHREAD_MUTEX_INITIALIZER;
  atomic_long* sum = waiting_in(fd);
  if (!sum) return;
  pthread_mutex_lock(&disk);
  const double bytes = (double)atomic_exchange(sum, 0);
  const double seconds = setting("PLATTE_MS", 10) / 1e3 + bytes / 1e6 / setting("PLATTE_MB", 60);
  const struct timespec pause = {(time_t)seconds, (long)((seconds - (double)(time_t)seconds) * 1e9)};
  nanosleep(&pause, 0);
  pthread_mutex_unlock(&disk);
}

ssize_t write(int fd, const void* data, size_t size) {
  REAL(write);
  return written(fd, real(fd, data, size));
}

ssize_t pwrite(int fd, const void* data, size_t size, off_t place) {
  REAL(pwrite);
  return written(fd, real(fd, data, size, place));
}

ssize_t pwrite64(int fd, const void* data, size_t size, off64_t place) {
  REAL(pwrite64);
  return written(fd, real(fd, data, size, place));
}

int fsync(int fd) {
  REAL(fsync);
  wait_for_disk(fd);
  return real(fd);
}

int fdatasync(int fd) {
  REAL(fdatasync);
  wait_for_disk(fd);
  return real(fd);
}
