#include "mitarbeiter/aufbewahrung.h"

#include <limits>

#include "base/try.h"
#include "core/zeit.h"

namespace tamrek::mitarbeiter {

using tamrek_core::zeit::tag_ms;
using tamrek_store::Sql;

namespace {

// Whether only one end of a link lies `hier`, in the archive, and the other is a message elsewhere. Mostly
// the index tells, without the messages and their texts.
#define TRENNT                                                                                              \
  "CASE WHEN hier=EXISTS(SELECT 1 FROM nachrichten n INDEXED BY nachricht_ort WHERE n.gespraech IN " ARCHIV \
  " AND n.id=nachricht) THEN 0 ELSE EXISTS(SELECT 1 FROM nachrichten WHERE id=nachricht) END"

constexpr const char* bezuege =
    "Bezüge zu anderen Themenarchiven schützen diese Inhalte. Bitte die zusammengehörigen Gespräche zuerst "
    "wieder verknüpfen.";

struct Schutzfrage {
  Sql zaehlt;
  Schutz art;
  const char* text;
};

constexpr Schutzfrage schutzfragen[] = {
    {"SELECT count(*) FROM arbeit WHERE gespraech IN " ARCHIV
     " AND art IN ('chat','freigabe') AND status IN ('wartet','laeuft','freigabe','unterbrochen')",
     Schutz::arbeit, "Laufende oder noch nicht geklärte Arbeit schützt dieses Archiv."},
    {"SELECT count(*) FROM aktionen WHERE gespraech IN " ARCHIV
     " AND status NOT IN ('erledigt','abgelehnt','abgelaufen','nicht_ausgefuehrt')",
     Schutz::freigaben, "Offene Freigaben oder unklare Aktionsausgänge müssen zuerst geklärt werden."},
    {"SELECT count(*) FROM gedaechtnis_pflege p JOIN gedaechtnis_erinnerungen e ON e.id=p.erinnerung WHERE "
     "e.gespraech IN " ARCHIV " AND p.wichtig=1",
     Schutz::angeheftet, "Angeheftete Erinnerungen schützen dieses Archiv."},
    {"SELECT count(*) FROM gedaechtnis_konflikte k JOIN gedaechtnis_erinnerungen e ON e.id=k.erinnerung "
     "WHERE "
     "e.gespraech IN " ARCHIV " AND k.status='offen'",
     Schutz::widerspruch, "Offene Widersprüche müssen zuerst geklärt werden."},
    // Links with one end in the archive: facts and their quotations, facts and their threads, messages and
    // threads, merged threads, and changes of another archive that could still be undone.
    {"SELECT count(*) FROM (SELECT e.gespraech IN " ARCHIV
     " AS hier,v.beleg AS nachricht FROM gedaechtnis_versionen v JOIN gedaechtnis_erinnerungen e ON "
     "e.id=v.erinnerung) WHERE " TRENNT,
     Schutz::bezuege, bezuege},
    {"SELECT count(*) FROM gedaechtnis_erinnerungen e JOIN gedaechtnis_faeden f ON f.id=e.faden WHERE "
     "(e.gespraech IN " ARCHIV ")!=(f.gespraech IN " ARCHIV ")",
     Schutz::bezuege, bezuege},
    {"SELECT count(*) FROM (SELECT f.gespraech IN " ARCHIV
     " AS hier,z.nachricht FROM gedaechtnis_faeden f CROSS JOIN gedaechtnis_zuordnung z ON z.faden=f.id) "
     "WHERE " TRENNT,
     Schutz::bezuege, bezuege},
    {"SELECT count(*) FROM gedaechtnis_faden_alias a JOIN gedaechtnis_faeden q ON q.id=a.quelle JOIN "
     "gedaechtnis_faeden z ON z.id=a.ziel WHERE (q.gespraech IN " ARCHIV ")!=(z.gespraech IN " ARCHIV ")",
     Schutz::bezuege, bezuege},
    {"SELECT count(*) FROM gedaechtnis_pflege_protokoll p,json_each(p.vorher,'$.faeden') f WHERE p.gespraech "
     "NOT IN " ARCHIV " AND json_extract(f.value,'$[1]') IN " ARCHIV,
     Schutz::bezuege, bezuege}};

Result<Umfang> umfang(Speicher& speicher, int64_t gespraech) {
  return TRY(speicher.db().one<Umfang>(
      "SELECT (SELECT count(*) FROM gedaechtnis_erinnerungen e WHERE gespraech IN " ARCHIV
      " AND NOT EXISTS(SELECT 1 FROM gedaechtnis_entfernt x WHERE x.art='erinnerung' AND x.id=e.id)),"
      "(SELECT count(*) FROM gedaechtnis_versionen v JOIN gedaechtnis_erinnerungen e ON e.id=v.erinnerung "
      "WHERE "
      "e.gespraech IN " ARCHIV
      " AND NOT EXISTS(SELECT 1 FROM gedaechtnis_entfernt x WHERE x.art='erinnerung' AND x.id=e.id)),"
      "(SELECT count(*) FROM wissen WHERE gespraech IN " ARCHIV
      " AND art='erinnerung'),"
      "(SELECT count(*) FROM gedaechtnis_abschnitte a WHERE gespraech IN " ARCHIV
      " AND NOT EXISTS(SELECT 1 FROM gedaechtnis_entfernt x WHERE x.art='abschnitt' AND x.id=a.id)),"
      "(SELECT count(*) FROM gedaechtnis_objekte o WHERE gespraech IN " ARCHIV
      " AND NOT EXISTS(SELECT 1 FROM gedaechtnis_entfernt x WHERE x.art='objekt' AND x.id=o.id)),"
      "(SELECT count(*) FROM gedaechtnis_vektoren v JOIN gedaechtnis_versionen f ON f.id=v.version JOIN "
      "gedaechtnis_erinnerungen e ON e.id=f.erinnerung WHERE e.gespraech IN " ARCHIV ")",
      gespraech));
}

// When anything in the archive last changed.
Result<int64_t> zuletzt(Speicher& speicher, int64_t gespraech) {
  return TRY(speicher.db().one<int64_t>(
      "SELECT max(zeit) FROM (SELECT coalesce(max(zeit),0) AS zeit FROM nachrichten WHERE gespraech "
      "IN " ARCHIV " UNION ALL SELECT coalesce(max(zeit),0) FROM wissen WHERE gespraech IN " ARCHIV
      " UNION ALL SELECT coalesce(max(v.zeit),0) FROM gedaechtnis_versionen v CROSS JOIN "
      "gedaechtnis_erinnerungen e ON e.id=v.erinnerung WHERE e.gespraech IN " ARCHIV
      " UNION ALL SELECT coalesce(max(zeit),0) FROM gedaechtnis_pflege_protokoll WHERE gespraech IN " ARCHIV
      " UNION ALL SELECT coalesce(max(zeit),0) FROM gedaechtnis_aktivitaet WHERE gespraech IN " ARCHIV
      " UNION ALL SELECT coalesce(max(geprueft),0) FROM gedaechtnis_pflege p JOIN gedaechtnis_erinnerungen e "
      "ON "
      "e.id=p.erinnerung WHERE e.gespraech IN " ARCHIV ")",
      gespraech));
}

int64_t spaeter(int64_t zeit, uint32_t tage) {
  int64_t ergebnis = 0;
  return __builtin_add_overflow(zeit, tage * tag_ms, &ergebnis) ? std::numeric_limits<int64_t>::max()
                                                                : ergebnis;
}

}  // namespace

Result<Aufbewahrung> aufbewahrung_stand(Speicher& speicher, int64_t gespraech, int64_t jetzt) {
  auto& db = speicher.db();
  Aufbewahrung stand{
      .regel =
          TRY(db.first<Regel>("SELECT aktiv,tage FROM gedaechtnis_aufbewahrung WHERE thema=(SELECT thema "
                              "FROM gespraech_themen WHERE gespraech=?)",
                              gespraech))
              .value_or(Regel()),
      .revision = TRY(speicher.gedaechtnis_revision()),
      .thema = TRY(speicher.thema(gespraech)),
      .gespraeche = TRY(db.all<Archivgespraech>(
          "SELECT id,titel FROM gespraeche WHERE id IN " ARCHIV " ORDER BY id", gespraech)),
      .zuletzt = TRY(zuletzt(speicher, gespraech)),
      .umfang = TRY(umfang(speicher, gespraech)),
      .erhalten = TRY(db.one<Erhalten>(
          "SELECT (SELECT count(*) FROM nachrichten WHERE gespraech IN " ARCHIV
          " AND rolle IN ('nutzer','assistent')),(SELECT count(*) FROM aktionen WHERE gespraech IN " ARCHIV
          ")",
          gespraech)),
      .hinweis =
          "Die Inhalte dieses gesamten Themenarchivs und seine Ableitungen werden aus dem Gedächtnis "
          "entfernt. "
          "Ursprüngliche Chats, persönliche Regeln und globaler Altbestand bleiben "
          "erhalten. "
          "Alte Chatstellen werden für Gedächtnissuche, Analyse und Modellkontext gesperrt. Neue Nachrichten "
          "können wieder neue Erinnerungen bilden. Keine Löschung in RAG/CRM, Exporten oder Sicherungen; "
          "keine "
          "sichere Datenträgerlöschung."};
  stand.fruehestens = spaeter(stand.zuletzt, stand.regel.tage);

  const auto schuetzen = [&](Schutz art, const char* text) { stand.schutzgruende.push_back({art, text}); };
  const Umfang& da = stand.umfang;
  if (!stand.regel.aktiv) schuetzen(Schutz::regel, "Aufbewahrungsregel ist noch nicht aktiviert.");
  if (stand.fruehestens > jetzt)
    schuetzen(Schutz::ruhezeit, "Das gesamte Themenarchiv ruht noch nicht lange genug.");
  if (da.erinnerungen + da.manuell + da.abschnitte + da.objekte == 0)
    schuetzen(Schutz::leer, "Keine zu bereinigenden Gedächtnisinhalte vorhanden.");
  for (const auto& [zaehlt, art, text] : schutzfragen) {
    const bool bekannt = !stand.schutzgruende.empty() && stand.schutzgruende.back().art == art;
    if (!bekannt && TRY(db.one<int64_t>(zaehlt, gespraech)) > 0) schuetzen(art, text);
  }
  stand.moeglich = stand.schutzgruende.empty();
  return stand;
}

Result<void> aufbewahrung_einstellen(Speicher& speicher, int64_t gespraech, const Regel& regel,
                                     int64_t revision) {
  if (regel.tage == 0 || regel.tage > 36'500)
    return std::unexpected("Aufbewahrung: 1 bis 36.500 Tage wählen.");
  return speicher.db().transaction([&]() -> Result<void> {
    if (TRY(speicher.gedaechtnis_revision()) != revision)
      return std::unexpected(Fehler::veraltet("Gedächtnis wurde geändert. Bitte neu laden."));
    TRY(speicher.db().run(
        "INSERT INTO gedaechtnis_aufbewahrung SELECT thema,?,? FROM gespraech_themen WHERE gespraech=? ON "
        "CONFLICT(thema) DO UPDATE SET aktiv=excluded.aktiv,tage=excluded.tage",
        regel.aktiv, regel.tage, gespraech));
    // A new rule is no use of the archive, so it goes on resting.
    return speicher.setzen("gedaechtnisRevision", std::to_string(revision + 1));
  });
}

Result<std::vector<FaelligesArchiv>> aufbewahrung_faellige(Speicher& speicher, int64_t gespraech,
                                                           int64_t jetzt) {
  std::vector<FaelligesArchiv> faellige;
  const int64_t eigenes = TRY(speicher.thema(gespraech)).id;
  for (const int64_t anderes :
       TRY(speicher.db().all<int64_t>("SELECT min(g.gespraech) FROM gedaechtnis_aufbewahrung a JOIN "
                                      "gespraech_themen g ON g.thema=a.thema "
                                      "WHERE a.aktiv=1 AND a.thema<>? GROUP BY a.thema",
                                      eigenes))) {
    Aufbewahrung stand = TRY(aufbewahrung_stand(speicher, anderes, jetzt));
    if (stand.moeglich)
      faellige.push_back({.gespraech = anderes, .thema = std::move(stand.thema), .umfang = stand.umfang});
    if (faellige.size() == 5) break;
  }
  return faellige;
}

}  // namespace tamrek::mitarbeiter
