// A window with an empty page and nothing else: what the program's own window is compared with.
//
//   bench_fenster FOLDER    keeps the page's storage in this folder and runs until it is ended
#include <cstdio>

#include "fenster/webkit/plattform.h"

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  const auto plattform = fenster::webkit_plattform(argv[1]);
  plattform->schema("tamrek", [](const fenster::Anfrage&, const fenster::Antworter& antworten) {
    antworten({200, {{"Content-Type", "text/html"}}, "<!doctype html><title></title>"});
  });
  auto offen = plattform->oeffnen({.label = "main", .breite = 1440, .hoehe = 900});
  if (offen) offen = plattform->laufen();
  if (!offen) std::fprintf(stderr, "%s\n", offen.error().c_str());
  return offen ? 0 : 1;
}
