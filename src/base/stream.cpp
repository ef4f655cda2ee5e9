#include "base/stream.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "base/number.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/unicode.h"

namespace base {
namespace {

constexpr size_t piece_size = 64 * 1024;

}  // namespace

std::optional<Range> parse_range(std::string_view value, uint64_t size) {
  constexpr std::string_view unit = "bytes=";
  value = trim(value);
  if (!value.starts_with(unit) || value.contains(',')) return std::nullopt;
  value.remove_prefix(unit.size());
  const size_t dash = value.find('-');
  if (dash == std::string_view::npos) return std::nullopt;
  const auto first = parse_number<uint64_t>(trim(value.substr(0, dash)));
  if (!first || *first >= size) return std::nullopt;
  const std::string_view end = trim(value.substr(dash + 1));
  const auto last = end.empty() ? size - 1 : parse_number<uint64_t>(end);
  if (!last || *last < *first) return std::nullopt;
  return Range{*first, std::min(*last, size - 1)};
}

base::Result<OpenFile> OpenFile::open(const std::filesystem::path& path) {
  // Without O_NONBLOCK a pipe of that name would hold us here.
  const int handle = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (handle < 0) return std::unexpected(systemfehler());
  struct stat about {};
  const bool known = ::fstat(handle, &about) == 0;
  OpenFile file(handle, known ? static_cast<uint64_t>(about.st_size) : 0);
  if (!known) return std::unexpected(systemfehler());
  if (!S_ISREG(about.st_mode)) return std::unexpected("not a regular file");
  return file;
}

OpenFile::OpenFile(OpenFile&& other) noexcept : handle(std::exchange(other.handle, -1)), size(other.size) {}

OpenFile::~OpenFile() {
  if (handle >= 0) ::close(handle);
}

Stream file_stream(OpenFile file, uint64_t first, uint64_t length) {
  return [file = std::make_shared<OpenFile>(std::move(file)), first, length](Sink& sink) {
    std::string piece(std::min<uint64_t>(length, piece_size), '\0');
    for (uint64_t sent = 0; sent < length;) {
      const ssize_t read =
          ::pread(file->handle, piece.data(), std::min<uint64_t>(length - sent, piece.size()),
                  static_cast<off_t>(first + sent));
      if (read < 0 && errno == EINTR) continue;
      if (read <= 0) return false;  // the file has become shorter
      if (!sink.write({piece.data(), static_cast<size_t>(read)})) return false;
      sent += static_cast<uint64_t>(read);
    }
    return true;
  };
}

}  // namespace base
