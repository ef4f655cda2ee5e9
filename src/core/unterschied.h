#pragma once

#include <cstddef>
#include <string>
#include <vector>

namespace tamrek_core {

// Where two versions of something that comes in pieces differ: [alt_von, alt_bis) of the one stands as
// [neu_von, neu_bis) in the other. All between is the same.
struct Unterschied {
  size_t alt_von, alt_bis, neu_von, neu_bis;
};
std::vector<Unterschied> unterschiede(const std::vector<std::string>& alt,
                                      const std::vector<std::string>& neu);

}  // namespace tamrek_core
