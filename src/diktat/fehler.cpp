#include "diktat/fehler.h"

namespace tamrek_diktat {

std::string HoerFehler::text() const {
  switch (art) {
    case Art::kein_modell:
      return "Es ist kein Diktatmodell eingespielt. Unter Einstellungen → Erweiterungen lässt sich eines "
             "nachinstallieren.";
    case Art::unbrauchbar:
      return "Das Diktatmodell ist unbrauchbar: " + angabe;
    case Art::leer:
      return "Die Aufnahme ist leer.";
    case Art::rechnen:
      return "Beim Rechnen ist etwas schiefgegangen: " + angabe;
  }
  return angabe;
}

}  // namespace tamrek_diktat
