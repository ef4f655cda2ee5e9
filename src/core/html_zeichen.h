#pragma once

#include <string>
#include <string_view>

namespace tamrek_core {

// Reads the HTML character reference whose "&" stands before `rest` and appends what it means. Answers how
// much of `rest` belongs to it; 0 when the "&" is an ordinary character.
size_t html_zeichen(std::string_view rest, std::string& out);

}  // namespace tamrek_core
