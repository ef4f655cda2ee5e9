#include "core/namen.h"

#include <unicode/uchar.h>
#include <unicode/unistr.h>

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

bool hat(char32_t c, UProperty eigenschaft) {
  return u_hasBinaryProperty(static_cast<UChar32>(c), eigenschaft) != 0;
}

// Some letters take no room, or leave it empty.
bool ist_zu_sehen(std::string_view name) {
  constexpr char32_t leere_braille = 0x2800;
  for (size_t i = 0; i < name.size();) {
    const char32_t c = base::next_char(name, i);
    if (!base::is_space(c) && c != leere_braille && !hat(c, UCHAR_DEFAULT_IGNORABLE_CODE_POINT)) return true;
  }
  return false;
}

bool ist_bild(char32_t c) {
  return hat(c, UCHAR_EXTENDED_PICTOGRAPHIC) || hat(c, UCHAR_EMOJI_MODIFIER);
}

// Letters that look otherwise beside others, as in Persian and Hindi. What joins or parts them is seen.
bool formt_sich(char32_t c) {
  const auto wert = [&](UProperty welche) { return u_getIntPropertyValue(static_cast<UChar32>(c), welche); };
  const int verbindet = wert(UCHAR_JOINING_TYPE);
  return verbindet == U_JT_DUAL_JOINING || verbindet == U_JT_RIGHT_JOINING ||
         verbindet == U_JT_LEFT_JOINING ||
         (base::is_letter(c) && wert(UCHAR_INDIC_SYLLABIC_CATEGORY) != U_INSC_OTHER);
}

// Scotland's flag is a black one and letters that nobody sees. Only those of a flag that there is may stay.
size_t ende_der_regionalflagge(std::string_view text, size_t anfang) {
  constexpr std::string_view schwarze = "\U0001F3F4", schluss = "\U000E007F";
  constexpr size_t laengste = 32;  // bytes
  if (!text.substr(anfang).starts_with(schwarze)) return anfang;
  const std::string_view rest = text.substr(anfang, laengste);
  const size_t ende = rest.find(schluss);
  if (ende == rest.npos) return anfang;
  const auto flagge = icu::UnicodeString::fromUTF8(std::string(rest.substr(0, ende + schluss.size())));
  return u_stringHasBinaryProperty(flagge.getBuffer(), flagge.length(), UCHAR_RGI_EMOJI_TAG_SEQUENCE)
             ? anfang + ende + schluss.size()
             : anfang;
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
  constexpr char32_t trenner = 0x200C, verbinder = 0x200D, als_text = 0xFE0E, als_bild = 0xFE0F,
                     taste = 0x20E3;
  std::string rest;
  char32_t davor = 0, traeger = 0;  // the one before, and the one that its marks belong to
  for (size_t i = 0; i < text.size();) {
    const size_t anfang = i;
    const char32_t c = base::next_char(text, i);
    if (const size_t ende = ende_der_regionalflagge(text, anfang); ende > i) {
      i = ende;
    } else {
      size_t weiter = i;
      const char32_t danach = i < text.size() ? base::next_char(text, weiter) : 0;
      const bool steuert = (c < 0x20 && c != '\t' && c != '\n' && c != '\r') || (c >= 0x7F && c < 0xA0),
                 im_bild = ((c == als_bild || c == als_text) && (ist_bild(davor) || danach == taste)) ||
                           (c == verbinder && ist_bild(traeger)),
                 im_wort = (c == verbinder || c == trenner) && formt_sich(traeger);
      if (steuert || (hat(c, UCHAR_DEFAULT_IGNORABLE_CODE_POINT) && !im_bild && !im_wort)) continue;
    }
    rest += text.substr(anfang, i - anfang);
    davor = c;
    if (u_getIntPropertyValue(static_cast<UChar32>(c), UCHAR_JOINING_TYPE) != U_JT_TRANSPARENT) traeger = c;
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
