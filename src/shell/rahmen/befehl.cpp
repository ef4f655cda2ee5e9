#include "shell/rahmen/befehl.h"

namespace tamrek {

AppState* Befehlslauf::gib_state() {
  if (!state) fehler = "state not managed for field `state` on command `" + std::string(name) + "`";
  return state;
}

const base::Json* Befehlslauf::gib_argument(bool darf_fehlen) {
  const std::string_view key = schluessel.front();
  schluessel = schluessel.subspan(1);
  const base::Json* gefunden = argumente.find(key);
  if (!gefunden && !darf_fehlen)
    falsches_argument({base::ReadError::Kind::missing, "",
                       "command " + std::string(name) + " missing required key " + std::string(key)});
  return gefunden;
}

void Befehlslauf::falsches_argument(const base::ReadError& ursache) {
  const std::string_view key = *(schluessel.data() - 1);
  fehler =
      "invalid args `" + std::string(key) + "` for command `" + std::string(name) + "`: " + ursache.text();
}

}  // namespace tamrek
