#include "store/datenbank.h"
#include "store/spalten.h"
#include "store/store.h"

// Full-text search over the stored messages.
namespace tamrek_store {

namespace {

// What the user typed as a search expression: all words, longer ones also as beginnings. Quoted words cannot
// be taken for operators. Empty when there is nothing to search for.
std::string suchausdruck(std::string_view query, bool nur_betreff) {
  std::string ausdruck;
  for (size_t i = 0; i < query.size();) {
    const size_t anfang = i;
    size_t ende = i, zeichen = 0;
    while (i < query.size() && base::is_alnum(base::next_char(query, i))) {
      ende = i;
      ++zeichen;
    }
    if (!zeichen) continue;
    if (!ausdruck.empty()) ausdruck += " AND ";
    ausdruck += '"';
    ausdruck += query.substr(anfang, ende - anfang);
    ausdruck += zeichen > 2 ? "\"*" : "\"";
  }
  return nur_betreff && !ausdruck.empty() ? "subject:(" + ausdruck + ")" : ausdruck;
}

// A common word is in most of a hundred thousand messages. So their rows, which are slow to reach, are only
// looked at for filters that need them: what must not be found is told by an index, and everything shown is
// read for the chosen few alone.
//
// Mail in the trash and in the junk folder is never found.
#define GEFUNDEN                                                                                             \
  " FROM mail_fts WHERE mail_fts MATCH ?1 AND mail_fts.rowid NOT IN ("                                       \
  "SELECT nr FROM messages WHERE account IN (WITH RECURSIVE konten(id) AS (SELECT MIN(account) FROM "        \
  "messages "                                                                                                \
  "WHERE ?2 <> '' UNION ALL SELECT (SELECT MIN(account) FROM messages WHERE account > konten.id) FROM "      \
  "konten "                                                                                                  \
  "WHERE id IS NOT NULL) SELECT id FROM konten WHERE id <> ?2) "                                             \
  "UNION ALL SELECT m.nr FROM folders f CROSS JOIN messages m ON m.account = f.account AND m.folder = f.id " \
  "WHERE f.role IN ('trash', 'junk')) "                                                                      \
  "AND (?3 = '' OR mail_fts.rowid IN (SELECT nr FROM messages WHERE account = ?2 AND folder = ?3 "           \
  "UNION ALL SELECT nr FROM messages WHERE ?2 = '' AND folder = ?3)) "                                       \
  "AND (?4 IS NULL AND ?5 IS NULL AND ?6 = 0 AND ?7 = '' OR EXISTS (SELECT 1 FROM messages m "               \
  "WHERE m.nr = mail_fts.rowid AND (?4 IS NULL OR m.received_at >= ?4) AND (?5 IS NULL OR m.received_at < "  \
  "?5) "                                                                                                     \
  "AND (?6 = 0 OR m.has_attachments = 1) AND (?7 = '' OR m.from_email = ?7))) "

#define RANG "bm25(mail_fts, 10, 4, 4, 4, 1)"

// `auswahl` names the messages to show. The plus keeps SQLite from searching again for each of them.
#define TREFFERZEILEN(auswahl)                                                                        \
  "SELECT m.account, m.id, m.folder, COALESCE(f.name, ''), m.subject, m.from_name, "                  \
  "m.from_email, m.received_at, m.is_read, snippet(mail_fts, -1, char(14), char(15), '…', 12), " RANG \
  ", m.anlass_art, m.anlass_start, m.anlass_ende, m.anlass_ort, "                                     \
  "m.einladung_art, m.einladung_zusage, m.has_attachments "                                           \
  "FROM mail_fts CROSS JOIN messages m ON m.nr = mail_fts.rowid "                                     \
  "LEFT JOIN folders f ON f.account = m.account AND f.id = m.folder "                                 \
  "WHERE mail_fts MATCH ?1 AND +mail_fts.rowid IN (" auswahl ") ORDER BY m.received_at DESC, m.id"

}  // namespace

void read_row(Row& row, Suchtreffer& treffer) {
  row.read(treffer.account, treffer.id, treffer.folder, treffer.folder_name, treffer.subject,
           treffer.from_name, treffer.from_email, treffer.received_at, treffer.is_read, treffer.auszug,
           treffer.rang, treffer.anlass, treffer.has_attachments);
}

Result<std::vector<Suchtreffer>> Store::volltext_suchen(std::string_view query, std::string_view account,
                                                        std::string_view folder, const Suchfilter& filter,
                                                        uint32_t grenze, bool newest_first) {
  const std::string ausdruck = suchausdruck(query, filter.nur_betreff);
  if (ausdruck.empty()) return {};
  // Some more than asked for, so that among equally good ones the newest can be chosen.
  return db_->all<Suchtreffer>(
      newest_first
          ? Sql(TREFFERZEILEN("SELECT m.nr FROM (SELECT nr FROM messages INDEXED BY messages_zeit "
                              "WHERE account >= '' AND +nr IN (SELECT rowid" GEFUNDEN
                              ") ORDER BY received_at DESC LIMIT ?8 + 200) neueste "
                              "CROSS JOIN messages m ON m.nr = neueste.nr "
                              "ORDER BY m.received_at DESC, m.id LIMIT ?8"))
          : Sql(TREFFERZEILEN("SELECT m.nr FROM (SELECT rowid AS nr, " RANG " AS rang" GEFUNDEN
                              "ORDER BY rang LIMIT ?8 + 200) beste CROSS JOIN messages m ON m.nr = beste.nr "
                              "ORDER BY beste.rang, m.received_at DESC, m.id LIMIT ?8")),
      ausdruck, account, folder, filter.von_ms, filter.bis_ms, filter.nur_anhang, filter.von_adresse, grenze);
}

Result<uint64_t> Store::volltext_zaehlen(std::string_view query, std::string_view account,
                                         std::string_view folder, const Suchfilter& filter) {
  const std::string ausdruck = suchausdruck(query, filter.nur_betreff);
  if (ausdruck.empty()) return 0;
  return db_->one<uint64_t>("SELECT COUNT(*)" GEFUNDEN, ausdruck, account, folder, filter.von_ms,
                            filter.bis_ms, filter.nur_anhang, filter.von_adresse);
}

// Meta "volltext_aufbau" is the mark of a back-fill: messages numbered up to it are not in the full-text
// table yet. The triggers follow the same rule, since removing a row that is not there would damage the
// table.

#define MARKE "COALESCE((SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'volltext_aufbau'), 0)"

Result<uint64_t> Store::volltext_offen() {
  return db_->one<uint64_t>("SELECT COUNT(*) FROM messages WHERE nr <= " MARKE);
}

Result<uint64_t> Store::volltext_aufbau_schritt(uint32_t batch) {
  if (batch == 0 || TRY(volltext_offen()) == 0) return 0;
  return db_->transaction([&]() -> Result<uint64_t> {
    const auto marke = TRY(db_->one<int64_t>("SELECT " MARKE));
    const auto unten = TRY(db_->one<std::optional<int64_t>>(  // newest first: they are searched most
        "SELECT MIN(nr) FROM (SELECT nr FROM messages WHERE nr <= ?1 ORDER BY nr DESC LIMIT ?2)", marke,
        batch));
    if (unten)
      TRY(
          db_->run("INSERT INTO mail_fts (rowid, subject, from_name, from_email, empfaenger, body_text) "
                   "SELECT nr, subject, from_name, from_email, empfaenger, body_text FROM messages "
                   "WHERE nr BETWEEN ?1 AND ?2",
                   *unten, marke));
    TRY(set_meta("volltext_aufbau", std::to_string(unten ? *unten - 1 : 0)));
    const uint64_t offen = TRY(volltext_offen());
    if (offen == 0) TRY(set_meta("volltext_aufbau", "0"));
    return offen;
  });
}

}  // namespace tamrek_store
