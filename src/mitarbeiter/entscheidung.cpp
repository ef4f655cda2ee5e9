#include "mitarbeiter/entscheidung.h"

#include "base/try.h"

namespace tamrek::mitarbeiter {

namespace {

struct Beleg {
  std::string text;
  int64_t beleg = 0;
  std::string zitat;
  FIELDS(text, beleg, zitat)
};

// The chosen version becomes the newest one, so the history tells who decided.
Result<void> gelten_lassen(Speicher& speicher, int64_t gespraech, const Entscheid& entscheid, int64_t jetzt) {
  auto& db = speicher.db();
  auto gewaehlt =
      TRY(db.first<Beleg>("SELECT text,beleg,zitat FROM gedaechtnis_versionen WHERE id=? AND erinnerung=?",
                          entscheid.version, entscheid.id));
  if (!gewaehlt)
    return std::unexpected(
        Fehler::veraltet("Diese Version gehört nicht zu der Erinnerung. Bitte neu laden."));
  TRY(gedaechtnis_lesen(speicher, gespraech, base::Json::object({{"nachricht", gewaehlt->beleg}})));
  const int64_t neue = TRY(version_einfuegen(speicher, {.erinnerung = entscheid.id,
                                                        .text = std::move(gewaehlt->text),
                                                        .beleg = gewaehlt->beleg,
                                                        .zitat = std::move(gewaehlt->zitat),
                                                        .quelle = "Vom Nutzer als gültig gewählt",
                                                        .zeit = jetzt}));
  TRY(db.run("UPDATE gedaechtnis_erinnerungen SET aktuell=?,gesperrt=0 WHERE id=?", neue, entscheid.id));
  TRY(db.run("UPDATE gedaechtnis_konflikte SET status='geklärt' WHERE erinnerung=? AND status='offen'",
             entscheid.id));
  return {};
}

}  // namespace

Result<Verlauf> erinnerung_verlauf(Speicher& speicher, int64_t gespraech, int64_t erinnerung) {
  if (TRY(speicher.bereinigt("erinnerung", erinnerung)))
    return std::unexpected("Diese Erinnerung wurde bereinigt.");
  auto& db = speicher.db();
  if (!TRY(db.one<bool>(
          "SELECT EXISTS(SELECT 1 FROM gedaechtnis_erinnerungen e JOIN gespraech_themen g ON "
          "g.gespraech=e.gespraech WHERE e.id=? AND g.thema=(SELECT thema FROM gespraech_themen WHERE "
          "gespraech=?))",
          erinnerung, gespraech)))
    return std::unexpected("Erinnerung gehört nicht zum aktuellen Thema.");
  return Verlauf{
      .versionen = TRY(db.all<Version>(
          "SELECT v.id,v.nummer,v.text,v.beleg,v.zitat,v.quelle,v.zeit FROM gedaechtnis_versionen v JOIN "
          "nachrichten n ON n.id=v.beleg JOIN gespraech_themen g ON g.gespraech=n.gespraech WHERE "
          "v.erinnerung=? AND g.thema=(SELECT thema FROM gespraech_themen WHERE gespraech=?) ORDER BY "
          "v.nummer "
          "DESC",
          erinnerung, gespraech)),
      .konflikte = TRY(db.all<Konflikt>("SELECT id,alt,neu,grund,status FROM gedaechtnis_konflikte WHERE "
                                        "erinnerung=? ORDER BY id DESC",
                                        erinnerung))};
}

Result<void> erinnerung_entscheiden(Speicher& speicher, int64_t gespraech, const Entscheid& entscheid,
                                    int64_t jetzt) {
  if (TRY(speicher.bereinigt("erinnerung", entscheid.id)))
    return std::unexpected("Diese Erinnerung wurde bereinigt.");
  auto& db = speicher.db();
  return db.transaction([&]() -> Result<void> {
    if (TRY(speicher.gedaechtnis_revision()) != entscheid.revision)
      return std::unexpected(
          Fehler::veraltet("Gedächtnis wurde inzwischen geändert. Bitte neu laden und erneut prüfen."));
    if (erinnerung_im_bereich(speicher, gespraech, entscheid.id) != entscheid.erwartet)
      return std::unexpected(Fehler::veraltet(
          "Erinnerung wurde inzwischen geändert oder gehört zu einem anderen Thema. Bitte neu laden."));
    if (entscheid.sperren)
      TRY(db.run("UPDATE gedaechtnis_erinnerungen SET gesperrt=1 WHERE id=?", entscheid.id));
    else
      TRY(gelten_lassen(speicher, gespraech, entscheid, jetzt));
    return speicher.revision_erhoehen(gespraech, jetzt);
  });
}

}  // namespace tamrek::mitarbeiter
