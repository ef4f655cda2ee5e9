#pragma once

#include <filesystem>
#include <optional>

namespace tamrek_search {

// The right to write a half of the index, for as long as it lives. Waits until a half that was closed before
// has let go of the same files.
class Ordnerrecht {
public:
  explicit Ordnerrecht(std::optional<std::filesystem::path> dateien);  // none: in memory
  ~Ordnerrecht();
  Ordnerrecht(const Ordnerrecht&) = delete;

private:
  std::optional<std::filesystem::path> dateien_;
};

}  // namespace tamrek_search
