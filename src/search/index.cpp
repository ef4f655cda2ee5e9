#include "search/index.h"

#include "base/try.h"
#include "search/ablage.h"
#include "search/bestand.h"
#include "search/volltext.h"

namespace tamrek_search {
namespace {

constexpr uint64_t sichern_ab = 5000;  // changes

template <class T>
SearchResult<T> als_vektorfehler(std::expected<T, std::string> ergebnis) {
  if (!ergebnis) return std::unexpected(SearchError::vector(std::move(ergebnis).error()));
  if constexpr (std::is_void_v<T>)
    return {};
  else
    return std::move(*ergebnis);
}

}  // namespace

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
  Vektorbestand vektoren;
  std::unique_ptr<Vektorablage> ablage = nullptr;  // none: in memory
  uint64_t unsaved = 0;                            // vector changes since they were written
  Vektorstand stand = {};

  void geaendert(std::string_view key) {
    ++unsaved;
    if (ablage) ablage->geaendert(key);
  }
  SearchResult<void> ganz_sichern() {
    if (ablage) TRY(ablage->ganz_sichern(vektoren));
    unsaved = 0;
    return {};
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
  auto inneres = std::make_unique<Inneres>(
      std::make_shared<Volltext>(std::move(volltext)),
      TRY(als_vektorfehler(Vektorbestand::neu(settings.dimensions, settings.scalar))));
  inneres->ablage = std::make_unique<Vektorablage>(dir, settings.nachtraege);
  inneres->stand = inneres->ablage->laden(inneres->vektoren);
  if (inneres->stand.art == Vektorstand::Art::Verworfen)
    inneres->vektoren = TRY(als_vektorfehler(inneres->vektoren.leerer(settings.dimensions)));
  return SearchIndex(std::move(inneres));
}

SearchResult<SearchIndex> SearchIndex::in_memory(const IndexSettings& settings) {
  auto volltext = TRY(Volltext::in_memory(settings.writer_heap));
  return SearchIndex(std::make_unique<Inneres>(
      std::make_shared<Volltext>(std::move(volltext)),
      TRY(als_vektorfehler(Vektorbestand::neu(settings.dimensions, settings.scalar)))));
}

SearchResult<void> SearchIndex::upsert(const Document& document) {
  if (document.embedding && document.embedding->size() != vector_width())
    return std::unexpected(SearchError::dimension(vector_width(), document.embedding->size()));
  TRY(inneres_->volltext->upsert(document));
  if (document.embedding) TRY(put_vector(document.key, *document.embedding));
  return {};
}

SearchResult<void> SearchIndex::remove(std::string_view key) {
  TRY(inneres_->volltext->remove(key));
  vektor_entfernen(key);
  return {};
}

void SearchIndex::vektor_entfernen(std::string_view key) {
  if (inneres_->vektoren.entfernen(key)) inneres_->geaendert(key);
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

SearchResult<void> SearchIndex::put_vector(std::string_view key, const std::vector<float>& vector) {
  inneres_->geaendert(key);
  return als_vektorfehler(inneres_->vektoren.ablegen(key, vector));
}

SearchResult<void> SearchIndex::attach_embedding(std::string_view key, const std::vector<float>& vector) {
  if (vector.size() != vector_width())
    return std::unexpected(SearchError::dimension(vector_width(), vector.size()));
  return put_vector(key, vector);
}

bool SearchIndex::hat_vektor(std::string_view key) const {
  return inneres_->vektoren.nummer(key).has_value();
}
uint64_t SearchIndex::vector_count() const {
  return inneres_->vektoren.menge().size();
}
uint64_t SearchIndex::vector_width() const {
  return inneres_->vektoren.breite();
}
const Vektorstand& SearchIndex::vektorstand() const {
  return inneres_->stand;
}

SearchResult<std::vector<Hit>> SearchIndex::vector_search(const std::vector<float>& query, uint64_t k) const {
  if (query.size() != vector_width())
    return std::unexpected(SearchError::dimension(vector_width(), query.size()));
  return als_vektorfehler(inneres_->vektoren.suchen(query, k));
}

SearchResult<bool> SearchIndex::sichern(bool force) {
  auto& i = *inneres_;
  if (i.unsaved == 0 || (i.unsaved < sichern_ab && !force)) return false;
  if (i.ablage) TRY(i.ablage->sichern(i.vektoren));
  i.unsaved = 0;
  return true;
}

SearchResult<void> SearchIndex::spuren_tilgen() {
  TRY(inneres_->volltext->leeren());
  TRY(als_vektorfehler(inneres_->vektoren.neu_aufbauen()));
  return inneres_->ganz_sichern();
}

SearchResult<bool> SearchIndex::vektorbreite_setzen(uint64_t width, bool auf_jeden_fall) {
  auto& i = *inneres_;
  if (width == 0 || (width == vector_width() && !auf_jeden_fall)) return false;
  i.vektoren = TRY(als_vektorfehler(i.vektoren.leerer(width)));
  TRY(i.ganz_sichern());
  i.stand = {Vektorstand::Art::Verworfen, "Vektorbreite auf " + std::to_string(width) + " umgestellt"};
  return true;
}

}  // namespace tamrek_search
