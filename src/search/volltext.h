#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "search/index.h"

namespace tamrek_search {

// The full-text index. One thread at a time.
class Volltext {
public:
  static Result<Volltext> open(const std::filesystem::path& dir, uint64_t heap);
  Volltext(Volltext&&) noexcept;
  Volltext& operator=(Volltext&&) noexcept;
  ~Volltext();

  Result<void> upsert(const Document& document);
  Result<void> remove(std::string_view key);
  Result<void> commit();
  uint64_t doc_count() const;  // as of the last commit
  // Takes back what was changed since the last commit, and is quick about it.
  void verwerfen();
  // Starts over with new files, so that the old ones keep nothing of what was removed.
  Result<void> leeren();
  // Whether it was empty or damaged when it was opened, or has turned out to be damaged since the last call.
  bool neu_begonnen();

private:
  struct Inneres;
  explicit Volltext(std::unique_ptr<Inneres> inneres);
  std::unique_ptr<Inneres> inneres_;
};

}  // namespace tamrek_search
