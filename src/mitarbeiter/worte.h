#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What somebody has said, and what he hasn't.
namespace tamrek::mitarbeiter {

std::vector<std::string> worte(std::string_view text);        // in lower case, in their order
std::vector<std::string_view> saetze(std::string_view text);  // each with the blanks behind it

// How many of a text's words stand in the other one, with whatever endings. Those that say nothing by
// themselves don't count.
struct Anteil {
  size_t worte = 0, gesagte = 0;
};
Anteil gesagter_anteil(std::string_view text, std::string_view gesagtes);
// Whether a text only says what stands in the other one, in whatever order.
bool gedeckt(std::string_view text, std::string_view gesagtes);

// Where a quotation stands in a text, whatever blanks the model has made of those between the words.
std::optional<std::string> woertlich(std::string_view text, std::string_view zitat);
// The sentence of a message that a quotation is from. None when it is from a question, which states nothing.
std::optional<std::string> aussage_mit(std::string_view nachricht, std::string_view zitat);

}  // namespace tamrek::mitarbeiter
