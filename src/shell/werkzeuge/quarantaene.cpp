#include "shell/werkzeuge/ruempfe.h"

namespace tamrek::werkzeuge {

Ausgang quarantaene_anmelden(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->anmelden(argumente["server"].text_or());
}

Ausgang quarantaene_verbinden(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->verbinden(argumente["server"].text_or(), argumente["token"].text_or());
}

Ausgang quarantaene_trennen(AppState& state, const Argumente&) {
  TRY(state.sperrwerk->trennen());
  return Json::object({{"getrennt", true}});
}

Ausgang quarantaene_liste(AppState& state, const Argumente& argumente) {
  return state.sperrwerk->liste(argumente["seite"].uint64().value_or(1));
}

}  // namespace tamrek::werkzeuge
