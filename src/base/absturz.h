#pragma once

#include <cstdint>
#include <string_view>

// What the user has ordered is on the disk until it is done, so an order that ends the program would do so at
// each start. Whoever carries one out notes there how often it was begun without an end. After the first time
// it is tried once more, alone, so that no other one is blamed; after the second it is given up.
namespace base {

constexpr bool beendet_das_programm(uint32_t begonnen) {
  return begonnen >= 2;
}
inline constexpr std::string_view zweimal_beendet =
    "Das Programm endete dabei zweimal. Bitte sieh nach, ob es geschehen ist.";

}  // namespace base
