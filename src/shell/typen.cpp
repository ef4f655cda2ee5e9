// tamrek-typen FILE: prints what the pages may call, as a module of TypeScript. The build makes
// ui/programm.ts with it and checks the pages against that (ui/CMakeLists.txt).
#include <iostream>
#include <set>

#include "base/datei.h"
#include "base/grund.h"
#include "core/grenzen.h"
#include "shell/mitarbeiter/gruppen.h"
#include "shell/mitarbeiter/katalog.h"
#include "shell/rahmen/befehl.h"
#include "shell/werkzeuge/einlass.h"

namespace {

std::string typen() {
  base::TypeScript typen;
  std::string alle;
  for (const auto& befehl : tamrek::alle_befehle()) {
    const auto [argumente, antwort] = befehl.gestalt(typen);
    alle += "  " + std::string(befehl.name) +
            (argumente.empty() ? "(): " : "(args: {\n" + argumente + "  }): ") + antwort + ";\n";
  }
  std::string grenzen, werkzeuge, argumente;
  std::set<std::string_view> namen;
  for (const auto& [name, wert] : tamrek_core::grenzen::fuer_seiten)
    grenzen += "  " + std::string(name) + ": " + std::to_string(wert) + ";\n";
  for (const auto& werkzeug : tamrek::werkzeuge::katalog())
    if (werkzeug.wirkung > tamrek::werkzeuge::Wirkung::zeigt) {
      werkzeuge += "\n  | \"" + std::string(werkzeug.name) + "\"";
      for (const auto& jedes : werkzeug.argumente) namen.insert(jedes.name);
    }
  for (const std::string_view name : namen) argumente += "\n  | \"" + std::string(name) + "\"";
  return "// Printed by the program when it is built. The pages' own names for these are in "
         "src/typen*.ts.\n\n" +
         typen.declarations() + "export type Grund = " + typen.type<base::Grund>() +
         ";\n\nexport interface Grenzen {\n" + grenzen +
         "}\n\n/** What the user may be asked about. */\nexport type Werkzeugname =" + werkzeuge +
         ";\n\n/** … and what is said of it. */\nexport type Argumentname =" + argumente +
         ";\n\nexport interface Programm {\n" + alle + "}\n";
}

// The assistant finds a tool by its group only.
bool alle_in_gruppen() {
  bool alle = true;
  for (const auto* werkzeug : tamrek::werkzeuge::erreichbar(tamrek::mitarbeiter::rufer())) {
    if (!tamrek::mitarbeiter::gruppe_von(werkzeug->name).empty()) continue;
    std::cerr << "src/shell/mitarbeiter/gruppen.cpp: error: no group has the tool " << werkzeug->name << "\n";
    alle = false;
  }
  return alle;
}

}  // namespace

// Writes only what has changed: a new file has all pages checked again.
int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << "tamrek-typen FILE\n";
    return 2;
  }
  if (!alle_in_gruppen()) return 1;
  const std::string neu = typen();
  if (base::datei_lesen(argv[1]).value_or("") == neu) return 0;
  const auto geschrieben = base::datei_ersetzen(argv[1], neu, 0644);
  if (!geschrieben) std::cerr << argv[1] << ": " << geschrieben.error() << "\n";
  return geschrieben ? 0 : 1;
}
