// The user's own files: the file browser, and attaching from disk.
#include "shell/dateien/dateien.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {

BEFEHLE(dateien) {
  return {
      befehl("anhang_von_platte", dateien::anhang_lesen, "pfad")
          .nebenher()
          .abriss("Das Lesen der Datei ist abgerissen."),
      befehl("dateiorte", dateien::orte).nebenher(),  // the home folder may lie on a network drive
      befehl("ordner_lesen", dateien::ordner, "pfad")
          .nebenher()
          .abriss("Das Lesen des Ordners ist abgerissen."),
  };
}

}  // namespace tamrek
