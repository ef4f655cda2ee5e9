#include "shell/konten/alleinrecht.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

namespace tamrek {

bool alleinrecht_nehmen(const std::filesystem::path& datenverzeichnis) {
  const int datei = ::open((datenverzeichnis / "tamrek.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  // Where no such lock is to be had, the kernel's own lets only one program in.
  if (datei < 0 || ::flock(datei, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return true;
  ::close(datei);
  return false;
}

}  // namespace tamrek
