#include "mitarbeiter/schema.h"

#include "base/try.h"

namespace tamrek::mitarbeiter {

using tamrek_store::Datenbank;

namespace {

constexpr const char* schema =
#include "schema.inc"
    ;
constexpr int64_t fassung = 6;

struct Spalte {
  std::string tabelle, name, anlegen;
  FIELDS(tabelle, name, anlegen)
};
struct Teil {
  std::string name, sql;
  FIELDS(name, sql)
};

// The tables of an earlier build get the columns that came later. Its indexes and triggers make way for those
// of today.
Result<void> angleichen(Datenbank& db) {
  if (TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM pragma_table_info('gedaechtnis_pflege') WHERE "
                       "name='abdruck')")))
    TRY(db.script("ALTER TABLE gedaechtnis_pflege RENAME COLUMN abdruck TO stand"));
  const auto muster = TRY(Datenbank::open_in_memory());
  TRY(muster->script(schema));
  for (const Spalte& jede : TRY(muster->all<Spalte>(
           "SELECT t.name,s.name,format('ALTER TABLE %s ADD COLUMN %s %s',t.name,s.name,s.type)||"
           "iif(s.\"notnull\",' NOT NULL','')||coalesce(' DEFAULT '||s.dflt_value,'') FROM pragma_table_list "
           "t JOIN "
           "pragma_table_info(t.name) s WHERE t.schema='main' AND t.type='table' ORDER BY t.name,s.cid")))
    if (TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM pragma_table_info(?1)) AND NOT EXISTS(SELECT 1 FROM "
                         "pragma_table_info(?1) WHERE name=?2)",
                         jede.tabelle, jede.name)))
      TRY(db.script(jede.anlegen));
  for (const Teil& jeder : TRY(muster->all<Teil>(
           "SELECT name,sql FROM sqlite_schema WHERE type IN ('index','trigger') AND sql IS NOT NULL")))
    if (const auto anderer = TRY(db.first<std::string>(
            "SELECT 'DROP '||type||' '||name FROM sqlite_schema WHERE name=? AND sql!=?", jeder.name,
            jeder.sql)))
      TRY(db.script(*anderer));
  return {};
}

// What earlier builds called otherwise, kept elsewhere or didn't know.
constexpr const char* nachholen = R"(
  UPDATE arbeit SET frage=coalesce(json_extract(inhalt,'$.frage'),json_extract(inhalt,'$.nachricht'),0)
    WHERE frage=0 AND json_valid(inhalt);
  UPDATE arbeit SET inhalt=json_set(inhalt,'$.eingefuegt',json('true'))
    WHERE CASE WHEN json_valid(inhalt) THEN json_type(inhalt,'$.eigenes') END='text';
  UPDATE aktionen SET status='versendet',ergebnis=NULL WHERE status='laeuft' AND ergebnis='"wiederholbar"')";

// Once each kind of memory was counted from one; see NEUES_GEMERKTES.
constexpr const char* gemeinsam_zaehlen = R"(
  CREATE TEMP TABLE umgezaehlt AS SELECT id AS frueher,
    id+max((SELECT max(id) FROM wissen),(SELECT max(id) FROM gedaechtnis_erinnerungen)) AS heute
    FROM wissen WHERE EXISTS(SELECT 1 FROM wissen JOIN gedaechtnis_erinnerungen USING(id));
  UPDATE gedaechtnis_entfernt SET id=heute FROM umgezaehlt WHERE art='wissen' AND id=frueher;
  UPDATE aktionen SET argumente=json_set(argumente,'$.id',heute) FROM umgezaehlt WHERE
    werkzeug IN ('gedaechtnis.vergessen','gedaechtnis.aendern') AND
    CASE WHEN json_valid(argumente) THEN json_extract(argumente,'$.id')=frueher END;
  UPDATE wissen SET id=heute FROM umgezaehlt WHERE id=frueher;
  DELETE FROM wissen_versionen WHERE id IN (SELECT heute FROM umgezaehlt);  -- what the trigger has just noted
  UPDATE wissen_versionen SET id=heute FROM umgezaehlt WHERE id=frueher;
  DROP TABLE umgezaehlt)";

}  // namespace

Result<void> schema_einrichten(Datenbank& db) {
  const auto damals = TRY(db.one<int64_t>("PRAGMA user_version"));
  if (damals < fassung) TRY(angleichen(db));
  TRY(db.script(schema));
  if (damals < 3) TRY(db.script(nachholen));
  if (damals < 4) TRY(db.script(gemeinsam_zaehlen));
  if (damals < fassung)  // which entries held words of others once decided whether the user was asked
    TRY(db.script("DROP TABLE IF EXISTS fremde_worte; PRAGMA user_version = " + std::to_string(fassung)));
  if (TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM meta WHERE id='gedaechtnisIndex1')"))) return {};
  TRY(db.script(suche_neu));
  return db.run("INSERT INTO meta VALUES('gedaechtnisIndex1','1')");
}

}  // namespace tamrek::mitarbeiter
