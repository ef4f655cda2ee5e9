#include "base/heap.h"
#include "diktat/nebenher.h"
#include "fenster/webkit/plattform.h"
#include "shell/plugins/plugins.h"
#include "shell/start/start.h"

int main(int argc, char** argv) {
  if (const auto status = tamrek_diktat::als_diktat_gestartet(argc, argv)) return *status;
  base::heap_klein_halten();
  const auto daten = tamrek::datenverzeichnis();
  const auto plattform = fenster::webkit_plattform(daten / "seiten", tamrek::erwartet_pluginseiten(daten));
  return tamrek::starten(*plattform);
}
