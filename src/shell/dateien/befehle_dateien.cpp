// The user's own files: the file browser, attaching from disk, and what he has copied elsewhere.
#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/html_stuecke.h"
#include "core/html_zeichen.h"
#include "dokument/medien.h"
#include "dokument/rtf.h"
#include "shell/dateien/dateien.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

struct Kopiertes {
  std::vector<std::string> dateien;  // paths
  std::string bild;                  // as a data address
  FIELDS(dateien, bild)
};

Result<Kopiertes> kopiertes(fenster::Plattform& plattform) {
  auto ablage = TRY(plattform.zwischenablage());
  Kopiertes alles{std::move(ablage.dateien), ""};
  if (!ablage.bild.empty())
    alles.bild = "data:" + ablage.bildart + ";base64," + base::base64_encode(ablage.bild);
  return alles;
}

// The pictures of a copied text, as data addresses. The text itself only names files of the program it comes
// from, or of anybody whom its author would like to read: none of those is opened.
Result<std::vector<std::string>> kopierte_bilder(fenster::Plattform& plattform) {
  std::vector<std::string> adressen;
  for (const std::string& bild :
       tamrek_dokument::rtf::bilder(TRY(plattform.kopierter_text(fenster::Textart::rtf)))) {
    const auto art = tamrek_dokument::bild::art_aus_bytes(bild);
    adressen.push_back(art ? "data:" + std::string(*art) + ";base64," + base::base64_encode(bild) : "");
  }
  return adressen;
}

// Where the links of a copied text lead, in their order; "" for one that leads nowhere. The window's engine
// shows a page only those into the web.
Result<std::vector<std::string>> kopierte_verweise(fenster::Plattform& plattform) {
  std::vector<std::string> ziele;
  const std::string html = TRY(plattform.kopierter_text(fenster::Textart::html));
  tamrek_core::HtmlStuecke stuecke(html);
  while (stuecke.weiter()) {
    if (stuecke.art() != tamrek_core::HtmlStuecke::Art::anfang || stuecke.name() != "a") continue;
    ziele.emplace_back();
    for (const auto& [name, wert] : stuecke.attribute())
      if (base::equal_ignoring_ascii_case(name, "href")) ziele.back() = tamrek_core::html_attribut(wert);
  }
  return ziele;
}

}  // namespace

BEFEHLE(dateien) {
  return {
      befehl("anhang_von_platte", dateien::anhang_lesen, "pfad")
          .nebenher()
          .abriss("Das Lesen der Datei ist abgerissen."),
      befehl("dateiorte", dateien::orte).nebenher(),  // the home folder may lie on a network drive
      befehl("kopierte_bilder", kopierte_bilder).nebenher(),
      befehl("kopierte_verweise", kopierte_verweise).nebenher(),
      befehl("kopiertes", kopiertes).nebenher(),
      befehl("ordner_lesen", dateien::ordner, "pfad")
          .nebenher()
          .abriss("Das Lesen des Ordners ist abgerissen."),
  };
}

}  // namespace tamrek
