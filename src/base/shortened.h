#pragma once

#include <string>
#include <string_view>

#include "base/unicode.h"

namespace base {

// At most n characters of the text, and the sign behind them when there are more.
inline std::string shortened(std::string_view text, size_t n, std::string_view sign = " …") {
  std::string start(first_chars(text, n));
  if (start.size() < text.size()) start += sign;
  return start;
}

}  // namespace base
