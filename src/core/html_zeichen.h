#pragma once

#include <string>
#include <string_view>

namespace tamrek_core {

// Reads the HTML character reference whose "&" stands before `rest` and appends what it means. Answers how
// much of `rest` belongs to it; 0 when the "&" is an ordinary character.
size_t html_zeichen(std::string_view rest, std::string& out);

// The text with its references read. In attributes "&copy=1" stays what it is, part of an address.
std::string html_text(std::string_view text);
std::string html_attribut(std::string_view wert);

}  // namespace tamrek_core
