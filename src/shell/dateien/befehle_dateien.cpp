// The user's own files: the file browser, attaching from disk, and what he has copied elsewhere.
#include "base/bytes.h"
#include "base/try.h"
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

}  // namespace

BEFEHLE(dateien) {
  return {
      befehl("anhang_von_platte", dateien::anhang_lesen, "pfad")
          .nebenher()
          .abriss("Das Lesen der Datei ist abgerissen."),
      befehl("dateiorte", dateien::orte).nebenher(),  // the home folder may lie on a network drive
      befehl("kopiertes", kopiertes).nebenher(),
      befehl("ordner_lesen", dateien::ordner, "pfad")
          .nebenher()
          .abriss("Das Lesen des Ordners ist abgerissen."),
  };
}

}  // namespace tamrek
