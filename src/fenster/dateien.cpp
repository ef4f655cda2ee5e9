#include "fenster/dateien.h"
#include "base/media_type.h"

#include <brotli/decode.h>

#include <algorithm>
#include <memory>
#include <utility>

namespace fenster {

constexpr size_t entpackt_hoechstens = 256 << 20;  // a few bytes can become gigabytes

std::optional<std::string> brotli_entpacken(std::string_view gepackt, size_t groesse) {
  const std::unique_ptr<BrotliDecoderState, decltype(&BrotliDecoderDestroyInstance)> stand(
      BrotliDecoderCreateInstance(nullptr, nullptr, nullptr), BrotliDecoderDestroyInstance);
  std::string inhalt;
  inhalt.reserve(groesse);
  size_t rest = gepackt.size(), kein_platz = 0;
  const auto* bytes = reinterpret_cast<const uint8_t*>(gepackt.data());
  BrotliDecoderResult ergebnis = BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT;
  while (ergebnis == BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT) {
    ergebnis = BrotliDecoderDecompressStream(stand.get(), &rest, &bytes, &kein_platz, nullptr, nullptr);
    size_t neue = 0;
    const uint8_t* stueck = BrotliDecoderTakeOutput(stand.get(), &neue);
    if (neue > entpackt_hoechstens - inhalt.size()) return std::nullopt;
    inhalt.append(reinterpret_cast<const char*>(stueck), neue);
  }
  if (ergebnis != BROTLI_DECODER_RESULT_SUCCESS) return std::nullopt;
  return inhalt;
}

std::optional<std::string> datei(std::string_view schluessel) {
  const auto& alle = dateien();
  const auto gefunden = std::ranges::lower_bound(alle, schluessel, {}, &Datei::schluessel);
  if (gefunden == alle.end() || gefunden->schluessel != schluessel) return std::nullopt;
  return brotli_entpacken(gefunden->gepackt, gefunden->groesse);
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
    if (base::media_type(datei.schluessel) == "text/javascript")
      richtlinie += " 'sha256-" + std::string(datei.sha256) + "'";
  return richtlinie;
}

Antwort datei_antwort(const Anfrage& anfrage, const std::string& richtlinie) {
  if (anfrage.methode != "GET") return {405, {}, ""};
  auto inhalt = datei(anfrage.pfad);
  if (!inhalt) return {404, {}, ""};
  const std::string typ = base::content_type(anfrage.pfad);
  Antwort antwort{200, {{"Content-Type", typ}}, std::move(*inhalt)};
  if (typ.starts_with("text/html")) antwort.kopf.emplace_back("Content-Security-Policy", richtlinie);
  return antwort;
}

}  // namespace fenster
