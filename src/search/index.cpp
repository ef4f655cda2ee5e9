#include "search/index.h"

#include "base/try.h"
#include "search/vektorindex.h"
#include "search/volltext.h"

namespace tamrek_search {
SearchError SearchError::dimension(uint64_t erwartet, uint64_t bekommen) {
  return {Art::Dimension, "erwartet " + std::to_string(erwartet) + ", bekommen " + std::to_string(bekommen)};
}

std::string SearchError::text() const {
  switch (art_) {
    case Art::Text:
      return "Volltextindex: " + cause_;
    case Art::Query:
      return "Anfrage nicht verstanden: " + cause_;
    case Art::Vector:
      return "Vektorindex: " + cause_;
    case Art::Dimension:
      return "Falsche Vektorlänge: " + cause_;
    case Art::Io:
      return "Ein-/Ausgabe: " + cause_;
    case Art::Dir:
      return "Indexverzeichnis: " + cause_;
  }
  return cause_;
}

struct SearchIndex::Inneres {
  std::shared_ptr<Volltext> volltext;
  std::shared_ptr<Vektorindex> vektoren;

  ~Inneres() {
    if (vektoren) vektoren->schliessen();  // somebody may still be searching
  }
};

SearchIndex::SearchIndex(std::unique_ptr<Inneres> inneres) : inneres_(std::move(inneres)) {}
SearchIndex::SearchIndex(SearchIndex&&) noexcept = default;
SearchIndex& SearchIndex::operator=(SearchIndex&&) noexcept = default;
SearchIndex::~SearchIndex() = default;

SearchResult<SearchIndex> SearchIndex::open(const std::filesystem::path& dir, const IndexSettings& settings) {
  std::error_code fehler;
  std::filesystem::create_directories(dir, fehler);
  if (fehler) return std::unexpected(SearchError::io(fehler.message()));
  auto volltext = TRY(Volltext::open(dir, settings.writer_heap));
  return SearchIndex(std::make_unique<Inneres>(std::make_shared<Volltext>(std::move(volltext)),
                                               std::make_shared<Vektorindex>(dir, settings)));
}

SearchResult<SearchIndex> SearchIndex::in_memory(const IndexSettings& settings) {
  auto volltext = TRY(Volltext::in_memory(settings.writer_heap));
  return SearchIndex(std::make_unique<Inneres>(std::make_shared<Volltext>(std::move(volltext)),
                                               std::make_shared<Vektorindex>(std::nullopt, settings)));
}

SearchResult<void> SearchIndex::upsert(const Document& document) {
  if (document.embedding) TRY(inneres_->vektoren->ablegen(document.key, *document.embedding));
  return inneres_->volltext->upsert(document);
}

SearchResult<void> SearchIndex::remove(std::string_view key) {
  TRY(inneres_->volltext->remove(key));
  inneres_->vektoren->entfernen(key);
  return {};
}

SearchResult<void> SearchIndex::commit() {
  return inneres_->volltext->commit();
}
SearchResult<uint64_t> SearchIndex::doc_count() const {
  return inneres_->volltext->doc_count();
}

const std::shared_ptr<Volltext>& SearchIndex::volltext() const {
  return inneres_->volltext;
}
const std::shared_ptr<Vektorindex>& SearchIndex::vektoren() const {
  return inneres_->vektoren;
}

SearchResult<void> SearchIndex::spuren_tilgen() {
  TRY(inneres_->volltext->leeren());
  inneres_->vektoren->neu_aufbauen();
  return {};
}

}  // namespace tamrek_search
