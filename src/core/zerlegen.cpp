#include "core/zerlegen.h"

#include "base/unicode.h"
#include "core/mimekopf.h"

namespace tamrek_core {

namespace {

std::optional<Datei> datei(std::string_view kopf, std::string_view inhalt) {
  const auto lage = mime_wert(kopf, "Content-Disposition:"),
             form = mime_wert(kopf, "Content-Transfer-Encoding:");
  if (!lage || !form || !base::equal_ignoring_ascii_case(base::trim(*form), "base64")) return std::nullopt;
  const std::string_view art = mime_wert(kopf, "Content-Type:").value_or("");
  std::string_view kennung = base::trim(mime_wert(kopf, "Content-ID:").value_or(""));
  if (kennung.starts_with('<') && kennung.ends_with('>')) kennung = kennung.substr(1, kennung.size() - 2);
  return Datei{.name = mime_lesbar(mime_parameter(*lage, "filename")),
               .art = std::string(base::trim(art.substr(0, art.find(';')))),
               .kennung = std::string(kennung),
               .base64 = inhalt};
}

// Appends the part without its files.
void uebernehmen(std::string_view teil, Zerlegt& ergebnis) {
  const size_t leerzeile = teil.find("\r\n\r\n");
  const std::string_view kopf = teil.substr(0, leerzeile);
  const std::string_view art = mime_wert(kopf, "Content-Type:").value_or("");
  const std::string_view grenze =
      base::lower_ascii(art).contains("multipart/") ? mime_parameter(art, "boundary") : "";
  if (leerzeile == teil.npos || grenze.empty()) {
    ergebnis.nachricht += teil;
    return;
  }
  const std::string trenner = "--" + std::string(grenze);
  std::string_view rest = teil.substr(leerzeile + 4);
  size_t stelle = rest.find(trenner);
  ergebnis.nachricht += teil.substr(0, leerzeile + 4);
  ergebnis.nachricht += rest.substr(0, stelle);
  while (stelle != rest.npos) {
    rest.remove_prefix(stelle + trenner.size());
    if (!rest.starts_with("\r\n")) break;  // the last one
    stelle = rest.find(trenner);
    const std::string_view innen = rest.substr(2, stelle == rest.npos ? stelle : stelle - 2);
    const size_t ende = innen.find("\r\n\r\n");
    auto anhang = ende == innen.npos ? std::nullopt : datei(innen.substr(0, ende), innen.substr(ende + 4));
    if (anhang) {
      ergebnis.dateien.push_back(std::move(*anhang));
      continue;
    }
    ergebnis.nachricht += trenner + "\r\n";
    uebernehmen(innen, ergebnis);
  }
  ergebnis.nachricht += trenner + "--\r\n";
}

}  // namespace

Zerlegt zerlegen(std::string_view mime) {
  Zerlegt ergebnis;
  uebernehmen(mime, ergebnis);
  return ergebnis;
}

}  // namespace tamrek_core
