#pragma once

#include <atomic>
#include <filesystem>
#include <string>
#include <vector>

#include "base/result.h"
#include "shell/start/start.h"
#include "update/update.h"

namespace tamrek {

// Where new versions come from, and how this program was started.
struct Updates {
  explicit Updates(const Optionen& optionen);

  // Starts the program's file again in the place of this process. Comes back only when that fails.
  void neu_starten() const;

  const base::Result<tamrek_update::Quelle> quelle;
  std::filesystem::path programm;
  std::vector<std::string> argumente;
  std::atomic<bool> neustart = false;  // to follow the end of the program
};

}  // namespace tamrek
