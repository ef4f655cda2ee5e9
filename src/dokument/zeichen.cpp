#include "dokument/zeichen.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "base/unicode.h"

namespace tamrek_dokument {
namespace {

struct Paar {
  uint8_t nummer;
  char32_t zeichen;
};

// The symbols that people put into letters and forms.
constexpr auto wingdings =
    std::to_array<Paar>({{0x21, U'✏'}, {0x22, U'✂'}, {0x28, U'☎'}, {0x29, U'✆'}, {0x2A, U'✉'}, {0x36, U'⌛'},
                         {0x41, U'✌'}, {0x46, U'☞'}, {0x4A, U'☺'}, {0x4B, U'😐'}, {0x4C, U'☹'}, {0x6C, U'●'},
                         {0x6D, U'❍'}, {0x6E, U'■'}, {0x6F, U'☐'}, {0x70, U'☐'}, {0x71, U'❑'}, {0x72, U'❒'},
                         {0x76, U'❖'}, {0x78, U'☒'}, {0x9F, U'•'}, {0xA1, U'○'}, {0xA7, U'▪'}, {0xA8, U'☐'},
                         {0xAB, U'★'}, {0xD8, U'➢'}, {0xDF, U'←'}, {0xE0, U'→'}, {0xE1, U'↑'}, {0xE2, U'↓'},
                         {0xE8, U'➔'}, {0xF0, U'⇨'}, {0xFB, U'✗'}, {0xFC, U'✓'}, {0xFD, U'☒'}, {0xFE, U'☑'}});
constexpr auto wingdings2 = std::to_array<Paar>({{0x4F, U'✗'},
                                                 {0x50, U'✓'},
                                                 {0x51, U'☒'},
                                                 {0x52, U'☑'},
                                                 {0x53, U'☒'},
                                                 {0x54, U'☒'},
                                                 {0x97, U'•'},
                                                 {0xA3, U'☐'}});
constexpr auto symbole = std::to_array<Paar>(
    {{0xA2, U'′'}, {0xA3, U'≤'}, {0xA5, U'∞'}, {0xAB, U'↔'}, {0xAC, U'←'}, {0xAD, U'↑'}, {0xAE, U'→'},
     {0xAF, U'↓'}, {0xB0, U'°'}, {0xB1, U'±'}, {0xB2, U'″'}, {0xB3, U'≥'}, {0xB4, U'×'}, {0xB6, U'∂'},
     {0xB7, U'•'}, {0xB8, U'÷'}, {0xB9, U'≠'}, {0xBA, U'≡'}, {0xBB, U'≈'}, {0xBC, U'…'}, {0xC5, U'⊕'},
     {0xC6, U'∅'}, {0xCE, U'∈'}, {0xD2, U'®'}, {0xD3, U'©'}, {0xD4, U'™'}, {0xD5, U'∏'}, {0xD6, U'√'},
     {0xDB, U'⇔'}, {0xDC, U'⇐'}, {0xDE, U'⇒'}, {0xE5, U'∑'}, {0xF2, U'∫'}});
constexpr std::u32string_view griechisch_gross = U"ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ";
constexpr std::u32string_view griechisch_klein = U"αβχδεφγηιϕκλμνοπθρστυϖωξψζ";

char32_t aus(const auto& tafel, uint32_t nummer) {
  const auto gefunden = std::ranges::find(tafel, nummer, &Paar::nummer);
  return gefunden == tafel.end() ? 0 : gefunden->zeichen;
}

char32_t griechisch(uint32_t nummer) {
  if (nummer >= 'A' && nummer <= 'Z') return griechisch_gross[nummer - 'A'];
  if (nummer >= 'a' && nummer <= 'z') return griechisch_klein[nummer - 'a'];
  return nummer >= ' ' && nummer < 'A' ? nummer : aus(symbole, nummer);
}

}  // namespace

std::string symbol(std::string_view schrift, std::string_view nummer) {
  uint32_t zahl = 0;
  if (std::from_chars(nummer.data(), nummer.data() + nummer.size(), zahl, 16).ptr !=
      nummer.data() + nummer.size())
    return "";
  // Such fonts have their characters in a private area, too.
  const uint32_t eigene = zahl >= 0xF000 && zahl <= 0xF0FF ? zahl - 0xF000 : zahl;
  const std::string klein = base::lower_ascii(schrift);
  char32_t zeichen = zahl;
  if (klein == "wingdings")
    zeichen = aus(wingdings, eigene);
  else if (klein == "wingdings 2")
    zeichen = aus(wingdings2, eigene);
  else if (klein == "symbol")
    zeichen = griechisch(eigene);
  if (zeichen < ' ' || zeichen > 0x10FFFF || (zeichen >= 0xD800 && zeichen <= 0xDFFF) ||
      (zeichen >= 0xE000 && zeichen <= 0xF8FF))
    return "";
  std::string text;
  base::append_char(text, zeichen);
  return text;
}

}  // namespace tamrek_dokument
