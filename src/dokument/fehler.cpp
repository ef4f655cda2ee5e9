#include "dokument/fehler.h"

namespace tamrek_dokument {

std::string Fehler::text() const {
  switch (art) {
    case Art::ungueltig:
      return "Die Datei ist kein gültiges Office-Dokument: " + angabe;
    case Art::teil_fehlt:
      return "Im Dokument fehlt der Teil „" + angabe + "“ — es ist unvollständig oder beschädigt.";
    case Art::unlesbar:
      return "Das Dokument ist nicht lesbar: " + angabe;
    case Art::zu_gross:
      return "Das Dokument ist grösser, als der Betrachter zulässt (" + angabe +
             "). Zum Ansehen bitte in einem Office-Programm öffnen.";
    case Art::doctype:
      return "Das Dokument enthält eine Dokumenttyp-Deklaration. Solche Dateien öffnet der Betrachter nicht: "
             "Damit lassen sich Dateien vom Rechner in das Dokument holen. Ein gewöhnliches Office-Dokument "
             "hat keine.";
    case Art::kennwort:
      return "Die Datei ist mit einem Kennwort geschützt. Der Betrachter kann sie nicht öffnen — er "
             "entschlüsselt nichts.";
  }
  return angabe;
}

std::unexpected<Fehler> datei_zu_gross(size_t bytes, size_t erlaubt) {
  return scheitern(Fehler::Art::zu_gross, "die Datei selbst — " + std::to_string(bytes >> 20) +
                                              " MB, erlaubt sind " + std::to_string(erlaubt >> 20) + " MB");
}

}  // namespace tamrek_dokument
