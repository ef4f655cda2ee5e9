#include "shell/start.h"

#include <cstdlib>
#include <iostream>

#include "base/leistung.h"
#include "shell/fassung.h"
#include "shell/oberflaeche.h"

namespace tamrek {

std::filesystem::path datenverzeichnis() {
  std::filesystem::path basis = ".";
  if (const char* daten = std::getenv("XDG_DATA_HOME"))
    basis = daten;
  else if (const char* heim = std::getenv("HOME"))
    basis = std::filesystem::path(heim) / ".local/share";
  return basis / "TAMREK";
}

int starten(fenster::Plattform& plattform, const Optionen&) {
  // Everything that background threads use stays until the process ends.
  auto& state = *new AppState;
  state.plattform = &plattform;
  state.datenverzeichnis = datenverzeichnis();
  state.pool = std::make_shared<base::Pool>();

  std::error_code egal;
  std::filesystem::create_directories(state.datenverzeichnis, egal);
  leistung::oeffnen(state.datenverzeichnis);
  leistung::schreiben("start", 0, std::string(anzeigename) + " " + std::string(fassung));

  auto& verteiler = *new Verteiler(&state, plattform, *state.pool);
  seiten_anbinden(plattform, *state.pool, {});
  aufrufe_anbinden(plattform, verteiler);
  auto gelaufen = hauptfenster_oeffnen(plattform);
  if (gelaufen) {
    leistung::waechter_starten(
        [&plattform](std::function<void()> aufgabe) { return plattform.posten(std::move(aufgabe)); });
    gelaufen = plattform.laufen();
  }
  if (gelaufen) return 0;
  std::cerr << "Das Fenster liess sich nicht starten: " << gelaufen.error() << "\n";
  return 101;
}

}  // namespace tamrek
