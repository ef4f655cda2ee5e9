#include "dokument/klartext.h"

#include <algorithm>
#include <array>

#include "base/unicode.h"

namespace tamrek_dokument::klartext {
namespace {

std::string aus_utf16(std::string_view bytes, bool grosses_ende_zuerst) {
  const auto einheit = [&](size_t i) -> char32_t {
    const auto erstes = static_cast<unsigned char>(bytes[i]),
               zweites = static_cast<unsigned char>(bytes[i + 1]);
    return grosses_ende_zuerst ? erstes << 8 | zweites : zweites << 8 | erstes;
  };
  std::string text;
  text.reserve(bytes.size());
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
    char32_t c = einheit(i);
    if (c >= 0xD800 && c <= 0xDFFF) {
      const char32_t folgend = i + 3 < bytes.size() ? einheit(i + 2) : 0;
      const bool paar = c <= 0xDBFF && folgend >= 0xDC00 && folgend <= 0xDFFF;
      c = paar ? 0x10000 + ((c - 0xD800) << 10) + (folgend - 0xDC00) : U'\uFFFD';
      if (paar) i += 2;
    }
    base::append_char(text, c);
  }
  return text;
}

std::string windows1252(std::string_view bytes) {
  // 0x80 to 0x9F; all others have the number of their character.
  static constexpr std::array<char32_t, 32> besondere = {
      0x20AC, 0xFFFD, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
      0x2039, 0x0152, 0xFFFD, 0x017D, 0xFFFD, 0xFFFD, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
      0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0xFFFD, 0x017E, 0x0178};
  std::string text;
  text.reserve(bytes.size() + bytes.size() / 8);
  for (const char byte : bytes) {
    const auto c = static_cast<unsigned char>(byte);
    base::append_char(text, c >= 0x80 && c < 0xA0 ? besondere[c - 0x80] : c);
  }
  return text;
}

}  // namespace

Result<Klartext> lesen(std::string bytes, const Grenzen& grenzen) {
  if (bytes.size() > grenzen.datei_bytes) return datei_zu_gross(bytes.size(), grenzen.datei_bytes);
  const std::string_view alles = bytes;
  std::string kodierung = "UTF-8", text;
  if (alles.starts_with("\xEF\xBB\xBF")) {
    text = base::valid_utf8(bytes.substr(3));
  } else if (alles.starts_with("\xFF\xFE") || alles.starts_with("\xFE\xFF")) {
    kodierung = "UTF-16";
    text = aus_utf16(alles.substr(2), alles.front() == '\xFE');
  } else if (alles.substr(0, 8192).find('\0') != alles.npos) {
    return scheitern(Fehler::Art::ungueltig, "sie enthält Null-Bytes und ist damit keine Textdatei");
  } else if (base::is_valid_utf8(alles)) {
    text = std::move(bytes);
  } else {
    kodierung = "Windows-1252";
    text = windows1252(alles);
  }

  Klartext klartext{.kodierung = std::move(kodierung)};
  klartext.text.reserve(std::min<size_t>(text.size(), grenzen.text_bytes));
  Warnkorb korb;
  bool verworfen = false;
  for (size_t i = 0; i < text.size();) {
    const size_t anfang = i;
    const char32_t c = base::next_char(text, i);
    if (klartext.text.size() + (i - anfang) > grenzen.text_bytes) {
      korb.zaehlen(Warnart::abgeschnitten);
      break;
    }
    const bool steuert = (c < 0x20 && c != '\t' && c != '\n') || c == 0x7F;
    if (!steuert)
      klartext.text.append(text, anfang, i - anfang);
    else if (c != '\r')
      verworfen = true;
  }
  if (verworfen) korb.zaehlen(Warnart::unlesbar);
  klartext.warnungen = std::move(korb).ernten();
  return klartext;
}

}  // namespace tamrek_dokument::klartext
