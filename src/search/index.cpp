#include "search/index.h"

#include <unordered_map>

#include "base/datei.h"
#include "base/record.h"
#include "search/vektoren.h"
#include "search/volltext.h"

namespace tamrek_search {
namespace {

constexpr const char* vektordatei = "vektoren.usearch";
constexpr const char* schluesseldatei = "vektoren.schluessel.json";
constexpr uint64_t sichern_ab = 5000;  // changes

using Paare = std::vector<std::pair<uint64_t, std::string>>;

struct Streuung {
  using is_transparent = void;
  size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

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
  Vektormenge vektoren;
  IndexSettings settings;
  uint64_t vector_width;
  std::optional<std::filesystem::path> dir;  // none: in memory

  std::unordered_map<std::string, uint64_t, Streuung, std::equal_to<>> label_of = {};
  std::unordered_map<uint64_t, std::string> key_of = {};
  uint64_t next_label = 0;
  uint64_t unsaved = 0;  // vector changes since the files were written
  Vektorstand stand = {};

  SearchResult<void> laden();
};

// Unusable files are no failure: the queue fills the gaps again.
SearchResult<void> SearchIndex::Inneres::laden() {
  std::error_code egal;
  if (!std::filesystem::exists(*dir / vektordatei, egal) ||
      !std::filesystem::exists(*dir / schluesseldatei, egal))
    return {};
  const auto verworfen = [&](std::string grund) { stand = {Vektorstand::Art::Verworfen, std::move(grund)}; };
  const auto text = base::datei_lesen(*dir / schluesseldatei);
  if (!text) {
    verworfen("Zuordnung unlesbar: " + text.error());
    return {};
  }
  auto paare = base::from_json<Paare>(*text);
  if (!paare) {
    verworfen("Zuordnung unlesbar: " + paare.error().text());
    return {};
  }
  if (auto geladen = vektoren.load(*dir / vektordatei); !geladen) {
    verworfen("Vektoren unlesbar: " + geladen.error());
    vektoren = TRY(als_vektorfehler(Vektormenge::neu(vector_width, settings.scalar)));
    return {};
  }
  for (auto& [label, key] : *paare) {
    if (!vektoren.contains(label) || label_of.contains(key) || !key_of.emplace(label, key).second) continue;
    next_label = std::max(next_label, label + 1);
    label_of.emplace(std::move(key), label);
  }
  stand = {Vektorstand::Art::Geladen, ""};
  return {};
}

SearchIndex::SearchIndex(std::unique_ptr<Inneres> inneres) : inneres_(std::move(inneres)) {}
SearchIndex::SearchIndex(SearchIndex&&) noexcept = default;
SearchIndex& SearchIndex::operator=(SearchIndex&&) noexcept = default;
SearchIndex::~SearchIndex() = default;

SearchResult<SearchIndex> SearchIndex::open(const std::filesystem::path& dir, const IndexSettings& settings) {
  std::error_code fehler;
  std::filesystem::create_directories(dir, fehler);
  if (fehler) return std::unexpected(SearchError::io(fehler.message()));
  auto volltext = TRY(Volltext::open(dir, settings.writer_heap));
  auto vektoren = TRY(als_vektorfehler(Vektormenge::neu(settings.dimensions, settings.scalar)));
  auto inneres = std::make_unique<Inneres>(std::make_shared<Volltext>(std::move(volltext)),
                                           std::move(vektoren), settings, settings.dimensions, dir);
  TRY(inneres->laden());
  return SearchIndex(std::move(inneres));
}

SearchResult<SearchIndex> SearchIndex::in_memory(const IndexSettings& settings) {
  auto volltext = TRY(Volltext::in_memory(settings.writer_heap));
  auto vektoren = TRY(als_vektorfehler(Vektormenge::neu(settings.dimensions, settings.scalar)));
  return SearchIndex(std::make_unique<Inneres>(std::make_shared<Volltext>(std::move(volltext)),
                                               std::move(vektoren), settings, settings.dimensions,
                                               std::nullopt));
}

SearchResult<void> SearchIndex::upsert(const Document& document) {
  if (document.embedding && document.embedding->size() != inneres_->vector_width)
    return std::unexpected(SearchError::dimension(inneres_->vector_width, document.embedding->size()));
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
  auto& i = *inneres_;
  if (const auto eintrag = i.label_of.find(key); eintrag != i.label_of.end()) {
    (void)i.vektoren.remove(eintrag->second);  // without its key nobody finds it any more
    i.key_of.erase(eintrag->second);
    i.label_of.erase(eintrag);
    ++i.unsaved;
  }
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
  auto& i = *inneres_;
  ++i.unsaved;
  const auto vorhanden = i.label_of.find(key);
  uint64_t label = i.next_label;
  if (vorhanden != i.label_of.end()) {
    label = vorhanden->second;
    if (vector.size() == i.vector_width && i.vektoren.contains(label))
      TRY(als_vektorfehler(i.vektoren.remove(label)));
  } else {
    while (i.vektoren.contains(label)) ++label;
  }
  TRY(als_vektorfehler(i.vektoren.add(label, vector)));
  if (vorhanden == i.label_of.end()) {
    i.label_of.emplace(key, label);
    i.key_of.emplace(label, key);
    i.next_label = label + 1;
  }
  return {};
}

SearchResult<void> SearchIndex::attach_embedding(std::string_view key, const std::vector<float>& vector) {
  if (vector.size() != inneres_->vector_width)
    return std::unexpected(SearchError::dimension(inneres_->vector_width, vector.size()));
  return put_vector(key, vector);
}

bool SearchIndex::hat_vektor(std::string_view key) const {
  return inneres_->label_of.contains(key);
}
uint64_t SearchIndex::vector_count() const {
  return inneres_->vektoren.size();
}
uint64_t SearchIndex::vector_width() const {
  return inneres_->vector_width;
}
const Vektorstand& SearchIndex::vektorstand() const {
  return inneres_->stand;
}

SearchResult<std::vector<Hit>> SearchIndex::vector_search(const std::vector<float>& query, uint64_t k) const {
  const auto& i = *inneres_;
  if (query.size() != i.vector_width)
    return std::unexpected(SearchError::dimension(i.vector_width, query.size()));
  std::vector<Hit> hits;
  if (i.vektoren.size() == 0) return hits;
  for (const auto& [label, distance] : TRY(als_vektorfehler(i.vektoren.search(query, k))))
    if (const auto key = i.key_of.find(label); key != i.key_of.end())
      hits.push_back({key->second, 1.0f - distance});
  return hits;
}

SearchResult<void> SearchIndex::vektoren_sichern() {
  const auto& i = *inneres_;
  if (!i.dir) return {};
  auto neu = *i.dir / vektordatei;
  neu += ".neu";
  TRY(als_vektorfehler(i.vektoren.save(neu)));
  // The library trusts its file: one that a power cut left half empty would end the program at every start.
  if (auto ersetzt = base::datei_nachruecken(neu, *i.dir / vektordatei); !ersetzt)
    return std::unexpected(SearchError::io(std::move(ersetzt).error()));
  const Paare paare(i.key_of.begin(), i.key_of.end());
  if (auto geschrieben = base::datei_ersetzen(*i.dir / schluesseldatei, base::to_json(paare)); !geschrieben)
    return std::unexpected(SearchError::io(std::move(geschrieben).error()));
  return {};
}

SearchResult<bool> SearchIndex::sichern(bool force) {
  if (inneres_->unsaved == 0 || (inneres_->unsaved < sichern_ab && !force)) return false;
  TRY(vektoren_sichern());
  inneres_->unsaved = 0;
  return true;
}

SearchResult<void> SearchIndex::spuren_tilgen() {
  auto& i = *inneres_;
  TRY(i.volltext->leeren());
  auto neue = TRY(als_vektorfehler(Vektormenge::neu(i.vector_width, i.settings.scalar)));
  for (const auto& [label, key] : i.key_of)
    TRY(als_vektorfehler(neue.add(label, TRY(als_vektorfehler(i.vektoren.get(label))))));
  i.vektoren = std::move(neue);
  TRY(vektoren_sichern());
  i.unsaved = 0;
  return {};
}

SearchResult<bool> SearchIndex::vektorbreite_setzen(uint64_t width, bool auf_jeden_fall) {
  auto& i = *inneres_;
  if (width == 0 || (width == i.vector_width && !auf_jeden_fall)) return false;
  i.vektoren = TRY(als_vektorfehler(Vektormenge::neu(width, i.settings.scalar)));
  i.vector_width = width;
  i.label_of.clear();
  i.key_of.clear();
  i.next_label = 0;
  TRY(vektoren_sichern());
  i.unsaved = 0;
  i.stand = {Vektorstand::Art::Verworfen, "Vektorbreite auf " + std::to_string(width) + " umgestellt"};
  return true;
}

}  // namespace tamrek_search
