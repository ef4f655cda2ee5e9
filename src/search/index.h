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

enum class VectorScalar { F32, F16, I8 };

struct IndexSettings {
  uint64_t dimensions = 64;           // components of a vector
  uint64_t writer_heap = 50'000'000;  // bytes that pending changes may take
  VectorScalar scalar = VectorScalar::F32;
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
  enum class Art { Text, Query, Vector, Dimension, Io, Dir };
  static SearchError text_index(std::string cause) { return {Art::Text, std::move(cause)}; }
  static SearchError vector(std::string cause) { return {Art::Vector, std::move(cause)}; }
  static SearchError dimension(uint64_t erwartet, uint64_t bekommen);
  static SearchError io(std::string cause) { return {Art::Io, std::move(cause)}; }
  static SearchError dir(std::string cause) { return {Art::Dir, std::move(cause)}; }

  Art art() const { return art_; }
  std::string text() const;  // the German sentence shown to the user

private:
  SearchError(Art art, std::string cause) : art_(art), cause_(std::move(cause)) {}
  Art art_;
  std::string cause_;
};

template <class T, class E = SearchError>
using Result = base::Result<T, E>;

}  // namespace tamrek_search
