#include "base/bytes.h"
#include "base/try.h"
#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/gedaechtnis.h"
#include "mitarbeiter/vergessen.h"

namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_store::Sql;

namespace {

constexpr int64_t vorschau_gilt_ms = 600'000;

#define FAKTEN "(SELECT id FROM gedaechtnis_erinnerungen WHERE gespraech IN " ARCHIV ")"
#define FAEDEN "(SELECT id FROM gedaechtnis_faeden WHERE gespraech IN " ARCHIV ")"

// Everything that a clean-up looks at or changes, row by row.
constexpr Sql zeilen[] = {
    "SELECT json_array(id,rolle,text,zeit,arbeit,gespraech) FROM nachrichten WHERE gespraech IN " ARCHIV
    " ORDER BY id",
    "SELECT json_array(id,art,inhalt,status,zeit,gespraech) FROM arbeit WHERE gespraech IN " ARCHIV
    " ORDER BY id",
    "SELECT json_array(id,arbeit,werkzeug,argumente,status,ergebnis,zeit,gespraech) FROM aktionen WHERE "
    "gespraech IN " ARCHIV " ORDER BY id",
    "SELECT json_array(id,art,text,quelle,zeit,gespraech) FROM wissen WHERE gespraech IN " ARCHIV
    " ORDER BY id",
    "SELECT json_array(id,gespraech,titel) FROM gedaechtnis_faeden WHERE gespraech IN " ARCHIV " ORDER BY id",
    "SELECT json_array(id,gespraech,faden,schluessel,aktuell,gesperrt) FROM gedaechtnis_erinnerungen WHERE "
    "gespraech IN " ARCHIV " ORDER BY id",
    "SELECT json_array(id,gespraech,von,bis,inhalt,quelle_hash,modell,zeit,gesperrt) FROM "
    "gedaechtnis_abschnitte WHERE gespraech IN " ARCHIV " ORDER BY id",
    "SELECT json_array(id,gespraech,arbeit,position,hash) FROM gedaechtnis_objekte WHERE gespraech IN " ARCHIV
    " ORDER BY id",
    "SELECT json_array(id,gespraech,revision,art,zeit,rueckgaengig) FROM gedaechtnis_pflege_protokoll WHERE "
    "gespraech IN " ARCHIV " ORDER BY id",
    "SELECT json_array(id,erinnerung,nummer,text,beleg,zitat,quelle,zeit) FROM gedaechtnis_versionen WHERE "
    "erinnerung IN " FAKTEN " ORDER BY id",
    "SELECT json_array(erinnerung,wichtig,gueltig_bis,intervall,referenz,stand,geprueft,version,zugeordnet,"
    "status,hinweis) FROM gedaechtnis_pflege WHERE erinnerung IN " FAKTEN " ORDER BY erinnerung"};

Result<std::string> abdruck(Speicher& speicher, int64_t gespraech, const Aufbewahrung& stand) {
  constexpr size_t genug = 1'000'000;
  std::string gelesen = base::to_json(stand);
  const auto zeile = [&](tamrek_store::Row& row) {
    std::string text;
    row.read(text);
    gelesen += text;
    if (gelesen.size() > genug) gelesen = base::sha256(gelesen);
  };
  for (const Sql& jede : zeilen) {
    TRY(speicher.db().each(jede, zeile, gespraech));
    gelesen += '\n';
  }
  return base::hex(base::sha256(gelesen));
}

// The rows of facts, threads, sections and objects stay without their content, so that nothing else ever gets
// their numbers. Parameter 2 is the time.
constexpr Sql schritte[] = {
    "INSERT OR IGNORE INTO gedaechtnis_entfernt SELECT 'faden',id FROM gedaechtnis_faeden WHERE gespraech "
    "IN " ARCHIV,
    "INSERT OR IGNORE INTO gedaechtnis_entfernt SELECT 'abschnitt',id FROM gedaechtnis_abschnitte WHERE "
    "gespraech IN " ARCHIV,
    "INSERT OR IGNORE INTO gedaechtnis_entfernt SELECT 'objekt',id FROM gedaechtnis_objekte WHERE gespraech "
    "IN " ARCHIV,
    "DELETE FROM gedaechtnis_zuordnung WHERE faden IN " FAEDEN,
    "DELETE FROM gedaechtnis_faden_alias WHERE quelle IN " FAEDEN,
    "UPDATE gedaechtnis_faeden SET titel='__bereinigt__:'||id WHERE gespraech IN " ARCHIV,
    "UPDATE gedaechtnis_abschnitte SET inhalt='{}',quelle_hash='',modell='',gesperrt=1 WHERE gespraech "
    "IN " ARCHIV,
    "UPDATE gedaechtnis_objekte SET inhalt='',hash='bereinigt:'||id WHERE gespraech IN " ARCHIV,
    "UPDATE wissen SET art='bereinigt',text='',quelle='' WHERE gespraech IN " ARCHIV " AND art='erinnerung'",
    "DELETE FROM wissen_versionen WHERE id IN (SELECT id FROM wissen WHERE gespraech IN " ARCHIV
    " AND art='bereinigt')",
    "DELETE FROM gedaechtnis_pflege_protokoll WHERE gespraech IN " ARCHIV,
    // What came into the mailboxes is no part of the archive, and still waits to be looked at.
    "UPDATE arbeit SET inhalt='{\"bereinigt\":true}' WHERE gespraech IN " ARCHIV
    " AND status NOT IN ('wartet','laeuft','budget','pausiert')",
    "UPDATE nachrichten SET text='[Gedächtnisinhalt bereinigt]' WHERE gespraech IN " ARCHIV
    " AND rolle NOT IN ('nutzer','assistent','freigabe','aktion')",
    // The index must be told exactly the text that it holds, so it comes after the messages and before the
    // mark.
    "INSERT INTO gedaechtnis_suche(gedaechtnis_suche,rowid,text) SELECT 'delete',n.id,n.text FROM "
    "nachrichten "
    "n WHERE n.gespraech IN " ARCHIV
    " AND n.id>coalesce((SELECT bis FROM gedaechtnis_bereinigt b WHERE b.gespraech=n.gespraech),0)",
    "INSERT INTO gedaechtnis_bereinigt SELECT g.id,coalesce((SELECT max(id) FROM nachrichten WHERE "
    "gespraech=g.id),0),?2 FROM gespraeche g WHERE g.id IN " ARCHIV
    " ON CONFLICT(gespraech) DO UPDATE SET bis=excluded.bis,zeit=excluded.zeit",
    "DELETE FROM meta WHERE id IN (SELECT art.value||g.gespraech FROM gespraech_themen g,json_each("
    "'[\"kontextStand:\",\"analyseHinweis:\",\"kompressionHinweis:\",\"live:\"]') art WHERE g.gespraech "
    "IN " ARCHIV ")"};

struct Vorschau {
  int64_t thema = 0;
  std::string abdruck;
  int64_t ablauf = 0;
  std::optional<std::string> ergebnis;
  FIELDS(thema, abdruck, ablauf, ergebnis)
};

Result<Json> ausfuehren(Speicher& speicher, int64_t gespraech, std::string_view marke, int64_t jetzt) {
  auto& db = speicher.db();
  const auto vorschau = TRY(db.first<Vorschau>(
      "SELECT thema,abdruck,ablauf,ergebnis FROM gedaechtnis_loeschvorschau WHERE marke=? AND gespraech=?",
      marke, gespraech));
  if (!vorschau) return std::unexpected("Bitte zuerst eine Löschvorschau für dieses Gespräch erstellen.");
  if (vorschau->ergebnis) {
    auto frueher = Json::parse(*vorschau->ergebnis);
    if (!frueher) return std::unexpected(frueher.error());
    return std::move(*frueher);
  }
  if (jetzt > vorschau->ablauf) return std::unexpected("Die Löschvorschau ist abgelaufen. Bitte neu prüfen.");
  const Aufbewahrung stand = TRY(aufbewahrung_stand(speicher, gespraech, jetzt));
  if (stand.thema.id != vorschau->thema || TRY(abdruck(speicher, gespraech, stand)) != vorschau->abdruck)
    return std::unexpected(
        "Seit der Vorschau wurde weitergearbeitet. Bitte eine neue Löschvorschau erstellen.");
  if (!stand.moeglich)
    return std::unexpected("Das Themenarchiv ist geschützt. Bitte die Gründe in der Vorschau prüfen.");

  TRY(fakten_leeren(
      speicher,
      TRY(db.all<int64_t>("SELECT id FROM gedaechtnis_erinnerungen WHERE gespraech IN " ARCHIV, gespraech))));
  for (const Sql& jeder : schritte) TRY(db.run(jeder, gespraech, jetzt));
  TRY(spuren_merken(speicher));
  TRY(speicher.revision_erhoehen(gespraech, jetzt));
  Json ergebnis = Json::object({{"bereinigt", true},
                                {"thema", vorschau->thema},
                                {"umfang", base::as_json(stand.umfang)},
                                {"zeit", jetzt},
                                {"revision", TRY(speicher.gedaechtnis_revision())}});
  TRY(db.run("UPDATE gedaechtnis_loeschvorschau SET ergebnis=? WHERE marke=?", ergebnis.write(), marke));
  return ergebnis;
}

}  // namespace

