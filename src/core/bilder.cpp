#include "core/bilder.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/unicode.h"

namespace tamrek_core {

namespace {

constexpr size_t max_verweis = 1000;
// One picture may be referred to a thousand times.
constexpr size_t max_eingesetzt = 64 << 20;

struct Stelle {
  size_t anfang;             // of "cid:"
  std::string_view kennung;  // empty when it is no reference
};

// All places where "cid:" stands, whatever the case.
template <class F>
void jede_stelle(std::string_view html, F&& tun) {
  for (size_t punkt = html.find(':'); punkt != html.npos; punkt = html.find(':', punkt + 1)) {
    if (punkt < 3 || !base::equal_ignoring_ascii_case(html.substr(punkt - 3, 3), "cid")) continue;
    const size_t anfang = punkt - 3;
    const char davor = anfang ? html[anfang - 1] : '\0';
    const std::string_view rest = html.substr(punkt + 1, max_verweis);
    size_t ende = 0;
    if (davor == '"' || davor == '\'')
      ende = rest.find(davor);
    else if (html.substr(0, anfang).ends_with("&quot;"))
      ende = rest.find('&');
    else if (davor == '(')
      ende = rest.find(')');
    else if (davor == '=')
      ende = rest.find_first_of(" \t\r\n>");
    tun(Stelle{anfang, ende == rest.npos ? std::string_view() : rest.substr(0, ende)});
  }
}

}  // namespace

std::string bild_schluessel(std::string_view inhaltskennung) {
  inhaltskennung = base::trim(inhaltskennung);
  if (inhaltskennung.starts_with('<')) inhaltskennung.remove_prefix(1);
  if (inhaltskennung.ends_with('>')) inhaltskennung.remove_suffix(1);
  return base::lower(base::valid_utf8(base::url_decode(inhaltskennung)));
}

std::unordered_set<std::string> bildverweise(std::string_view html) {
  std::unordered_set<std::string> schluessel;
  jede_stelle(html, [&](const Stelle& stelle) {
    if (!stelle.kennung.empty()) schluessel.insert(bild_schluessel(stelle.kennung));
  });
  return schluessel;
}

bool ist_bildart(std::string_view mime_type, std::string_view dateiname) {
  constexpr std::string_view arten[] = {"png", "jpeg", "jpg", "gif", "webp", "bmp"};
  const auto bekannt = [&](std::string_view art) {
    return std::ranges::any_of(arten, [&](auto jede) { return base::equal_ignoring_ascii_case(art, jede); });
  };
  mime_type = base::trim(mime_type.substr(0, mime_type.find(';')));
  if (base::equal_ignoring_ascii_case(mime_type.substr(0, 6), "image/") && bekannt(mime_type.substr(6)))
    return true;
  const size_t punkt = dateiname.rfind('.');
  return punkt != dateiname.npos && bekannt(dateiname.substr(punkt + 1));
}

std::optional<std::string> bild_adresse(std::string_view bytes) {
  const char* art = bytes.starts_with("\x89PNG\r\n\x1A\n")                               ? "png"
                    : bytes.starts_with("\xFF\xD8\xFF")                                  ? "jpeg"
                    : bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a")         ? "gif"
                    : bytes.starts_with("RIFF") && bytes.substr(0, 12).ends_with("WEBP") ? "webp"
                    : bytes.starts_with("BM")                                            ? "bmp"
                                                                                         : nullptr;
  if (!art) return std::nullopt;
  return "data:image/" + std::string(art) + ";base64," + base::base64_encode(bytes);
}

std::string bilder_einsetzen(std::string_view html,
                             const std::unordered_map<std::string, std::string>& adressen) {
  std::string aus;
  size_t bis = 0, eingesetzt = 0;
  jede_stelle(html, [&](const Stelle& stelle) {
    aus += html.substr(bis, stelle.anfang - bis);
    const auto bild =
        stelle.kennung.empty() ? adressen.end() : adressen.find(bild_schluessel(stelle.kennung));
    if (bild != adressen.end() && eingesetzt + bild->second.size() <= max_eingesetzt) {
      aus += bild->second;
      eingesetzt += bild->second.size();
      bis = stelle.anfang + 4 + stelle.kennung.size();
    } else {
      aus += html.substr(stelle.anfang, 3);
      aus += "&#58;";
      bis = stelle.anfang + 4;
    }
  });
  aus += html.substr(bis);
  return aus;
}

}  // namespace tamrek_core
