#include "app/mime.h"
#include "base/bytes.h"
#include "base/unicode.h"
#include "core/mimekopf.h"
#include "core/mimeteil.h"
#include "core/zerlegen.h"

namespace tamrek_app::mime {

using tamrek_core::mime_lesbar;
using tamrek_core::mime_parameter;
using tamrek_core::mime_wert;

namespace {

constexpr std::string_view umbruch = "\r\n";
constexpr size_t max_zeichen = 2000;

// The plain text of a message or of one of its parts.
std::optional<std::string_view> reintext(std::string_view teil) {
  const size_t leerzeile = teil.find("\r\n\r\n");
  if (leerzeile == teil.npos) return std::nullopt;
  std::string_view rumpf = teil.substr(leerzeile + 4);
  const auto art = mime_wert(teil.substr(0, leerzeile), "Content-Type:");
  if (!art) return rumpf;

  const std::string klein = base::lower_ascii(*art);
  const std::string_view grenze = klein.contains("multipart/") ? mime_parameter(*art, "boundary") : "";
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
  const auto wert = mime_wert(mime.substr(0, mime.find("\r\n\r\n")), std::string(name) + ": ");
  if (!wert || !base::is_valid_utf8(*wert)) return std::nullopt;
  return mime_lesbar(*wert);
}

std::string rumpf_text(std::string_view mime) {
  const auto text = reintext(mime);
  if (!text || !base::is_valid_utf8(*text)) return "";
  const std::string zeilen = base::replace_all(*text, umbruch, "\n");
  return std::string(base::trim_end(base::first_chars(zeilen, max_zeichen)));
}

NeueSendung sendung(std::string_view mime) {
  const std::string kopf = base::replace_all(mime.substr(0, mime.find("\r\n\r\n")), "\r\n ", " ");
  const auto leute = [&](std::string_view feld) {
    std::vector<std::string> alle;
    for (const auto& [adresse, name] : tamrek_core::mime_personen_aus(mime_wert(kopf, feld).value_or("")))
      alle.push_back(name ? *name + " <" + adresse + ">" : adresse);
    return alle;
  };
  NeueSendung sendung{.an = leute("To:"),
                      .cc = leute("Cc:"),
                      .bcc = leute("Bcc:"),
                      .betreff = mime_lesbar(mime_wert(kopf, "Subject:").value_or("")),
                      .html = {},
                      .anhaenge = {}};
  for (const std::string_view verweis : base::split(mime_wert(kopf, "References:").value_or(""), ' '))
    sendung.verweise.emplace_back(verweis);
  if (const auto html = tamrek_core::mimeteil(mime, "text/html"))
    sendung.html = base::replace_all(html->inhalt, umbruch, "\n");
  for (const tamrek_core::Datei& datei : tamrek_core::zerlegen(mime).dateien) {
    const std::string base64 = base::replace_all(datei.base64, umbruch, "");
    if (datei.kennung.empty())
      sendung.anhaenge.push_back({datei.name, datei.art, base::base64_decode_lenient(base64).value_or("")});
    else
      sendung.html =
          base::replace_all(sendung.html, "cid:" + datei.kennung, "data:" + datei.art + ";base64," + base64);
  }
  return sendung;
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
