#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What somebody has said, and what he hasn't.
namespace tamrek::mitarbeiter {

std::vector<std::string> worte(std::string_view text);        // in lower case, in their order
std::vector<std::string_view> saetze(std::string_view text);  // each with the blanks behind it

// Whether a text only says what stands in the other one, in whatever order and with whatever endings.
bool gedeckt(std::string_view text, std::string_view gesagtes);
// … or at least half of its words.
bool meist_gesagt(std::string_view text, std::string_view gesagtes);

// The sentence of a message that a quotation is from. None when it is from a question, which states nothing.
std::optional<std::string> aussage_mit(std::string_view nachricht, std::string_view zitat);

}  // namespace tamrek::mitarbeiter
