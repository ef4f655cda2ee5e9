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
// "Am 4. März, nicht am 3.": without what isn't meant.
std::string ohne_gegensatz(std::string_view satz);
// … or at least half of its words.
bool meist_gesagt(std::string_view text, std::string_view gesagtes);

// Where a quotation stands in a text, whatever blanks the model has made of those between the words.
std::optional<std::string> woertlich(std::string_view text, std::string_view zitat);
// The sentence of a message that a quotation is from. None when it is from a question, which states nothing.
std::optional<std::string> aussage_mit(std::string_view nachricht, std::string_view zitat);
// What is remembered of a sentence: all of it, word for word, for a model that leaves out or turns round a
// single one makes something else of it. Only the "Merk dir:" in front may be missing.
std::string ohne_vorrede(std::string_view satz, std::string_view vorschlag);

}  // namespace tamrek::mitarbeiter
