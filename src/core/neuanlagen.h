#pragma once

#include <string>

namespace tamrek_core {

// Whatever is made or moved at a provider has a mark. When the answer gets lost, or the program ends in the
// middle of it, a repetition finds by the mark what the first attempt has done. The store keeps the marks.
struct Neuanlage {
  std::string marke;
  bool wiederholt = false;   // an earlier attempt may have got through
  bool nur_beenden = false;  // finishes what an earlier attempt has begun, and begins nothing: NotFound then
};

}  // namespace tamrek_core
