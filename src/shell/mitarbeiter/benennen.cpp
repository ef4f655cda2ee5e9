#include "shell/mitarbeiter/benennen.h"

#include <algorithm>

#include "store/datenbank.h"

namespace tamrek::mitarbeiter {

namespace {

struct Stelle {
  std::string_view werkzeug;  // the first that the name begins with
  tamrek_store::Sql titel;    // by account and id
};
constexpr Stelle stellen[] = {
    {"mail.", "SELECT subject || ' (' || from_email || ')' FROM messages WHERE account=? AND id=?"},
    {"kalender.einladung",
     "SELECT subject || ' (' || from_email || ')' FROM messages WHERE account=? AND id=?"},
    {"kalender.", "SELECT titel FROM termine WHERE account=? AND id=?"},
    {"kontakte.", "SELECT name FROM kontakte WHERE account=? AND id=?"},
    {"aufgaben.ordner_", "SELECT name FROM aufgabenordner WHERE account=? AND id=?"},
    {"aufgaben.", "SELECT titel FROM aufgaben WHERE account=? AND id=?"},
    {"notizen.ordner_", "SELECT name FROM notizordner WHERE account=? AND id=?"},
    {"notizen.", "SELECT titel FROM notizen WHERE account=? AND id=?"},
};

}  // namespace

Antwort<void> benennen(const Gang& gang, std::string_view werkzeug, Json& argumente) {
  if (const auto id = argumente["id"].int64(); id && werkzeug.starts_with("gedaechtnis.")) {
    const auto text = gang.speicher.db().first<std::string>("SELECT text FROM wissen WHERE id=?", *id);
    if (!text || !*text) return std::unexpected("Diesen Eintrag gibt es im Gedächtnis nicht.");
    argumente.set("_vemraEintrag", **text);
    return {};
  }
  const std::string konto = argumente["konto"].text_or(), kennung = argumente["kennung"].text_or(),
                    ordner = argumente["ordner"].text_or();
  const auto stelle =
      std::ranges::find_if(stellen, [&](const Stelle& jede) { return werkzeug.starts_with(jede.werkzeug); });
  if (kennung.empty() || stelle == std::end(stellen)) return {};
  const auto db = tamrek_store::Datenbank::open_readonly(gang.state.datenverzeichnis / "tamrek.db");
  if (!db) return std::unexpected(db.error().meldung());
  const auto titel = (*db)->first<std::string>(stelle->titel, konto, kennung);
  if (!titel) return std::unexpected(titel.error().meldung());
  if (!*titel) return std::unexpected("Diesen Eintrag gibt es im Postfach " + konto + " nicht: " + kennung);
  argumente.set("_vemraEintrag", **titel);
  if (werkzeug != "mail.verschieben" || ordner.empty()) return {};
  const auto name =
      (*db)->first<std::string>("SELECT name FROM folders WHERE account=? AND id=?", konto, ordner);
  if (!name || !*name)
    return std::unexpected("Diesen Ordner gibt es im Postfach " + konto + " nicht: " + ordner);
  argumente.set("_vemraOrdner", **name);
  return {};
}

}  // namespace tamrek::mitarbeiter
