#include "shell/pluginrechte.h"

namespace tamrek {

using tamrek_app::Recht;

Antwort<std::vector<Recht>> rechte_von(const AppState&, std::string_view plugin) {
  // The spam filter's page is part of the program.
  if (plugin == "sperr-werk") return std::vector{Recht::quarantaene_lesen, Recht::quarantaene_schreiben};
  return std::unexpected("„" + std::string(plugin) + "“ ist nicht installiert.");
}

}  // namespace tamrek
