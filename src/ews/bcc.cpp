#include "ews/bcc.h"

#include "base/unicode.h"

namespace tamrek_ews {

namespace {

std::string blosse_adresse(std::string_view eintrag) {
  const size_t zu = eintrag.rfind('>');
  const size_t auf = eintrag.rfind('<', zu);
  if (zu != eintrag.npos && auf != eintrag.npos) eintrag = eintrag.substr(auf + 1, zu - auf - 1);
  return std::string(base::trim(eintrag));
}

// Splits at the commas that stand neither in quotes nor in angle brackets.
void adressen_anfuegen(std::vector<std::string>& alle, std::string_view liste) {
  bool zitat = false, klammer = false;
  size_t anfang = 0;
  const auto eintrag = [&](size_t ende) {
    if (std::string adresse = blosse_adresse(liste.substr(anfang, ende - anfang)); !adresse.empty())
      alle.push_back(std::move(adresse));
    anfang = ende + 1;
  };
  for (size_t i = 0; i < liste.size(); ++i) {
    const char c = liste[i];
    if (zitat && c == '\\')
      ++i;
    else if (c == '"')
      zitat = !zitat;
    else if (!zitat && (c == '<' || c == '>'))
      klammer = c == '<';
    else if (!zitat && !klammer && c == ',')
      eintrag(i);
  }
  if (anfang < liste.size()) eintrag(liste.size());
}

}  // namespace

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
  adressen_anfuegen(ergebnis.bcc, liste);
  return ergebnis;
}

}  // namespace tamrek_ews
