#include "base/marks.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <utility>

#include "base/unicode.h"

namespace base {

std::string without_marks(std::string_view text) {
  std::string small = lower(text);
  if (std::ranges::all_of(small, [](char c) { return static_cast<signed char>(c) >= 0; })) return small;
  UErrorCode error = U_ZERO_ERROR;
  const icu::Normalizer2* apart = icu::Normalizer2::getNFDInstance(error);
  std::string pieces, out;
  icu::StringByteSink<std::string> sink(&pieces);
  if (U_SUCCESS(error))
    apart->normalizeUTF8(0, {small.data(), static_cast<int32_t>(small.size())}, sink, nullptr, error);
  if (U_FAILURE(error)) return small;
  for (size_t i = 0; i < pieces.size();) {
    const char32_t c = next_char(pieces, i);
    // These letters are not made of another one and a mark.
    constexpr std::pair<char32_t, const char*> others[] = {
        {U'ß', "ss"}, {U'æ', "ae"}, {U'œ', "oe"}, {U'ø', "o"}, {U'ł', "l"}, {U'đ', "d"}, {U'ı', "i"}};
    const auto* other = std::ranges::find(others, c, &std::pair<char32_t, const char*>::first);
    if (other != std::end(others))
      out += other->second;
    else if (!(U_MASK(u_charType(static_cast<UChar32>(c))) & U_GC_M_MASK))
      append_char(out, c);
  }
  return out;
}

}  // namespace base
