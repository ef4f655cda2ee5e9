#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What "trimmed", "blank", "lower-cased" and "characters" mean throughout the program. Text is valid UTF-8;
// whoever takes bytes from outside passes them through valid_utf8() first.
namespace base {

bool is_letter(char32_t c);  // Unicode Alphabetic
bool is_alnum(char32_t c);   // Alphabetic, or a number of any kind
bool is_space(char32_t c);   // White_Space, U+00A0 included
// Unseen, and turns the direction of writing: with it "fdp.exe" can look like "exe.pdf".
bool turns_text(char32_t c);

std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
bool blank(std::string_view text);

std::string lower(std::string_view text);  // full lower-casing, whatever the locale
std::string upper(std::string_view text);  // full upper-casing: "ß" gives "SS"
std::string lower_ascii(std::string_view text);
std::string digits_of(std::string_view text);  // the ASCII ones, without all that stands between them
bool equal_ignoring_ascii_case(std::string_view a, std::string_view b);

size_t char_count(std::string_view text);                       // Unicode scalar values
std::string_view first_chars(std::string_view text, size_t n);  // never cuts a character in two
std::u32string chars(std::string_view text);
// The character at the byte position, which then moves behind it. Precondition: position < text.size().
char32_t next_char(std::string_view text, size_t& position);
void append_char(std::string& out, char32_t c);

std::string collapse_space(std::string_view text);  // runs of white space become one blank, ends trimmed
std::vector<std::string_view> split(std::string_view text, char separator);
std::string replace_all(std::string_view text, std::string_view from, std::string_view to);
std::string join(const std::vector<std::string>& parts, std::string_view separator);

bool is_valid_utf8(std::string_view text);
std::string valid_utf8(
    std::string text);  // invalid sequences become U+FFFD; valid text is passed on as it is

// An optional "+", then ASCII digits only, in range; no blanks.
std::optional<uint32_t> parse_u32(std::string_view text);

}  // namespace base
