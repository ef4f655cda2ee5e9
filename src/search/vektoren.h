#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"
#include "search/index.h"

namespace tamrek_search {

// A set of vectors of one width under numbers, found by their direction. A thin cover of the library, which
// takes bare pointers: every vector's length is checked here, and a file's before it is loaded.
class Vektormenge {
public:
  static base::Result<Vektormenge> neu(uint64_t breite, VectorScalar scalar);
  Vektormenge(Vektormenge&&) noexcept;
  Vektormenge& operator=(Vektormenge&&) noexcept;
  ~Vektormenge();

  uint64_t size() const;
  bool contains(uint64_t label) const;
  base::Result<void> add(uint64_t label, const std::vector<float>& vektor);  // makes room by itself
  // Leaves the vector in a gap, which one of the next to be added takes.
  base::Result<void> remove(uint64_t label);
  uint64_t luecken() const;
  base::Result<std::vector<float>> get(uint64_t label) const;
  base::Result<std::vector<std::pair<uint64_t, float>>> search(const std::vector<float>& query,
                                                               uint64_t k) const;  // with distances

  base::Result<void> save(const std::filesystem::path& pfad) const;
  base::Result<void> load(const std::filesystem::path& pfad);  // only a file of this width and kind
  void ruhen() const;                                          // gives back memory until it is needed again

private:
  struct Inneres;
  explicit Vektormenge(std::unique_ptr<Inneres> inneres);
  std::unique_ptr<Inneres> inneres_;
};

}  // namespace tamrek_search
