#pragma once

#include <string_view>

#include "base/unicode.h"

namespace tamrek_search {

// Calls `f` for every maximal run of characters that `gehoert_dazu` accepts, until it answers false.
template <class F>
void jedes_wort(std::string_view text, bool (*gehoert_dazu)(char32_t), F&& f) {
  size_t beginn = 0;
  for (size_t position = 0; position < text.size();) {
    const size_t zeichen = position;
    if (gehoert_dazu(base::next_char(text, position))) continue;
    if (zeichen > beginn && !f(text.substr(beginn, zeichen - beginn))) return;
    beginn = position;
  }
  if (beginn < text.size()) f(text.substr(beginn));
}

}  // namespace tamrek_search
