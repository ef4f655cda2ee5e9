#include "core/entwurf.h"

#include <set>

#include "base/unicode.h"
#include "core/mimekopf.h"
#include "core/mimeteil.h"
#include "core/texte.h"

namespace tamrek_core {

bool unveraendert(const Message& entwurf, std::string_view mime) {
  const auto feld = [&](std::string_view name) { return mime_wert(mime, name).value_or(""); };
  const auto adressen = [](const std::vector<Address>& leute) {
    std::multiset<std::string> alle;
    for (const Address& wer : leute) alle.insert(base::lower_ascii(wer.email));
    return alle;
  };
  const auto worte = [](std::string_view html) { return base::collapse_space(text_aus_html(html)); };
  const auto html = mimeteil(mime, "text/html");
  return html && entwurf.body_html && worte(*entwurf.body_html) == worte(html->inhalt) &&
         entwurf.subject == base::trim(mime_lesbar(feld("Subject:"))) &&
         adressen(entwurf.to) == adressen(mime_personen_aus(feld("To:"))) &&
         adressen(entwurf.cc) == adressen(mime_personen_aus(feld("Cc:"))) &&
         adressen(entwurf.bcc) == adressen(mime_personen_aus(feld("Bcc:")));
}

}  // namespace tamrek_core
