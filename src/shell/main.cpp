#include "fenster/webkit/plattform.h"
#include "shell/start.h"

int main() {
  tamrek::speicher_zurueckgeben();
  const auto plattform = fenster::webkit_plattform(tamrek::datenverzeichnis() / "seiten");
  return tamrek::starten(*plattform);
}
