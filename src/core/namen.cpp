#include "core/namen.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <array>

#include "base/unicode.h"

namespace tamrek_core {

namespace {

constexpr size_t laengster = 200;  // characters; longer names would push the address out of sight
constexpr std::array at_zeichen = {U'@', U'\uFF20', U'\uFE6B'};

// "nordlicht.example" at the beginning of the text.
bool beginnt_mit_domain(std::u32string_view text) {
  while (!text.empty() && base::is_space(text.front())) text.remove_prefix(1);
  for (size_t i = 1; i + 1 < text.size() && !base::is_space(text[i]); ++i)
    if (text[i] == U'.' && base::is_alnum(text[i + 1])) return true;
  return false;
}

// Lists ask this for thousands of names, and hardly any has such a sign.
bool nennt_adresse(std::string_view name) {
  if (name.find_first_of("@\xEF") == name.npos) return false;
  const std::u32string text = base::chars(name);
  const std::u32string_view alles = text;
  for (size_t i = 0; i < alles.size(); ++i) {
    if (!std::ranges::count(at_zeichen, alles[i])) continue;
    // "Eva (@eva)" is a name.
    const bool davor = i > 0 && !base::is_space(alles[i - 1]) &&
                       std::u32string_view(U"([{").find(alles[i - 1]) == alles.npos;
    const bool danach = i + 1 < alles.size() && !base::is_space(alles[i + 1]);
    if ((davor && danach) || beginnt_mit_domain(alles.substr(i + 1))) return true;
  }
  return false;
}

// Some letters take no room, or leave it empty.
bool ist_zu_sehen(std::string_view name) {
  constexpr char32_t leere_braille = 0x2800;
  for (size_t i = 0; i < name.size();) {
    const char32_t c = base::next_char(name, i);
    if (!base::is_space(c) && c != leere_braille &&
        !u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT))
      return true;
  }
  return false;
}

}  // namespace

std::string ohne_umkehr(std::string_view text, std::string_view stattdessen) {
  if (text.find_first_of("\xD8\xE2") == text.npos) return std::string(text);  // they all begin so
  std::string rest;
  for (size_t i = 0; i < text.size();) {
    const size_t anfang = i;
    rest += base::turns_text(base::next_char(text, i)) ? stattdessen : text.substr(anfang, i - anfang);
  }
  return rest;
}

std::string ohne_unsichtbares(std::string_view text) {
  constexpr char32_t verbinder = 0x200D, als_bild = 0xFE0F;
  const auto ist_bild = [](char32_t c) {
    return u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_EXTENDED_PICTOGRAPHIC) ||
           u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_EMOJI_MODIFIER);
  };
  std::string rest;
  char32_t davor = 0;
  for (size_t i = 0; i < text.size();) {
    const size_t anfang = i;
    const char32_t c = base::next_char(text, i);
    const bool steuert = (c < 0x20 && c != '\t' && c != '\n' && c != '\r') || (c >= 0x7F && c < 0xA0),
               leer = u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
    const bool im_bild =
        (c == als_bild && ist_bild(davor)) || (c == verbinder && (ist_bild(davor) || davor == als_bild));
    if (steuert || (leer && !im_bild)) continue;
    rest += text.substr(anfang, i - anfang);
    davor = c;
  }
  return rest;
}

std::optional<std::string> zeigbarer_name(const Address& person) {
  if (!person.name || !ist_zu_sehen(*person.name)) return std::nullopt;
  if (!person.email.empty() && (base::char_count(*person.name) > laengster || nennt_adresse(*person.name)))
    return std::nullopt;
  // In an answer it stands among the user's own words, where further lines would pass for his.
  const std::string name = ohne_umkehr(*person.name);
  return name.find_first_of("\n\r") == name.npos ? name : base::collapse_space(name);
}

std::string name_oder_adresse(const Address& person) {
  return zeigbarer_name(person).value_or(person.email);
}

std::string empfaengerzeile(std::span<const Address> personen,
                            std::string (*schreibe)(const std::string& name)) {
  std::string zeile;
  for (const Address& person : personen) {
    if (!zeile.empty()) zeile += ", ";
    const auto name = zeigbarer_name(person);
    zeile += name ? (schreibe ? schreibe(*name) : *name) + " <" + person.email + ">" : person.email;
  }
  return zeile;
}

}  // namespace tamrek_core
