#pragma once

#include <string>

namespace tamrek_core {

// A new entry carries a mark at the provider. When the answer to its creation gets lost, or the program ends
// in the middle of it, a repetition finds by the mark what the first attempt has made. The store keeps the
// marks.
struct Neuanlage {
  std::string marke;
  bool wiederholt = false;  // an earlier attempt may have got through
  std::string stand = {};   // what the form held then, or the states that it may have; empty without a form
};

}  // namespace tamrek_core
