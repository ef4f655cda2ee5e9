#pragma once

#include <optional>
#include <string_view>

namespace tamrek_agent::vorpruefung {

// The language whose common words are the most frequent: "de", "en", "fr", "es", "it". None for short texts
// and when two are equally frequent. `ausser` names a word that is not counted.
std::optional<std::string_view> sprache(std::string_view text, std::string_view ausser = "");

}  // namespace tamrek_agent::vorpruefung
