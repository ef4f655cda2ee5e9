#include "core/mimekopf.h"

#include "base/bytes.h"
#include "base/unicode.h"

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

}  // namespace tamrek_core
