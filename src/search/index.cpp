#include "search/index.h"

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

}  // namespace tamrek_search
