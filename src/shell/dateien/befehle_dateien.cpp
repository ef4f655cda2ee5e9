// The user's own files: the file browser, attaching from disk, and what he has copied elsewhere.
#include "base/bytes.h"
#include "base/try.h"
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
  for (const std::string& bild : tamrek_dokument::rtf::bilder(TRY(plattform.kopierter_text()))) {
    const auto art = tamrek_dokument::bild::art_aus_bytes(bild);
    adressen.push_back(art ? "data:" + std::string(*art) + ";base64," + base::base64_encode(bild) : "");
  }
  return adressen;
}

}  // namespace

BEFEHLE(dateien) {
  return {
      befehl("anhang_von_platte", dateien::anhang_lesen, "pfad")
          .nebenher()
          .abriss("Das Lesen der Datei ist abgerissen."),
      befehl("dateiorte", dateien::orte).nebenher(),  // the home folder may lie on a network drive
      befehl("kopierte_bilder", kopierte_bilder).nebenher(),
      befehl("kopiertes", kopiertes).nebenher(),
      befehl("ordner_lesen", dateien::ordner, "pfad")
          .nebenher()
          .abriss("Das Lesen des Ordners ist abgerissen."),
  };
}

}  // namespace tamrek
