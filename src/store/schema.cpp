#include "store/schema.h"

#include <algorithm>

#include "core/modell.h"
#include "store/rettung.h"

namespace tamrek_store {

namespace {

// Whether this row of the outbox, old or new, is one of those that schema.sql describes.
#define STIMMT(zeile)                                                                                    \
  "(SELECT CASE "                                                                                        \
  "WHEN art IN ('Send', 'SaveDraft', 'TakeBack') THEN nachricht || ziel || nach = '' "                   \
  "AND (art <> 'SaveDraft' OR new_id IS NULL OR done_at IS NOT NULL) "                                   \
  "WHEN art IN ('Move', 'Delete', 'MarkRead', 'Flag', 'SetCategories', 'MarkAnswered', 'DropDraft') "    \
  "THEN nachricht <> '' AND (ziel <> '') = (art = 'Move') AND brief = '' "                               \
  "AND (nach = '' OR art IN ('MarkAnswered', 'DropDraft')) AND (new_id IS NULL OR done_at IS NOT NULL) " \
  "ELSE 1 END FROM (SELECT " zeile ".art, " zeile ".nachricht, " zeile ".ziel, " zeile ".nach, " zeile   \
  ".brief, " zeile ".new_id, " zeile ".done_at))"

// A later change of the schema is a step of its own behind the first. One that adds columns to mail_fts, or
// fills it anew, sets meta "volltext_aufbau" to the largest messages.nr.
constexpr const char* schritte[] = {
#include "schema.inc"
    ,
    // What a job has taken out of the lists goes with it: see umzug.h.
    R"(CREATE TRIGGER outbox_getan AFTER UPDATE OF done_at ON outbox WHEN NEW.done_at IS NOT NULL
       BEGIN
         DELETE FROM messages WHERE account = 'outbox' AND id = NEW.client_token;
         DELETE FROM assist_ergebnis WHERE account = 'outbox' AND id = NEW.client_token;
       END;
       CREATE TRIGGER outbox_weg AFTER DELETE ON outbox
       BEGIN
         DELETE FROM messages WHERE account = 'outbox' AND id = OLD.client_token;
         DELETE FROM assist_ergebnis WHERE account = 'outbox' AND id = OLD.client_token;
       END)",
    // The answer that was prepared for a message goes with the one that it gets, from whichever device.
    R"(CREATE TRIGGER messages_beantwortet AFTER UPDATE OF antwort ON messages
       WHEN OLD.antwort IS NOT NEW.antwort AND NEW.antwort IN ('geantwortet', 'allen')
       BEGIN
         DELETE FROM assist_ergebnis WHERE account = NEW.account AND id = NEW.id AND art = 'entwurf';
       END)",
    "ALTER TABLE assist_ergebnis RENAME COLUMN abdruck TO stand",
    // What schema.sql says of the outbox. A row that was otherwise before may stay so.
    "CREATE TRIGGER outbox_neu_stimmt AFTER INSERT ON outbox WHEN NOT " STIMMT("NEW")
       " BEGIN SELECT RAISE(ABORT, 'no such job'); END;"
       "CREATE TRIGGER outbox_stimmt AFTER UPDATE OF art, nachricht, ziel, done_at, new_id, brief, nach ON outbox "
       "WHEN " STIMMT("OLD") " AND NOT " STIMMT("NEW") " BEGIN SELECT RAISE(ABORT, 'no such job'); END",
    // Lists that others read and write, too.
    R"(ALTER TABLE kontaktordner ADD COLUMN geteilt INTEGER NOT NULL DEFAULT 0;
       ALTER TABLE aufgabenordner ADD COLUMN geteilt INTEGER NOT NULL DEFAULT 0;
       ALTER TABLE notizordner ADD COLUMN geteilt INTEGER NOT NULL DEFAULT 0)",
    "CREATE INDEX messages_termin ON messages (account, anlass_start) WHERE anlass_art = 'termin'",
    // A task may come from a message in another mailbox.
    R"(ALTER TABLE aufgaben ADD COLUMN quelle_konto TEXT NOT NULL DEFAULT '';
       DROP INDEX aufgaben_quelle;
       CREATE INDEX aufgaben_quelle ON aufgaben (quelle_nachricht))",
    "CREATE TABLE outbox_begonnen (client_token TEXT PRIMARY KEY, begonnen INTEGER NOT NULL) WITHOUT ROWID",
    "DROP TABLE IF EXISTS outbox_begonnen"};

constexpr int64_t bekannt = erste_fassung + std::ssize(schritte) - 1;

Result<int64_t> stand(Datenbank& db) {
  return db.one<int64_t>("PRAGMA user_version");
}

// The type of a field's column, and what older rows have in it.
template <class T>
std::string spaltenart(const T& anfang) {
  if constexpr (base::detail::is_optional<T>)
    return std::integral<typename T::value_type> ? "INTEGER" : "TEXT";
  else if constexpr (std::integral<T>)
    return "INTEGER NOT NULL DEFAULT " + std::to_string(anfang);
  else if constexpr (base::NamedEnum<T>)
    return "TEXT NOT NULL DEFAULT '" + std::string(base::text_of(anfang)) + "'";
  else if constexpr (base::detail::is_vector<T>)
    return "TEXT NOT NULL DEFAULT '[]'";
  else
    return "TEXT NOT NULL DEFAULT ''";
}

// Adds the columns of fields that the mail list has gained since.
Result<std::string> fehlende_spalten(Datenbank& db) {
  const auto da = TRY(db.all<std::string>("SELECT name FROM pragma_table_info('messages')"));
  std::string sql;
  const tamrek_core::Listenfelder anfang;
  tamrek_core::Listenfelder::each_field(anfang, [&](std::string_view name, const auto& feld) {
    if (std::ranges::count(da, name) > 0) return;
    sql += "ALTER TABLE messages ADD COLUMN " + std::string(name) + " " + spaltenart(feld) + ";";
  });
  return sql;
}

}  // namespace

Result<void> fassung_pruefen(Datenbank& db) {
  TRY(fassung_verlangen(db, erste_fassung));
  const int64_t vorhanden = TRY(stand(db));
  if (vorhanden > bekannt)
    return std::unexpected(
        StoreError::datenbank("Der Datenbestand stammt aus einer neueren Programmfassung (Stand " +
                              std::to_string(vorhanden) + ", bekannt ist " + std::to_string(bekannt) + ")."));
  // One statement, because another connection may be creating the tables right now.
  if (TRY(db.one<bool>("SELECT user_version = 0 AND EXISTS (SELECT 1 FROM sqlite_schema) "
                       "FROM pragma_user_version")))
    return std::unexpected(StoreError::datenbank("Die Datei gehört zu einem anderen Programm."));
  return {};
}

Result<void> schema_einrichten(Datenbank& db) {
  if (TRY(stand(db)) == bekannt && TRY(fehlende_spalten(db)).empty()) return {};
  return db.transaction([&]() -> Result<void> {
    // Another connection may have been faster, or of a newer program.
    TRY(fassung_pruefen(db));
    const int64_t bisher = TRY(stand(db));
    for (int64_t fassung = std::max(bisher + 1, erste_fassung); fassung <= bekannt; ++fassung)
      TRY(db.script(schritte[fassung - erste_fassung] +
                    ("; PRAGMA user_version = " + std::to_string(fassung))));
    return db.script(TRY(fehlende_spalten(db)));
  });
}

}  // namespace tamrek_store
