#pragma once

#include <string>
#include <string_view>

namespace tamrek_dokument {

// A character of a font that holds symbols in place of letters, as one that every font has. `nummer` is
// hexadecimal. Empty when there is no such character.
std::string symbol(std::string_view schrift, std::string_view nummer);

}  // namespace tamrek_dokument
