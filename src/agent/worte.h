#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/unicode.h"

namespace tamrek_agent {

// Lower case without umlauts, as many people type.
inline std::string entschaerft(std::string_view text) {
  std::string klein = base::lower(text);
  for (const auto& [von, nach] : {std::pair{"ä", "ae"}, {"ö", "oe"}, {"ü", "ue"}, {"ß", "ss"}})
    klein = base::replace_all(klein, von, nach);
  return klein;
}

// The longest runs of characters of one kind, such as base::is_letter, as views of the text.
inline std::vector<std::string_view> worte(std::string_view text, bool (*gehoert_dazu)(char32_t)) {
  std::vector<std::string_view> worte;
  size_t anfang = 0;
  for (size_t i = 0; i < text.size();) {
    const size_t hier = i;
    if (gehoert_dazu(base::next_char(text, i))) continue;
    if (hier > anfang) worte.push_back(text.substr(anfang, hier - anfang));
    anfang = i;
  }
  if (anfang < text.size()) worte.push_back(text.substr(anfang));
  return worte;
}

}  // namespace tamrek_agent
