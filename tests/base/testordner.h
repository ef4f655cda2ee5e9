#pragma once

#include <stdlib.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <system_error>

// A folder of its own for a test. It goes with all that is in it.
class Testordner {
public:
  explicit Testordner(const std::filesystem::path& wo = std::filesystem::temp_directory_path()) {
    std::string name = (wo / "tamrek-XXXXXX").string();
    if (!::mkdtemp(name.data())) throw std::system_error(errno, std::system_category(), name);
    pfad = name;
  }
  Testordner(const Testordner&) = delete;
  Testordner& operator=(const Testordner&) = delete;
  ~Testordner() {
    std::error_code egal;  // processes that end may still be clearing up in it
    std::filesystem::remove_all(pfad, egal);
  }

  std::filesystem::path pfad;
};
