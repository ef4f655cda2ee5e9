#include <unistd.h>

#include <iostream>

#include "fenster/webkit/plattform.h"
#include "shell/start.h"

int main() {
  tamrek::speicher_zurueckgeben();
  auto plattform = fenster::webkit_plattform(tamrek::datenverzeichnis() / "seiten");
  const int status = tamrek::starten(*plattform);
  std::cout.flush();
  // Background threads may still use what the destructors of static objects would take away.
  _exit(status);
}
