#include "core/mimeteil.h"

#include <charconv>

#include "base/bytes.h"
#include "base/unicode.h"
#include "core/mimekopf.h"

namespace tamrek_core {

namespace {

constexpr int tiefste = 20;  // a message inside a message inside …

std::string entfaltet(std::string_view kopf) {
  return base::replace_all(base::replace_all(kopf, "\r\n\t", " "), "\r\n ", " ");
}

// "=C3=BC" are two bytes, and "=" at the end of a line joins it to the next.
std::string aus_quoted_printable(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    uint8_t byte = 0;
    const std::string_view ziffern = text.substr(i + 1, 2);
    if (text[i] != '=') {
      bytes += text[i];
    } else if (ziffern == "\r\n") {
      i += 2;
    } else if (ziffern.size() == 2 &&
               std::from_chars(ziffern.data(), ziffern.data() + 2, byte, 16).ptr == ziffern.data() + 2) {
      bytes += static_cast<char>(byte);
      i += 2;
    } else {
      bytes += '=';
    }
  }
  return bytes;
}

std::optional<Mimeteil> suche(std::string_view teil, std::string_view gesucht, int tiefe) {
  const size_t leerzeile = teil.find("\r\n\r\n");
  if (leerzeile == teil.npos || tiefe > tiefste) return std::nullopt;
  const std::string kopf = entfaltet(teil.substr(0, leerzeile));
  const std::string_view art = base::trim(mime_wert(kopf, "Content-Type:").value_or("text/plain"));
  const std::string klein = base::lower_ascii(base::trim(art.substr(0, art.find(';'))));

  if (klein == gesucht) {
    const std::string_view inhalt = teil.substr(leerzeile + 4);
    const std::string form =
        base::lower_ascii(base::trim(mime_wert(kopf, "Content-Transfer-Encoding:").value_or("")));
    if (form == "quoted-printable") return Mimeteil{std::string(art), aus_quoted_printable(inhalt)};
    if (form != "base64") return Mimeteil{std::string(art), std::string(inhalt)};
    auto bytes = base::base64_decode_lenient(inhalt);
    return bytes ? std::optional(Mimeteil{std::string(art), std::move(*bytes)}) : std::nullopt;
  }

  const std::string_view grenze = klein.starts_with("multipart/") ? mime_parameter(art, "boundary") : "";
  if (grenze.empty()) return std::nullopt;
  const std::string trenner = "\r\n--" + std::string(grenze);
  std::string_view rest = teil.substr(leerzeile + 2);
  for (size_t stelle = rest.find(trenner); stelle != rest.npos;) {
    rest.remove_prefix(stelle + trenner.size());
    if (rest.starts_with("--")) break;
    stelle = rest.find(trenner);
    // The part begins in the next line. Without a header of its own that is an empty one.
    const std::string_view innen = rest.substr(0, stelle);
    if (auto fund = suche(innen.substr(std::min(innen.find("\r\n"), innen.size())), gesucht, tiefe + 1))
      return fund;
  }
  return std::nullopt;
}

}  // namespace

std::optional<Mimeteil> mimeteil(std::string_view nachricht, std::string_view art) {
  return suche(nachricht, art, 0);
}

}  // namespace tamrek_core
