#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "diktat/rechnen.h"

namespace tamrek_diktat {

// The weights of a model: a header in JSON that names the tensors, and their numbers behind it. They are
// mapped into memory and read where the network needs them, so matrices are valid as long as this is.
class Gewichte {
public:
  static base::Result<Gewichte> oeffnen(const std::filesystem::path& datei);
  Gewichte(Gewichte&& andere) noexcept;
  Gewichte& operator=(Gewichte&&) = delete;
  ~Gewichte();

  // All dimensions behind the first one count as columns.
  base::Result<Matrix> matrix(std::string_view name, size_t zeilen, size_t spalten) const;
  base::Result<std::vector<float>> reihe(std::string_view name, size_t laenge) const;

private:
  Gewichte(const char* daten, size_t laenge) : daten_(daten), laenge_(laenge) {}
  base::Result<void> kopf_lesen();

  const char* daten_;
  size_t laenge_;
  std::map<std::string, Matrix, std::less<>> tensoren_;
};

}  // namespace tamrek_diktat
