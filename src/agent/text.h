#pragma once

#include <string>
#include <string_view>

#include "base/unicode.h"

namespace tamrek_agent {

// A text of more than n characters is cut and ends with " …".
inline std::string kurz(std::string_view text, size_t n) {
  const std::string_view anfang = base::first_chars(text, n);
  return std::string(anfang) + (anfang.size() < text.size() ? " …" : "");
}

}  // namespace tamrek_agent
