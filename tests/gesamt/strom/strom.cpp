// Makes a program run on a computer whose power may fail at any moment. Preloaded into it, this keeps in the
// folder STROM_PLATTE what of the folder STROM_DATEN would still be on the disk: of each file what it held
// when it was last synced. tests/gesamt/strom_test.cpp puts that in the place of the data.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <string>

namespace fs = std::filesystem;

namespace {

// A new file may get the number of a deleted one.
std::string kennung(const fs::path& datei) {
  struct statx angaben {};
  if (statx(AT_FDCWD, datei.c_str(), 0, STATX_INO | STATX_BTIME, &angaben) != 0) return "";
  return std::to_string(angaben.stx_ino) + "-" + std::to_string(angaben.stx_btime.tv_sec) + "-" +
         std::to_string(angaben.stx_btime.tv_nsec);
}

void auf_die_platte(int fd) {
  const char *daten = std::getenv("STROM_DATEN"), *platte = std::getenv("STROM_PLATTE");
  if (!daten || !platte) return;
  std::error_code egal;
  const fs::path offen = "/proc/self/fd/" + std::to_string(fd), ziel = platte;
  if (!fs::read_symlink(offen, egal).string().starts_with(daten)) return;
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  // The program may be killed in the middle of this as well.
  if (fs::is_regular_file(offen, egal)) {
    const fs::path neu = ziel / "neu", alt = ziel / kennung(offen);
    fs::copy_file(offen, neu, fs::copy_options::overwrite_existing, egal);
    if (!egal) fs::rename(neu, alt, egal);
  }
  // Names are written with the next sync, whichever file it is for.
  {
    std::ofstream namen(ziel / "neu");
    for (const auto& jede : fs::recursive_directory_iterator(daten, egal))
      if (jede.is_regular_file(egal)) namen << kennung(jede.path()) << " " << jede.path().string() << "\n";
  }
  fs::rename(ziel / "neu", ziel / "namen", egal);
}

}  // namespace

extern "C" int fsync(int fd) {
  auf_die_platte(fd);
  return 0;
}
extern "C" int fdatasync(int fd) {
  auf_die_platte(fd);
  return 0;
}