Result<Json> bereinigung_vorschau(Speicher& speicher, int64_t gespraech, int64_t jetzt) {
  return speicher.db().transaction([&]() -> Result<Json> {
    const Aufbewahrung stand = TRY(aufbewahrung_stand(speicher, gespraech, jetzt));
    const std::string marke = base::hex(base::random_bytes(32));
    const int64_t ablauf = jetzt + vorschau_gilt_ms;
    TRY(speicher.db().run("DELETE FROM gedaechtnis_loeschvorschau WHERE ablauf<? AND ergebnis IS NULL",
                          jetzt));
    TRY(speicher.db().run("INSERT INTO gedaechtnis_loeschvorschau VALUES(?,?,?,?,?,NULL)", marke, gespraech,
                          stand.thema.id, TRY(abdruck(speicher, gespraech, stand)), ablauf));
    return base::as_json(stand).set("marke", marke).set("ablauf", ablauf);
  });
}

Result<Json> bereinigung_ausfuehren(Speicher& speicher, int64_t gespraech, std::string_view marke,
                                    int64_t jetzt) {
  Json ergebnis =
      TRY(speicher.db().transaction([&] { return ausfuehren(speicher, gespraech, marke, jetzt); }));
  TRY(restlos(speicher, "Das Gedächtnis ist bereinigt"));
  return ergebnis;
}

}  // namespace tamrek::mitarbeiter
