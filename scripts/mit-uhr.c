// Loaded before a program and all that it starts, this moves the wall clock by UHR_VERSATZ seconds, and the
// times of all files with it. The monotonic clock stays true.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <linux/futex.h>
#include <pthread.h>
#include <semaphore.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <time.h>

// Programs may clear their environment later on, and other libraries ask for the time before this one is set
// up.
__attribute__((constructor)) static long offset(void) {
  static long value;
  static int known;
  if (!known) {
    const char* text = getenv("UHR_VERSATZ");
    value = text ? atol(text) : 0;
    known = 1;
  }
  return value;
}

// The function that this library stands in front of.
#define REAL(name)                   \
  static __typeof__(&name) real = 0; \
  if (!real) real = (__typeof__(&name))dlsym(RTLD_NEXT, #name)

static int is_wall_clock(clockid_t clock) {
  return clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE;
}

// --- What time it is

int clock_gettime(clockid_t clock, struct timespec* now) {
  REAL(clock_gettime);
  const int result = real(clock, now);
  if (result == 0 && is_wall_clock(clock)) now->tv_sec += offset();
  return result;
}

time_t time(time_t* copy) {
  struct timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  if (copy) *copy = now.tv_sec;
  return now.tv_sec;
}

int gettimeofday(struct timeval* restrict now, void* restrict zone) {
  REAL(gettimeofday);
  const int result = real(now, zone);
  if (result == 0) now->tv_sec += offset();
  return result;
}

int timespec_get(struct timespec* now, int base) {
  REAL(timespec_get);
  const int result = real(now, base);
  if (result == TIME_UTC) now->tv_sec += offset();
  return result;
}

// --- Waiting until a time: the kernel knows the true clock only

static struct timespec true_time(const struct timespec* time) {
  struct timespec result = *time;
  result.tv_sec -= offset();
  if (result.tv_sec < 0) result.tv_sec = 0;
  return result;
}

int pthread_cond_timedwait(pthread_cond_t* restrict condition, pthread_mutex_t* restrict mutex,
                           const struct timespec* restrict until) {
  REAL(pthread_cond_timedwait);
  // Some conditions go by the monotonic clock, which counts from the computer's start.
  if (until->tv_sec < 1000000000) return real(condition, mutex, until);
  const struct timespec moved = true_time(until);
  return real(condition, mutex, &moved);
}

int pthread_cond_clockwait(pthread_cond_t* restrict condition, pthread_mutex_t* restrict mutex,
                           clockid_t clock, const struct timespec* restrict until) {
  REAL(pthread_cond_clockwait);
  const struct timespec moved = is_wall_clock(clock) ? true_time(until) : *until;
  return real(condition, mutex, clock, &moved);
}

int pthread_mutex_timedlock(pthread_mutex_t* restrict mutex, const struct timespec* restrict until) {
  REAL(pthread_mutex_timedlock);
  const struct timespec moved = true_time(until);
  return real(mutex, &moved);
}

int sem_timedwait(sem_t* restrict semaphore, const struct timespec* restrict until) {
  REAL(sem_timedwait);
  const struct timespec moved = true_time(until);
  return real(semaphore, &moved);
}

int sem_clockwait(sem_t* restrict semaphore, clockid_t clock, const struct timespec* restrict until) {
  REAL(sem_clockwait);
  const struct timespec moved = is_wall_clock(clock) ? true_time(until) : *until;
  return real(semaphore, clock, &moved);
}

int clock_nanosleep(clockid_t clock, int flags, const struct timespec* until, struct timespec* left) {
  REAL(clock_nanosleep);
  const struct timespec moved = is_wall_clock(clock) && flags & TIMER_ABSTIME ? true_time(until) : *until;
  return real(clock, flags, &moved, left);
}

// The C++ library waits for futures and atomics without the functions above. The system's own header declares
// this one with a variable number of arguments and isn't included here: the kernel never gets more than six.
typedef long System(long, long, long, long, long, long, long);

__attribute__((noinline)) static long wait_until(System* real, long address, long operation, long value,
                                                 const struct timespec* until, long second, long mask) {
  const struct timespec moved = true_time(until);
  return real(SYS_futex, address, operation, value, (long)&moved, second, mask);
}

long syscall(long number, long a, long b, long c, long d, long e, long f) {
  static System* real;
  if (!real) real = (System*)dlsym(RTLD_NEXT, "syscall");
  if (number == SYS_futex && d && (b & FUTEX_CMD_MASK) == FUTEX_WAIT_BITSET && b & FUTEX_CLOCK_REALTIME) {
    return wait_until(real, a, b, c, (const struct timespec*)d, e, f);
  }
  if (number == SYS_statx) return statx((int)a, (const char*)b, (int)c, (unsigned)d, (struct statx*)e);
  return real(number, a, b, c, d, e, f);
}

// --- Times of files

static int moved_stat(int result, struct stat* file) {
  struct timespec* const times[] = {&file->st_atim, &file->st_mtim, &file->st_ctim};
  for (int i = 0; result == 0 && i < 3; ++i) times[i]->tv_sec += offset();
  return result;
}

int fstatat(int folder, const char* restrict path, struct stat* restrict file, int flags) {
  REAL(fstatat);
  return moved_stat(real(folder, path, file, flags), file);
}

int stat(const char* restrict path, struct stat* restrict file) {
  return fstatat(AT_FDCWD, path, file, 0);
}

int lstat(const char* restrict path, struct stat* restrict file) {
  return fstatat(AT_FDCWD, path, file, AT_SYMLINK_NOFOLLOW);
}

int fstat(int descriptor, struct stat* file) {
  REAL(fstat);
  return moved_stat(real(descriptor, file), file);
}

// The same by their other names: a time has 64 bits anyway.
int fstatat64(int folder, const char* restrict path, struct stat64* restrict file, int flags) {
  return fstatat(folder, path, (struct stat*)file, flags);
}
int stat64(const char* restrict path, struct stat64* restrict file) {
  return stat(path, (struct stat*)file);
}
int lstat64(const char* restrict path, struct stat64* restrict file) {
  return lstat(path, (struct stat*)file);
}
int fstat64(int descriptor, struct stat64* file) {
  return fstat(descriptor, (struct stat*)file);
}

int statx(int folder, const char* restrict path, int flags, unsigned mask, struct statx* restrict file) {
  REAL(statx);
  const int result = real(folder, path, flags, mask, file);
  struct statx_timestamp* const times[] = {&file->stx_atime, &file->stx_mtime, &file->stx_ctime,
                                           &file->stx_btime};
  for (int i = 0; result == 0 && i < 4; ++i) times[i]->tv_sec += offset();
  return result;
}

int utimensat(int folder, const char* path, const struct timespec times[2], int flags) {
  REAL(utimensat);
  if (!times) return real(folder, path, times, flags);
  struct timespec moved[2] = {times[0], times[1]};
  for (int i = 0; i < 2; ++i) moved[i].tv_sec -= offset();
  return real(folder, path, moved, flags);
}
