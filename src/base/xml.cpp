#include "base/xml.h"

#include <algorithm>
#include <cstdint>

namespace base {
namespace {

bool is_allowed(char32_t c) {
  return (c >= 0x20 && c <= 0xD7FF) || c == '\t' || c == '\n' || c == '\r' || (c >= 0xE000 && c <= 0xFFFD) ||
         (c >= 0x10000 && c <= 0x10FFFF);
}

}  // namespace

std::optional<char32_t> xml_reference(std::string_view name) {
  if (name == "lt") return U'<';
  if (name == "gt") return U'>';
  if (name == "amp") return U'&';
  if (name == "quot") return U'"';
  if (name == "apos") return U'\'';
  if (!name.starts_with('#')) return std::nullopt;
  name.remove_prefix(1);
  const bool hex = name.starts_with('x') || name.starts_with('X');
  if (hex) name.remove_prefix(1);
  if (name.empty()) return std::nullopt;
  char32_t c = 0;
  for (char digit : name) {
    uint32_t value;
    if (digit >= '0' && digit <= '9')
      value = digit - '0';
    else if (hex && (digit | 0x20) >= 'a' && (digit | 0x20) <= 'f')
      value = (digit | 0x20) - 'a' + 10;
    else
      return std::nullopt;
    c = std::min<char32_t>(c * (hex ? 16 : 10) + value, 0x110000);
  }
  return is_allowed(c) ? c : U'\uFFFD';
}

}  // namespace base
