#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <array>
#include <cstdint>
#include <filesystem>
#include <mutex>
#include <set>

namespace tamrek_store {

// Which database files this process has checked and brought up to date. Some are opened several times a
// second, and all that takes far longer than the opening.
class Eingerichtete {
public:
  bool enthaelt(const std::filesystem::path& datei) const {
    const std::lock_guard sperre(mutex_);
    const Kennung seine = kennung(datei);
    return seine != Kennung() && dateien_.contains(seine);
  }
  void aufnehmen(const std::filesystem::path& datei) {
    const std::lock_guard sperre(mutex_);
    dateien_.insert(kennung(datei));
  }
  // Before it is deleted: not every file system tells when a file was made.
  void vergessen(const std::filesystem::path& datei) {
    const std::lock_guard sperre(mutex_);
    dateien_.erase(kennung(datei));
  }

private:
  // Device, number, and when it was made: a new file may get the number of a deleted one.
  using Kennung = std::array<int64_t, 5>;  // zeros: there is none
  static Kennung kennung(const std::filesystem::path& datei) {
    struct statx angaben {};
    if (statx(AT_FDCWD, datei.c_str(), 0, STATX_INO | STATX_BTIME, &angaben) != 0) return {};
    return {angaben.stx_dev_major, angaben.stx_dev_minor, static_cast<int64_t>(angaben.stx_ino),
            angaben.stx_btime.tv_sec, angaben.stx_btime.tv_nsec};
  }
  mutable std::mutex mutex_;
  std::set<Kennung> dateien_;
};

}  // namespace tamrek_store
