#include "base/unicode.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "base/number.h"

// Most texts are plain ASCII, so every function here settles those without the library's tables.
namespace base {
namespace {

bool is_ascii(char32_t c) {
  return c < 0x80;
}
bool is_ascii_letter(char32_t c) {
  return (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
}
char ascii_lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
char ascii_upper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
}

// Length of the ASCII text at the start.
size_t ascii_prefix(std::string_view text) {
  size_t i = 0;
  for (; i + 8 <= text.size(); i += 8) {
    uint64_t block;
    std::memcpy(&block, text.data() + i, 8);
    if (block & 0x8080808080808080u) break;
  }
  while (i < text.size() && is_ascii(static_cast<unsigned char>(text[i]))) ++i;
  return i;
}

bool is_lead(char c) {
  return (static_cast<unsigned char>(c) & 0xC0) != 0x80;
}

enum class Case { lower, upper };

std::string map_case(std::string_view text, Case to) {
  std::string out;
  if (ascii_prefix(text) == text.size()) {
    out.resize(text.size());
    std::ranges::transform(text, out.begin(), to == Case::lower ? ascii_lower : ascii_upper);
    return out;
  }
  out.reserve(text.size() + 8);
  icu::StringByteSink<std::string> sink(&out);
  const icu::StringPiece source(text.data(), static_cast<int32_t>(text.size()));
  UErrorCode error = U_ZERO_ERROR;
  // "" is the root locale: no Turkish i, whatever the user's language.
  if (to == Case::lower)
    icu::CaseMap::utf8ToLower("", 0, source, sink, nullptr, error);
  else
    icu::CaseMap::utf8ToUpper("", 0, source, sink, nullptr, error);
  return out;
}

}  // namespace

bool is_letter(char32_t c) {
  if (is_ascii(c)) return is_ascii_letter(c);
  return u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_ALPHABETIC);
}

bool is_alnum(char32_t c) {
  if (is_ascii(c)) return is_ascii_letter(c) || (c >= '0' && c <= '9');
  return is_letter(c) || (U_GET_GC_MASK(static_cast<UChar32>(c)) & U_GC_N_MASK);
}

bool is_space(char32_t c) {
  if (is_ascii(c)) return c == ' ' || (c >= '\t' && c <= '\r');
  return u_isUWhiteSpace(static_cast<UChar32>(c));
}

bool turns_text(char32_t c) {
  return c == 0x061C || c == 0x200E || c == 0x200F || (c >= 0x202A && c <= 0x202E) ||
         (c >= 0x2066 && c <= 0x2069);
}

std::string_view trim(std::string_view text) {
  return trim_end(trim_start(text));
}

std::string_view trim_start(std::string_view text) {
  size_t start = 0;
  for (size_t next = 0; next < text.size(); start = next)
    if (!is_space(next_char(text, next))) break;
  return text.substr(start);
}

std::string_view trim_end(std::string_view text) {
  while (!text.empty()) {
    size_t start = text.size() - 1;
    while (start > 0 && !is_lead(text[start])) --start;
    size_t position = start;
    if (!is_space(next_char(text, position))) break;
    text = text.substr(0, start);
  }
  return text;
}

bool blank(std::string_view text) {
  return trim_start(text).empty();
}

std::string lower(std::string_view text) {
  return map_case(text, Case::lower);
}
std::string upper(std::string_view text) {
  return map_case(text, Case::upper);
}

std::string digits_of(std::string_view text) {
  std::string digits;
  std::ranges::copy_if(text, std::back_inserter(digits), [](char c) { return c >= '0' && c <= '9'; });
  return digits;
}

std::string lower_ascii(std::string_view text) {
  std::string out(text);
  std::ranges::transform(out, out.begin(), ascii_lower);
  return out;
}

bool equal_ignoring_ascii_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, ascii_lower, ascii_lower);
}

size_t char_count(std::string_view text) {
  return static_cast<size_t>(std::ranges::count_if(text, is_lead));
}

std::string_view first_chars(std::string_view text, size_t n) {
  if (text.size() <= n) return text;
  for (size_t i = 0; i < text.size(); ++i)
    if (is_lead(text[i]) && n-- == 0) return text.substr(0, i);
  return text;
}

std::u32string chars(std::string_view text) {
  std::u32string out;
  out.reserve(text.size());
  for (size_t i = 0; i < text.size();) out += next_char(text, i);
  return out;
}

char32_t next_char(std::string_view text, size_t& position) {
  const auto first = static_cast<unsigned char>(text[position]);
  if (is_ascii(first)) {
    ++position;
    return first;
  }
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  UChar32 c;
  U8_NEXT_OR_FFFD(bytes, position, text.size(), c);
  return static_cast<char32_t>(c);
}

void append_char(std::string& out, char32_t c) {
  if (is_ascii(c)) {
    out += static_cast<char>(c);
    return;
  }
  if (c > 0x10FFFF || U_IS_SURROGATE(c)) c = 0xFFFD;
  char bytes[4];
  size_t length = 0;
  U8_APPEND_UNSAFE(bytes, length, c);
  out.append(bytes, length);
}

std::string collapse_space(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  size_t word = 0;  // start of the word being read
  const auto take = [&](size_t end) {
    if (end == word) return;
    if (!out.empty()) out += ' ';
    out.append(text, word, end - word);
  };
  for (size_t i = 0; i < text.size();) {
    const size_t start = i;
    if (static_cast<unsigned char>(text[i] - '!') <= '~' - '!') {  // most of any text
      ++i;
      continue;
    }
    if (!is_space(next_char(text, i))) continue;
    take(start);
    word = i;
  }
  take(text.size());
  return out;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
    parts.push_back(text.substr(0, end));
  parts.push_back(text);
  return parts;
}

std::string replace_all(std::string_view text, std::string_view from, std::string_view to) {
  std::string out;
  if (from.empty()) return std::string(text);
  for (size_t found; (found = text.find(from)) != text.npos; text.remove_prefix(found + from.size())) {
    out += text.substr(0, found);
    out += to;
  }
  out += text;
  return out;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
  std::string out;
  for (const std::string& part : parts) {
    if (&part != &parts.front()) out += separator;
    out += part;
  }
  return out;
}

bool is_valid_utf8(std::string_view text) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  for (size_t i = 0; (i += ascii_prefix(text.substr(i))) < text.size();) {
    UChar32 c;
    U8_NEXT(bytes, i, text.size(), c);
    if (c < 0) return false;
  }
  return true;
}

std::string valid_utf8(std::string text) {
  if (is_valid_utf8(text)) return text;
  std::string out;
  out.reserve(text.size() + 16);
  for (size_t i = 0; i < text.size();) append_char(out, next_char(text, i));
  return out;
}

std::optional<uint32_t> parse_u32(std::string_view text) {
  return parse_number<uint32_t>(text);
}

}  // namespace base
