#include "ews/bcc.h"

#include "base/unicode.h"
#include "core/mimekopf.h"

namespace tamrek_ews {

OhneBcc ohne_bcc(std::string_view mime) {
  OhneBcc ergebnis;
  bool im_bcc = false;
  std::string liste;
  while (!mime.empty()) {
    const size_t umbruch = mime.find('\n');
    const std::string_view zeile = mime.substr(0, umbruch == mime.npos ? mime.npos : umbruch + 1);
    if (zeile == "\r\n" || zeile == "\n") break;  // the body begins
    const bool fortsetzung = zeile.starts_with(' ') || zeile.starts_with('\t');
    if (!fortsetzung) {
      im_bcc = base::equal_ignoring_ascii_case(zeile.substr(0, 4), "bcc:");
      if (im_bcc && !liste.empty()) liste += ',';
    }
    if (im_bcc)
      liste += base::trim(zeile.substr(fortsetzung ? 0 : 4));
    else
      ergebnis.mime += zeile;
    mime.remove_prefix(zeile.size());
  }
  ergebnis.mime += mime;
  ergebnis.bcc = tamrek_core::mime_personen_aus(liste);
  return ergebnis;
}

}  // namespace tamrek_ews
