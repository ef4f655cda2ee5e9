#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "search/index.h"

namespace tamrek_search {

// The full-text half of the index; used by SearchIndex only.
class Volltext {
public:
  static SearchResult<Volltext> open(const std::filesystem::path& dir, uint64_t heap);
  static SearchResult<Volltext> in_memory(uint64_t heap);
  Volltext(Volltext&&) noexcept;
  Volltext& operator=(Volltext&&) noexcept;
  ~Volltext();

  SearchResult<void> upsert(const Document& document);
  SearchResult<void> remove(std::string_view key);
  SearchResult<void> commit();
  uint64_t doc_count() const;  // as of the last commit

private:
  struct Inneres;
  explicit Volltext(std::unique_ptr<Inneres> inneres);
  std::unique_ptr<Inneres> inneres_;
};

}  // namespace tamrek_search
