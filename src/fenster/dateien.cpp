#include "fenster/dateien.h"

#include <brotli/decode.h>

#include <algorithm>
#include <utility>

namespace fenster {

std::optional<std::string> datei(std::string_view schluessel) {
  const auto& alle = dateien();
  const auto gefunden = std::ranges::lower_bound(alle, schluessel, {}, &Datei::schluessel);
  if (gefunden == alle.end() || gefunden->schluessel != schluessel) return std::nullopt;
  std::string inhalt(gefunden->groesse, '\0');
  size_t groesse = inhalt.size();
  if (BrotliDecoderDecompress(gefunden->gepackt.size(),
                              reinterpret_cast<const uint8_t*>(gefunden->gepackt.data()), &groesse,
                              reinterpret_cast<uint8_t*>(inhalt.data())) != BROTLI_DECODER_RESULT_SUCCESS)
    return std::nullopt;
  return inhalt;
}

std::string_view medientyp(std::string_view schluessel) {
  static constexpr std::pair<std::string_view, std::string_view> typen[] = {
      {".html", "text/html; charset=utf-8"},
      {".js", "text/javascript; charset=utf-8"},
      {".mjs", "text/javascript; charset=utf-8"},
      {".css", "text/css; charset=utf-8"},
      {".json", "application/json"},
      {".wasm", "application/wasm"},
      {".svg", "image/svg+xml"},
      {".png", "image/png"},
      {".ttf", "font/ttf"},
      {".woff", "font/woff"},
      {".woff2", "font/woff2"},
  };
  for (const auto& [ende, typ] : typen)
    if (schluessel.ends_with(ende)) return typ;
  return "application/octet-stream";
}

std::string inhaltsrichtlinie(const Richtlinie& dazu) {
  const auto mit = [](std::string text, const std::vector<std::string>& schemata) {
    for (const std::string& schema : schemata) text += " " + schema + ":";
    return text;
  };
  std::string richtlinie =
      "default-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: https:; "
      "media-src 'self' blob: http://127.0.0.1:*; font-src 'self' data:; " +
      mit("connect-src 'self' ipc: http://ipc.localhost", dazu.aufruf_schemata) + "; " +
      mit("frame-src http://*.localhost http://editor.localhost editor: http://quarantaene.localhost "
          "quarantaene:",
          dazu.rahmen_schemata) +
      "; script-src 'self'";
  for (const Datei& datei : dateien())
    if (medientyp(datei.schluessel).starts_with("text/javascript"))
      richtlinie += " 'sha256-" + std::string(datei.sha256) + "'";
  return richtlinie;
}

Antwort datei_antwort(const Anfrage& anfrage, const std::string& richtlinie) {
  if (anfrage.methode != "GET") return {405, {}, ""};
  auto inhalt = datei(anfrage.pfad);
  if (!inhalt) return {404, {}, ""};
  const std::string typ(medientyp(anfrage.pfad));
  Antwort antwort{200, {{"Content-Type", typ}}, std::move(*inhalt)};
  if (typ.starts_with("text/html")) antwort.kopf.emplace_back("Content-Security-Policy", richtlinie);
  return antwort;
}

}  // namespace fenster
