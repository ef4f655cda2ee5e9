#include "shell/rahmen/befehl.h"

namespace tamrek {

AppState* Befehlslauf::gib_state() {
  if (!state) fehler = "state not managed for field `state` on command `" + std::string(name) + "`";
  return state;
}

std::string_view Befehlslauf::naechster_schluessel() {
  const std::string_view key = schluessel.front();
  schluessel = schluessel.subspan(1);
  return key;
}

const base::Json* Befehlslauf::gib_argument(std::string_view key, bool darf_fehlen) {
  const base::Json* gefunden = argumente.find(key);
  if (!gefunden && !darf_fehlen)
    falsches_argument(key, {base::ReadError::Kind::missing, "",
                            "command " + std::string(name) + " missing required key " + std::string(key)});
  return gefunden;
}

void Befehlslauf::falsches_argument(std::string_view key, const base::ReadError& ursache) {
  fehler =
      "invalid args `" + std::string(key) + "` for command `" + std::string(name) + "`: " + ursache.text();
}

}  // namespace tamrek
