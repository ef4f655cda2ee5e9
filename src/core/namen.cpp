#include "core/namen.h"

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

}  // namespace

std::optional<std::string> zeigbarer_name(const Address& person) {
  if (!person.name || base::blank(*person.name)) return std::nullopt;
  if (!person.email.empty() && (base::char_count(*person.name) > laengster || nennt_adresse(*person.name)))
    return std::nullopt;
  return person.name;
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
