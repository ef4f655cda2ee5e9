#pragma once

#include <string_view>

namespace tamrek_search::lang {

enum class Sprache { Deutsch, Englisch };
Sprache detect(std::string_view text);  // German unless common English words clearly prevail

}  // namespace tamrek_search::lang
