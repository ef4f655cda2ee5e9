#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string_view>

namespace base {

// The number that the whole text is: an optional "+", then ASCII digits only, in range; no blanks. One that
// can be below zero may begin with "-" instead.
template <std::integral T>
std::optional<T> parse_number(std::string_view text, int radix = 10) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  T value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, radix);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return value;
}

}  // namespace base
