#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

// Content that is sent while it is made: a file, a part of one, an answer that grows.
namespace base {

class Sink {
public:
  virtual ~Sink() = default;
  // Waits until the piece is on its way. False: nobody takes more, and whoever writes should end.
  virtual bool write(std::string_view piece) = 0;
  virtual bool open() = 0;  // the same question without a piece
};

// Writes everything to the sink, in pieces of any size. False: it broke off, and the receiver is told so.
using Stream = std::function<bool(Sink& sink)>;

struct Range {
  uint64_t first = 0, last = 0;  // inclusive
  uint64_t length() const { return last - first + 1; }
};
// Reads the value of a Range header. Nothing for what is answered with the whole: several ranges, the last n
// bytes, a start behind the end, anything unreadable.
std::optional<Range> parse_range(std::string_view value, uint64_t size);

// A file that is open for being sent. It stays readable when it is deleted meanwhile.
struct OpenFile {
  int handle = -1;
  uint64_t size = 0;

  static base::Result<OpenFile> open(const std::filesystem::path& path);  // regular files only
  OpenFile(OpenFile&& other) noexcept;
  OpenFile& operator=(OpenFile&&) = delete;
  ~OpenFile();

private:
  OpenFile(int handle, uint64_t size) : handle(handle), size(size) {}
};
Stream file_stream(OpenFile file, uint64_t first, uint64_t length);

}  // namespace base
