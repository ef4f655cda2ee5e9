#include "shell/mitarbeiter/benennen.h"

#include "shell/mitarbeiter/katalog.h"

namespace tamrek::mitarbeiter {

using werkzeuge::Ziel;

Antwort<void> benennen(const Gang& gang, std::string_view name, Json& argumente) {
  if (const auto id = argumente["id"].int64(); id && eigenes(name)) {  // of the memory
    const auto text = gang.speicher.db().first<std::string>("SELECT text FROM wissen WHERE id=?", *id);
    if (!text || !*text) return std::unexpected("Diesen Eintrag gibt es im Gedächtnis nicht.");
    argumente.set("_vemraEintrag", **text);
    return {};
  }
  const std::string konto = argumente["konto"].text_or(), kennung = argumente["kennung"].text_or(),
                    ordner = argumente["ordner"].text_or();
  const auto* werkzeug = werkzeuge::finden(name);
  if (kennung.empty() || !werkzeug || !werkzeug->ziel) return {};
  auto einblick = tamrek_store::Einblick::oeffnen(gang.state.datenverzeichnis);
  if (!einblick) return std::unexpected(einblick.error().meldung());
  const auto titel = einblick->titel(*werkzeug->ziel, konto, kennung);
  if (!titel) return std::unexpected(titel.error().meldung());
  if (!*titel) return std::unexpected("Diesen Eintrag gibt es im Postfach " + konto + " nicht: " + kennung);
  argumente.set("_vemraEintrag", **titel);
  if (werkzeug->ziel != Ziel::mail || ordner.empty()) return {};
  const auto ordnername = einblick->titel(Ziel::ordner, konto, ordner);
  if (!ordnername || !*ordnername)
    return std::unexpected("Diesen Ordner gibt es im Postfach " + konto + " nicht: " + ordner);
  argumente.set("_vemraOrdner", **ordnername);
  return {};
}

}  // namespace tamrek::mitarbeiter
