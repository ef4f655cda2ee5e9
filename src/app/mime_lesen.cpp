#include "app/mime.h"
#include "base/bytes.h"
#include "base/unicode.h"

namespace tamrek_app::mime {

namespace {

constexpr std::string_view umbruch = "\r\n";
constexpr size_t max_zeichen = 2000;

// The first line of the header block that begins so, whatever the case.
std::optional<std::string_view> kopf_wert(std::string_view kopf, std::string_view anfang) {
  while (!kopf.empty()) {
    const std::string_view zeile = kopf.substr(0, kopf.find(umbruch));
    if (base::equal_ignoring_ascii_case(zeile.substr(0, anfang.size()), anfang))
      return zeile.substr(anfang.size());
    kopf.remove_prefix(std::min(zeile.size() + umbruch.size(), kopf.size()));
  }
  return std::nullopt;
}

std::string lesbar(std::string_view wert) {
  constexpr std::string_view anfang = "=?UTF-8?B?", ende = "?=";
  wert = base::trim(wert);
  if (wert.size() >= anfang.size() + ende.size() && wert.starts_with(anfang) && wert.ends_with(ende)) {
    const auto text = b64_dekodieren(wert.substr(anfang.size(), wert.size() - anfang.size() - ende.size()));
    if (text && base::is_valid_utf8(*text)) return *text;
  }
  return std::string(wert);
}

std::string_view grenze_aus(std::string_view art) {
  constexpr std::string_view name = "boundary=";
  const size_t stelle = base::lower_ascii(art).find(name);
  if (stelle == art.npos) return {};
  art.remove_prefix(stelle + name.size());
  if (art.starts_with('"')) return art.substr(1, art.find('"', 1) - 1);
  return art.substr(0, art.find_first_of(" \t;"));
}

// The plain text of a message or of one of its parts.
std::optional<std::string_view> reintext(std::string_view teil) {
  const size_t leerzeile = teil.find("\r\n\r\n");
  if (leerzeile == teil.npos) return std::nullopt;
  std::string_view rumpf = teil.substr(leerzeile + 4);
  const auto art = kopf_wert(teil.substr(0, leerzeile), "Content-Type:");
  if (!art) return rumpf;

  const std::string klein = base::lower_ascii(*art);
  const std::string_view grenze = klein.contains("multipart/") ? grenze_aus(*art) : "";
  if (grenze.empty()) return klein.contains("text/plain") ? std::optional(rumpf) : std::nullopt;

  const std::string trenner = "--" + std::string(grenze);
  for (size_t stelle = rumpf.find(trenner); stelle != rumpf.npos; stelle = rumpf.find(trenner)) {
    rumpf.remove_prefix(stelle + trenner.size());
    if (rumpf.starts_with("--")) break;
    if (rumpf.starts_with(umbruch)) rumpf.remove_prefix(umbruch.size());
    if (const auto text = reintext(rumpf.substr(0, rumpf.find(trenner)))) return text;
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> kopf_feld(std::string_view mime, std::string_view name) {
  const auto wert = kopf_wert(mime.substr(0, mime.find("\r\n\r\n")), std::string(name) + ": ");
  if (!wert || !base::is_valid_utf8(*wert)) return std::nullopt;
  return lesbar(*wert);
}

std::string rumpf_text(std::string_view mime) {
  const auto text = reintext(mime);
  if (!text || !base::is_valid_utf8(*text)) return "";
  const std::string zeilen = base::replace_all(*text, umbruch, "\n");
  return std::string(base::trim_end(base::first_chars(zeilen, max_zeichen)));
}

std::optional<std::string> b64_dekodieren(std::string_view text) {
  const size_t laenge = text.size();
  while (text.ends_with('=')) text.remove_suffix(1);
  const size_t fuellung = laenge - text.size();
  if (fuellung > 2 || (fuellung > 0 && laenge % 4 != 0)) return std::nullopt;
  if (text.find_first_of(" \t\n\v\f\r=") != text.npos) return std::nullopt;
  return base::base64_decode_lenient(text);
}

}  // namespace tamrek_app::mime
