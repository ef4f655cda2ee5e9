#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

// What the two halves of the search index of all mail have in common: full text, and under the same keys one
// vector a mail. Each half has a thread of its own, on which alone its library works: that may take long, or
// never come back. What was not written when the program ends may be lost, and gets queued again.
namespace tamrek_search {

struct IndexSettings {
  uint64_t dimensions = 64;                  // components of a vector
  uint64_t writer_heap = 50'000'000;         // bytes that pending changes may take
  std::chrono::milliseconds geduld{10'000};  // opening waits no longer for the vectors
  uint64_t nachtraege = 500;  // changed vectors kept beside the large files; each delays the opening by 1 ms
};

// One mail as the index takes it.
struct Document {
  std::string key;  // core's doc_key: "{account}/{id}"
  std::string account, subject, body;
  std::string sender;  // the name, else the address
  int64_t received_at = 0;
  std::optional<std::vector<float>> embedding;
};

struct Hit {
  std::string key;
  float score = 0;  // cosine similarity of query and stored vector
};

// What was found in the vector files at opening, or the last change of width.
struct Vektorstand {
  enum class Art { Neu, Geladen, Verworfen } art = Art::Neu;
  std::string grund;  // of Verworfen: a German text
};

class SearchError {
public:
  static SearchError text_index(const std::string& cause) { return SearchError("Volltextindex: " + cause); }
  static SearchError vector(const std::string& cause) { return SearchError("Vektorindex: " + cause); }
  static SearchError dimension(uint64_t erwartet, uint64_t bekommen) {
    return SearchError("Falsche Vektorlänge: erwartet " + std::to_string(erwartet) + ", bekommen " +
                       std::to_string(bekommen));
  }
  static SearchError io(const std::string& cause) { return SearchError("Ein-/Ausgabe: " + cause); }

  const std::string& text() const { return text_; }  // the German sentence shown to the user

private:
  explicit SearchError(std::string text) : text_(std::move(text)) {}
  std::string text_;
};

template <class T, class E = SearchError>
using Result = base::Result<T, E>;

}  // namespace tamrek_search
