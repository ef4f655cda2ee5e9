#pragma once

#include <filesystem>
#include <string>
#include <system_error>

#include "base/result.h"

namespace tamrek_store::verschluesselung {

struct EaFehler {
  std::errc art;  // not_supported where the system has no such encryption
  std::string text;
};

// Asks the operating system to encrypt a file or folder with its file-system encryption.
base::Result<void, EaFehler> verschluesseln(const std::filesystem::path& pfad);

}  // namespace tamrek_store::verschluesselung
