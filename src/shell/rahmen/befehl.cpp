#include "shell/rahmen/befehl.h"

#include "base/grund.h"
#include "base/leistung.h"

namespace tamrek {

Befehlsantwort Befehlsantwort::ablehnung(std::string_view text, base::Grund grund) {
  if (grund == base::Grund::sonst) return {false, base::to_json(text)};
  return {false, base::to_json(base::Klage{std::string(text), grund}), grund};
}
Befehlsantwort Befehlsantwort::fehlend(std::string_view text) {
  return {false, base::to_json(text), base::Grund::fehlt};
}
Befehlsantwort Befehlsantwort::falsch_gerufen(std::string_view text) {
  return ablehnung(text, base::Grund::aufruf);
}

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
  fehler = "invalid args `" + std::string(key) + "` for command `" + std::string(name) + "`";
  leistung::fehler(std::string(name) + ": " + fehler);  // without what was given
  fehler += ": " + ursache.text();
}

}  // namespace tamrek
