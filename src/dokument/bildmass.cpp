// How large a picture is, from the first bytes of each format.
#include "dokument/medien.h"

namespace tamrek_dokument::bild {
namespace {

// 0 beyond the end, which no picture measures.
uint64_t zahl(std::string_view bytes, size_t ab, size_t stellen, bool grosse_zuerst) {
  uint64_t wert = 0;
  if (ab + stellen > bytes.size()) return 0;
  for (size_t i = 0; i < stellen; ++i)
    wert = wert << 8 | static_cast<uint8_t>(bytes[ab + (grosse_zuerst ? i : stellen - 1 - i)]);
  return wert;
}

// Segments stand one after the other, each with its length; one of them begins the picture.
Mass jpeg(std::string_view bytes) {
  for (size_t i = 2; i + 9 < bytes.size();) {
    if (bytes[i] != '\xFF') return {};
    const auto art = static_cast<uint8_t>(bytes[i + 1]);
    if (art == 0xFF) {
      ++i;  // padding
    } else if (art >= 0xC0 && art <= 0xCF && art != 0xC4 && art != 0xC8 && art != 0xCC) {
      return {zahl(bytes, i + 7, 2, true), zahl(bytes, i + 5, 2, true)};
    } else {
      i += 2 + zahl(bytes, i + 2, 2, true);
    }
  }
  return {};
}

Mass webp(std::string_view bytes) {
  const std::string_view art = bytes.substr(12, 4);
  if (art == "VP8X") return {zahl(bytes, 24, 3, false) + 1, zahl(bytes, 27, 3, false) + 1};
  if (art == "VP8 ") return {zahl(bytes, 26, 2, false) & 0x3FFF, zahl(bytes, 28, 2, false) & 0x3FFF};
  const uint64_t beide = zahl(bytes, 21, 4, false);
  return {(beide & 0x3FFF) + 1, (beide >> 14 & 0x3FFF) + 1};
}

// Below zero: the lines stand from top to bottom.
uint64_t hoehe(uint64_t wert) {
  return wert > 0x7FFFFFFF ? 0x100000000 - wert : wert;
}

}  // namespace

Mass mass_aus_bytes(std::string_view bytes) {
  const auto art = art_aus_bytes(bytes);
  if (art == "image/png") return {zahl(bytes, 16, 4, true), zahl(bytes, 20, 4, true)};
  if (art == "image/jpeg") return jpeg(bytes);
  if (art == "image/gif") return {zahl(bytes, 6, 2, false), zahl(bytes, 8, 2, false)};
  if (art == "image/bmp") return {zahl(bytes, 18, 4, false), hoehe(zahl(bytes, 22, 4, false))};
  if (art == "image/webp" && bytes.size() >= 30) return webp(bytes);
  return {};
}

}  // namespace tamrek_dokument::bild
