#pragma once

#include <filesystem>

namespace tamrek_diktat {

// The files of an installed model.
struct Modellpfade {
  std::filesystem::path gewichte, tokenizer, konfiguration;
};

}  // namespace tamrek_diktat
