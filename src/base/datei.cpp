#include "base/datei.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <mutex>
#include <system_error>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/try.h"

namespace base {
namespace {

std::unexpected<std::string> system_error() {
  return std::unexpected(systemfehler());
}

class Descriptor {
public:
  explicit Descriptor(int fd) : fd_(fd) {}
  Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Descriptor& operator=(Descriptor&&) = delete;
  ~Descriptor() {
    if (fd_ >= 0) ::close(fd_);
  }
  int get() const { return fd_; }
  // Some file systems say only now that there was no room.
  bool close() { return ::close(std::exchange(fd_, -1)) == 0; }

private:
  int fd_;
};

base::Result<Descriptor> open_file(const std::filesystem::path& path, int flags, mode_t mode = 0600) {
  Descriptor file(::open(path.c_str(), flags | O_CLOEXEC, mode));
  if (file.get() < 0) return system_error();
  return file;
}

base::Result<void> write_all(const Descriptor& file, std::string_view content) {
  while (!content.empty()) {
    const ssize_t written = ::write(file.get(), content.data(), content.size());
    if (written >= 0)
      content.remove_prefix(static_cast<size_t>(written));
    else if (errno != EINTR)
      return system_error();
  }
  return {};
}

// In pieces: a disk serves one after the other, and whoever saves a word meanwhile would wait for all of a
// large file.
base::Result<void> write_and_sync(const Descriptor& file, std::string_view content) {
  constexpr size_t piece = 1 << 20;
  for (; content.size() > piece; content.remove_prefix(piece)) {
    TRY(write_all(file, content.substr(0, piece)));
    if (::fdatasync(file.get()) != 0) return system_error();
  }
  TRY(write_all(file, content));
  if (::fsync(file.get()) != 0) return system_error();
  return {};
}

base::Result<void> write_synced(const std::filesystem::path& path, std::string_view content,
                                mode_t mode = 0600) {
  // A leftover of a crash may have other rights or be a link: start afresh.
  if (::unlink(path.c_str()) != 0 && errno != ENOENT) return system_error();
  const Descriptor file = TRY(open_file(path, O_WRONLY | O_CREAT | O_EXCL, mode));
  return write_and_sync(file, content);
}

// Makes a move into the folder last. Some file systems cannot sync a folder; the content is safe there all
// the same.
void sync_folder(const std::filesystem::path& path) {
  const auto folder = path.has_parent_path() ? path.parent_path() : std::filesystem::path(".");
  if (const auto opened = open_file(folder, O_RDONLY | O_DIRECTORY)) ::fsync(opened->get());
}

bool move_to_free_name(const std::filesystem::path& from, const std::filesystem::path& to) {
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  if (errno != EINVAL) return false;
  // This file system cannot do both in one step.
  struct stat info {};
  if (::lstat(to.c_str(), &info) != 0) return ::rename(from.c_str(), to.c_str()) == 0;
  errno = EEXIST;
  return false;
}

}  // namespace

base::Result<std::string> datei_lesen(const std::filesystem::path& pfad, uint64_t hoechstens) {
  const Descriptor file = TRY(open_file(pfad, O_RDONLY));
  std::string content;
  struct stat info {};
  if (::fstat(file.get(), &info) == 0 && info.st_size > 0)
    content.reserve(std::min(static_cast<uint64_t>(info.st_size), hoechstens));
  char block[64 * 1024];
  for (;;) {
    if (content.size() > hoechstens) return std::unexpected("Die Datei ist zu groß");
    const ssize_t got = ::read(file.get(), block, sizeof block);
    if (got == 0) return content;
    if (got > 0)
      content.append(block, static_cast<size_t>(got));
    else if (errno != EINTR)
      return system_error();
  }
}

base::Result<void> datei_nachruecken(const std::filesystem::path& neu, const std::filesystem::path& pfad) {
  const Descriptor file = TRY(open_file(neu, O_RDONLY));
  if (::fsync(file.get()) != 0 || ::rename(neu.c_str(), pfad.c_str()) != 0) return system_error();
  sync_folder(pfad);
  return {};
}

base::Result<void> datei_ersetzen(const std::filesystem::path& pfad, std::string_view inhalt,
                                  unsigned rechte) {
  // Two threads replacing one file would share the file beside it. Others needn't wait until a large one is
  // written.
  static std::array<std::mutex, 64> one_at_a_time;
  const std::lock_guard lock(
      one_at_a_time[std::filesystem::hash_value(pfad.filename()) % one_at_a_time.size()]);

  std::filesystem::path neu = pfad;
  neu += ".neu";
  if (auto written = write_synced(neu, inhalt); !written) {
    ::unlink(neu.c_str());
    return written;
  }
  if ((rechte != 0600 && ::chmod(neu.c_str(), rechte) != 0) || ::rename(neu.c_str(), pfad.c_str()) != 0) {
    auto error = system_error();
    ::unlink(neu.c_str());
    return error;
  }
  sync_folder(pfad);
  return {};
}

base::Result<void> datei_fortsetzen(const std::filesystem::path& pfad, uint64_t ab, std::string_view inhalt) {
  const Descriptor file = TRY(open_file(pfad, O_WRONLY));
  const auto stelle = static_cast<off_t>(ab);
  if (::ftruncate(file.get(), stelle) != 0 || ::lseek(file.get(), stelle, SEEK_SET) != stelle)
    return system_error();
  return write_and_sync(file, inhalt);
}

base::Result<void> datei_anhaengen(const std::filesystem::path& pfad, std::string_view inhalt) {
  Descriptor file = TRY(open_file(pfad, O_WRONLY | O_CREAT | O_APPEND));
  TRY(write_all(file, inhalt));
  if (!file.close()) return system_error();
  return {};
}

base::Result<bool> datei_anlegen(const std::filesystem::path& pfad, std::string_view inhalt, bool ersetzen,
                                 unsigned rechte) {
  const auto neu = pfad.parent_path() / ("." + hex(random_bytes(8)) + ".neu");
  auto written = write_synced(neu, inhalt, rechte);
  // Who could read or change the file can still do so.
  if (struct stat old{}; written && ersetzen && ::lstat(pfad.c_str(), &old) == 0 && S_ISREG(old.st_mode)) {
    const bool same_group = ::lchown(neu.c_str(), static_cast<uid_t>(-1), old.st_gid) == 0;
    ::chmod(neu.c_str(), old.st_mode & (same_group ? 0777 : 0707));
  }
  if (written && (ersetzen ? ::rename(neu.c_str(), pfad.c_str()) == 0 : move_to_free_name(neu, pfad))) {
    sync_folder(pfad);
    return true;
  }
  const bool taken = written && errno == EEXIST;
  if (written) written = system_error();
  ::unlink(neu.c_str());
  if (taken) return false;
  return std::unexpected(std::move(written).error());
}

}  // namespace base
