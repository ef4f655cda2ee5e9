#include "core/mimekopf.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/unicode.h"
#include "core/namen.h"

namespace tamrek_core {

std::optional<std::string_view> mime_wert(std::string_view kopf, std::string_view anfang) {
  constexpr std::string_view umbruch = "\r\n";
  while (!kopf.empty()) {
    const std::string_view zeile = kopf.substr(0, kopf.find(umbruch));
    if (base::equal_ignoring_ascii_case(zeile.substr(0, anfang.size()), anfang))
      return zeile.substr(anfang.size());
    kopf.remove_prefix(std::min(zeile.size() + umbruch.size(), kopf.size()));
  }
  return std::nullopt;
}

std::string_view message_id(std::string_view mime) {
  return base::trim(mime_wert(mime.substr(0, mime.find("\r\n\r\n")), "Message-ID:").value_or(""));
}

std::string mime_lesbar(std::string_view wert) {
  constexpr std::string_view anfang = "=?UTF-8?B?", ende = "?=";
  wert = base::trim(wert);
  if (wert.size() >= anfang.size() + ende.size() && wert.starts_with(anfang) && wert.ends_with(ende)) {
    const auto text =
        base::base64_decode(wert.substr(anfang.size(), wert.size() - anfang.size() - ende.size()));
    if (text && base::is_valid_utf8(*text)) return *text;
  }
  return std::string(wert);
}

std::string_view mime_parameter(std::string_view wert, std::string_view name) {
  const size_t stelle = base::lower_ascii(wert).find(std::string(name) + "=");
  if (stelle == wert.npos) return {};
  wert.remove_prefix(stelle + name.size() + 1);
  if (wert.starts_with('"')) return wert.substr(1, wert.find('"', 1) - 1);
  return wert.substr(0, wert.find_first_of(" \t;"));
}

namespace {

// A name in front of an address: as it is, in quotes, or encoded.
std::string phrase(std::string_view name) {
  const auto ist = [&](std::string_view zeichen) { return name.find_first_of(zeichen) != name.npos; };
  if (std::ranges::all_of(name, [](char c) { return static_cast<unsigned char>(c) < 0x80; })) {
    if (!ist("()<>[]:;@\\,.\"=")) return std::string(name);
    std::string zitat = "\"";
    for (const char c : name) zitat += c == '"' || c == '\\' ? std::string{'\\', c} : std::string{c};
    return zitat + '"';
  }
  // In one piece, however long: some readers put blanks between several.
  return "=?UTF-8?B?" + base::base64_encode(name) + "?=";
}

std::string phrase_lesbar(std::string_view text) {
  std::string name;
  if (text.starts_with('"')) {
    text.remove_prefix(1);
    for (size_t i = 0; i < text.size() && text[i] != '"'; ++i) {
      if (text[i] == '\\' && i + 1 < text.size()) ++i;
      name += text[i];
    }
  } else {
    name = mime_lesbar(text);
  }
  return name;
}

std::optional<Address> person_aus(std::string_view eintrag) {
  const size_t zu = eintrag.rfind('>'), auf = eintrag.rfind('<', zu);
  const bool benannt = zu != eintrag.npos && auf != eintrag.npos;
  Address person{std::string(base::trim(benannt ? eintrag.substr(auf + 1, zu - auf - 1) : eintrag)), {}};
  if (person.email.empty()) return std::nullopt;
  if (benannt)
    if (std::string name = phrase_lesbar(base::trim(eintrag.substr(0, auf))); !name.empty())
      person.name = std::move(name);
  return person;
}

}  // namespace

std::string mime_personen(std::span<const Address> personen) {
  return empfaengerzeile(personen,
                         [](const std::string& name) { return phrase(base::collapse_space(name)); });
}

std::vector<Address> mime_personen_aus(std::string_view wert) {
  std::vector<Address> personen;
  bool zitat = false, klammer = false;
  size_t anfang = 0;
  const auto eintrag = [&](size_t ende) {
    if (auto person = person_aus(wert.substr(anfang, ende - anfang))) personen.push_back(std::move(*person));
    anfang = ende + 1;
  };
  for (size_t i = 0; i < wert.size(); ++i) {
    const char c = wert[i];
    if (zitat && c == '\\')
      ++i;
    else if (c == '"')
      zitat = !zitat;
    else if (!zitat && (c == '<' || c == '>'))
      klammer = c == '<';
    else if (!zitat && !klammer && c == ',')
      eintrag(i);
  }
  if (anfang < wert.size()) eintrag(wert.size());
  return personen;
}

}  // namespace tamrek_core
