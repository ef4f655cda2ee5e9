#include "mitarbeiter/gedaechtnisstand.h"

#include "base/try.h"
#include "mitarbeiter/fadenpflege.h"
#include "mitarbeiter/lernen.h"

namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_store::Row;

namespace {

Result<std::vector<Abschnitt>> abschnitte(Speicher& speicher, int64_t gespraech) {
  std::vector<Abschnitt> alle;
  const auto zeile = [&](Row& row) {
    Abschnitt& a = alle.emplace_back();
    std::string inhalt;
    row.read(a.id, a.gespraech, a.von, a.bis, inhalt, a.zeit, a.gesperrt);
    a.inhalt = Json::parse(inhalt).value_or(Json());
  };
  TRY(speicher.db().each(
      "SELECT a.id,a.gespraech,a.von,a.bis,a.inhalt,a.zeit,a.gesperrt FROM gedaechtnis_abschnitte a JOIN "
      "gespraech_themen g ON g.gespraech=a.gespraech WHERE g.thema=(SELECT thema FROM gespraech_themen WHERE "
      "gespraech=?) AND NOT EXISTS(SELECT 1 FROM gedaechtnis_entfernt x WHERE x.art='abschnitt' AND "
      "x.id=a.id) "
      "ORDER BY a.id DESC LIMIT 100",
      zeile, gespraech));
  return alle;
}

Result<std::vector<Gedaechtniszeile>> erinnerungen(Speicher& speicher, int64_t gespraech, int64_t jetzt,
                                                   std::optional<uint32_t> erste) {
  std::vector<Gedaechtniszeile> alle;
  const auto zeile = [&](Row& row) {
    Gedaechtniszeile& e = alle.emplace_back();
    row.read(e.id, e.schluessel, e.aktuell, e.gesperrt, e.thema, e.offeneKonflikte, e.faden, e.text);
  };
  TRY(speicher.db().each(
      "SELECT e.id,e.schluessel,e.aktuell,e.gesperrt,f.titel,w.offen,f.id,coalesce(v.text,'') FROM (SELECT "
      "e.id,(SELECT count(*) FROM gedaechtnis_konflikte k WHERE k.erinnerung=e.id AND k.status='offen') AS "
      "offen FROM gedaechtnis_erinnerungen e JOIN gedaechtnis_faeden f ON f.id=e.faden WHERE e.gespraech "
      "IN " ARCHIV
      " AND e.aktuell>0 ORDER BY offen DESC,e.id DESC LIMIT coalesce(?2,-1)) w CROSS JOIN "
      "gedaechtnis_erinnerungen e ON e.id=w.id JOIN gedaechtnis_faeden f ON f.id=e.faden LEFT JOIN "
      "gedaechtnis_versionen v ON v.id=e.aktuell ORDER BY w.offen DESC,e.id DESC",
      zeile, gespraech, erste));
  const Pflegeleser leser = TRY(Pflegeleser::oeffnen(speicher));
  for (Gedaechtniszeile& jede : alle) {
    jede.pflege = leser.lesen(jede.id, jede.aktuell, jetzt);
    if (jede.pflege.erneutPruefen) jede.hinweis = nachpruefen_hinweis;
  }
  return alle;
}

Result<std::vector<Wissensstand>> manuell(Speicher& speicher, int64_t gespraech) {
  return TRY(speicher.db().all<Wissensstand>(
      "SELECT v.id,v.version,v.art,v.text,v.quelle,v.zeit,v.vorgang FROM wissen_versionen v JOIN wissen w ON "
      "w.id=v.id WHERE w.gespraech=0 OR w.gespraech IN " ARCHIV " ORDER BY v.version DESC LIMIT 200",
      gespraech));
}

}  // namespace

Result<Gedaechtnisstand> gedaechtnis_stand(Speicher& speicher, int64_t gespraech, int64_t jetzt,
                                           std::optional<uint32_t> erste) {
  const auto kontext = TRY(speicher.meta("kontextStand:" + std::to_string(gespraech)));
  return Gedaechtnisstand{
      .einstellungen = TRY(speicher.lesbare_einstellungen()).value_or(Einstellungen()).kontext,
      .thema = TRY(speicher.thema(gespraech)),
      .themen = TRY(speicher.db().all<Thema>("SELECT id,titel FROM gedaechtnis_themen ORDER BY id")),
      .abschnitte = TRY(abschnitte(speicher, gespraech)),
      .kontext = Json::parse(kontext.value_or("")).value_or(Json()),
      .intelligenz = {.revision = TRY(speicher.gedaechtnis_revision()),
                      .faeden = TRY(faeden(speicher, gespraech)),
                      .erinnerungen = TRY(erinnerungen(speicher, gespraech, jetzt, erste)),
                      .manuell = TRY(manuell(speicher, gespraech)),
                      .pflegeProtokoll = TRY(pflege_protokoll(speicher, gespraech)),
                      .hinweis = TRY(speicher.meta(analysehinweis(gespraech)))},
      .aufbewahrung = TRY(aufbewahrung_stand(speicher, gespraech, jetzt))};
}

Result<void> abschnitt_sperren(Speicher& speicher, int64_t gespraech, int64_t id, bool gesperrt,
                               int64_t jetzt) {
  if (TRY(speicher.bereinigt("abschnitt", id)))
    return std::unexpected("Dieser Abschnitt wurde bereinigt und kann nicht wieder aktiviert werden.");
  auto& db = speicher.db();
  return db.transaction([&]() -> Result<void> {
    const auto wo = TRY(db.first<int64_t>(
        "UPDATE gedaechtnis_abschnitte SET gesperrt=? WHERE id=? RETURNING gespraech", gesperrt, id));
    if (!wo) return std::unexpected("Abschnitt nicht gefunden.");
    TRY(speicher.revision_erhoehen(gespraech, jetzt));
    TRY(
        db.run("INSERT INTO gedaechtnis_aktivitaet VALUES(?,?) ON CONFLICT(gespraech) DO UPDATE SET "
               "zeit=excluded.zeit",
               *wo, jetzt));
    return {};
  });
}

}  // namespace tamrek::mitarbeiter
