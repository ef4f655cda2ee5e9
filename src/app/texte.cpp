#include "app/texte.h"

#include <algorithm>

#include "base/unicode.h"

namespace tamrek_app {

namespace {

// "Eva <eva@x.de>; Paul <paul@x.de>": taken for one, somebody would get nothing.
bool nennt_mehrere(std::string_view text) {
  for (size_t zu = text.find('>'); zu != text.npos; zu = text.find('>', zu + 1)) {
    const std::string_view rest = base::trim_start(text.substr(zu + 1));
    if ((rest.starts_with(';') || rest.starts_with(',')) && rest.contains('@')) return true;
  }
  return false;
}

// The text between the last "<" and the last ">" with what stands before it.
std::optional<std::pair<std::string_view, std::string_view>> name_und_adresse(std::string_view text) {
  const size_t auf = text.rfind('<'), zu = text.rfind('>');
  if (auf == text.npos || zu == text.npos || auf > zu || nennt_mehrere(text)) return std::nullopt;
  return {{text.substr(0, auf), text.substr(auf + 1, zu - auf - 1)}};
}

// Precondition: the text doesn't begin with white space.
std::string_view erstes_wort(std::string_view text) {
  for (size_t i = 0; i < text.size();) {
    const size_t anfang = i;
    if (text[i] > ' ')  // the letters of most words
      ++i;
    else if (base::is_space(base::next_char(text, i)))
      return text.substr(0, anfang);
  }
  return text;
}

}  // namespace

bool ist_mailadresse(std::string_view text) {
  return text.contains('@') && !text.starts_with('@') && !text.ends_with('@') &&
         std::ranges::none_of(text, [](unsigned char c) {
           return c <= ' ' || c >= 0x7F || c == ',' || c == ';' || c == '<' || c == '>';
         });
}

std::string blanke_adresse(std::string_view text) {
  const auto teile = name_und_adresse(text);
  return std::string(base::trim(teile ? teile->second : text));
}

std::optional<std::string> name_vor_adresse(std::string_view text) {
  const auto teile = name_und_adresse(text);
  if (!teile) return std::nullopt;
  std::string_view name = base::trim(teile->first);
  name.remove_prefix(std::min(name.find_first_not_of('"'), name.size()));
  name = base::trim(name.substr(0, name.find_last_not_of('"') + 1));
  if (name.empty()) return std::nullopt;
  return std::string(name);
}

std::vector<tamrek_core::Address> personen(const std::vector<std::string>& eintraege) {
  std::vector<tamrek_core::Address> alle;
  for (const std::string& eintrag : eintraege)
    if (std::string adresse = blanke_adresse(eintrag); !adresse.empty())
      alle.push_back({std::move(adresse), name_vor_adresse(eintrag)});
  return alle;
}

std::string preview(std::string_view text, size_t limit) {
  std::string zeile;  // the words joined by single blanks, no further than needed
  size_t zeichen = 0;
  while (zeichen <= limit && !(text = base::trim_start(text)).empty()) {
    const std::string_view wort = erstes_wort(text);
    text.remove_prefix(wort.size());
    if (zeichen > 0) zeile += ' ';
    const std::string_view anfang = base::first_chars(wort, limit + 1);
    zeile += anfang;
    zeichen += base::char_count(anfang) + (zeichen > 0);
  }
  if (zeichen <= limit) return zeile;
  zeile.resize(base::first_chars(zeile, limit).size());
  // Ends behind a word, unless that costs half of the line.
  if (const size_t luecke = zeile.rfind(' '); luecke != zeile.npos && luecke > limit / 2)
    zeile.resize(luecke);
  return zeile + " …";
}

bool ist_farbwert(std::string_view text) {
  return text.size() == 7 && text[0] == '#' &&
         text.find_first_not_of("0123456789abcdefABCDEF", 1) == text.npos;
}

}  // namespace tamrek_app
