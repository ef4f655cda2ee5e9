#pragma once

#include <span>
#include <string_view>

namespace tamrek {

// Synchronous commands run one after the other in the order of the calls, asynchronous ones side by side.
// Those that change something at a provider are finished even when the user closes the program meanwhile.
enum class Befehlsart { synchron, asynchron, zu_ende };

struct Tabelleneintrag {
  std::string_view name;
  Befehlsart art;
};

// All commands that the pages can call.
extern const std::span<const Tabelleneintrag> befehlstabelle;

}  // namespace tamrek
