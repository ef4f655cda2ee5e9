#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// The faces in a font file, and how the office editor writes them down in its list of fonts.
namespace tamrek_dokument {

struct Schnitt {
  std::string familie;
  std::vector<std::string> andere_namen;  // none or one
  uint32_t datei = 0;                     // position in the list that the caller makes
  uint32_t nummer = 0;                    // within the file
  std::array<uint32_t, 4> unicode{};
  std::array<uint32_t, 2> codeseiten{};
  std::array<char, 10> panose{};
  uint16_t staerke = 0, breite = 0, klasse = 0, format = 1, einbettung = 0;
  // Average width, ascender, descender, line gap, heights of x and of capitals, in thousandths of an em.
  std::array<int16_t, 6> masse{};
  bool fett = false, kursiv = false, feste_breite = false;
};

base::Result<std::vector<Schnitt>> schnitte_lesen(std::string_view datei, uint32_t nummer);

std::string satz_schreiben(const Schnitt& schnitt, std::string_view pfad);

// Whatever is cut off reads as none.
std::string_view ausschnitt(std::string_view bytes, size_t ab, size_t laenge);
uint32_t zahl(std::string_view bytes, size_t ab, size_t laenge);  // highest byte first; 0 when cut off

}  // namespace tamrek_dokument
