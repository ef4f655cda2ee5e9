#include "dokument/medien.h"

#include <algorithm>
#include <initializer_list>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_dokument {
namespace {

using Art = Fehler::Art;

bool endet_auf(std::string_view name, std::initializer_list<std::string_view> endungen) {
  const std::string klein = base::lower_ascii(name);
  return std::ranges::any_of(endungen, [&](std::string_view jede) { return klein.ends_with(jede); });
}

Result<void> groesse_pruefen(std::string_view bytes, size_t mb, std::string_view was,
                             std::string_view gezeigt, std::string_view rat = "") {
  if (bytes.size() <= mb << 20) return {};
  return scheitern(Art::zu_gross, std::string(was) + " — " + std::to_string(bytes.size() >> 20) + " MB, " +
                                      std::string(gezeigt) + " werden bis " + std::to_string(mb) + " MB" +
                                      std::string(rat));
}

}  // namespace

namespace pdf {

bool nach_endung(std::string_view name) {
  return endet_auf(name, {".pdf"});
}

Result<Pdf> lesen(std::string bytes) {
  TRY(groesse_pruefen(bytes, 48, "das PDF", "gezeigt"));
  if (std::string_view(bytes).substr(0, 1024).find("%PDF-") ==
      std::string::npos)  // scanners put bytes before
    return scheitern(Art::ungueltig, "sie fängt nicht an wie ein PDF — der Name sagt PDF, der Inhalt nicht");
  return Pdf{base::base64_encode(bytes), bytes.size()};
}

}  // namespace pdf

namespace bild {

bool nach_endung(std::string_view name) {
  return endet_auf(name, {".png", ".jpg", ".jpeg", ".gif", ".bmp", ".webp"});
}

std::optional<std::string_view> art_aus_bytes(std::string_view bytes) {
  static constexpr std::pair<std::string_view, std::string_view> anfaenge[] = {
      {"\x89PNG\r\n\x1A\n", "image/png"},
      {"\xFF\xD8\xFF", "image/jpeg"},
      {"GIF87a", "image/gif"},
      {"GIF89a", "image/gif"},
      {"BM", "image/bmp"}};
  for (const auto& [anfang, art] : anfaenge)
    if (bytes.starts_with(anfang)) return art;
  if (bytes.starts_with("RIFF") && bytes.substr(0, 12).ends_with("WEBP") && bytes.size() >= 12)
    return "image/webp";
  return std::nullopt;
}

Result<Bild> lesen(std::string bytes) {
  TRY(groesse_pruefen(bytes, 24, "das Bild", "gezeigt"));
  const auto art = art_aus_bytes(bytes);
  if (!art)
    return scheitern(Art::ungueltig,
                     "sie fängt nicht an wie ein PNG, JPEG, GIF, BMP oder WebP — der Name sagt Bild, der "
                     "Inhalt nicht");
  constexpr uint64_t bildpunkte = 120'000'000;
  if (const auto [breite, hoehe] = mass_aus_bytes(bytes); hoehe > 0 && breite > bildpunkte / hoehe)
    return scheitern(Art::zu_gross,
                     "das Bild — " + std::to_string(breite) + " × " + std::to_string(hoehe) + " Bildpunkte");
  return Bild{std::string(*art), base::base64_encode(bytes), bytes.size()};
}

}  // namespace bild

namespace video {

bool nach_endung(std::string_view name) {
  return endet_auf(name, {".mp4", ".m4v", ".webm", ".ogv", ".mov"});
}

std::optional<std::string_view> art_aus_bytes(std::string_view bytes) {
  if (bytes.size() >= 12 && bytes.substr(4, 4) == "ftyp") {
    if (bytes.substr(8, 4) == "qt  ") return std::nullopt;  // QuickTime's own form, which browsers don't play
    return "video/mp4";
  }
  if (bytes.starts_with("\x1A\x45\xDF\xA3")) return "video/webm";
  if (bytes.starts_with("OggS")) return "video/ogg";
  return std::nullopt;
}

Result<Video> lesen(std::string bytes) {
  TRY(groesse_pruefen(bytes, 64, "das Video", "abgespielt",
                      ". Grössere Videos gehen über den Knopf daneben ins Standardprogramm"));
  const auto art = art_aus_bytes(bytes);
  if (!art)
    return scheitern(Art::ungueltig,
                     "sie ist kein MP4, WebM oder Ogg — andere Formate spielt die Anzeige nicht ab, dafür "
                     "gibt es den Knopf ins Standardprogramm");
  return Video{std::string(*art), base::base64_encode(bytes), bytes.size()};
}

}  // namespace video

}  // namespace tamrek_dokument
