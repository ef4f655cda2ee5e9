#include "store/datenbank.h"
#include "store/loeschen.h"
#include "store/protokoll.h"
#include "store/suche.h"
#include "store/textindex.h"

// What deleted mail leaves in the file: its words in the full-text table, until the parts of that are merged,
// and free pages. All of it goes in small steps, for others want to write meanwhile.
namespace tamrek_store {
namespace {

Result<void> volltext_bereinigen(Store& store, Datenbank& db) {
  // A few messages are entered anew more quickly than the words of a large mailbox are sorted out.
  const bool erledigt = TRY(db.transaction([&]() -> Result<bool> {
    if (TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM messages LIMIT 1 OFFSET 500)")) ||
        TRY(volltext_offen(store)) > 0)
      return false;
    TRY(db.run("INSERT INTO mail_fts (mail_fts) VALUES ('rebuild')"));
    return true;
  }));
  if (erledigt) return {};
  return woerter_aussortieren(db);
}

}  // namespace

Result<void> woerter_aussortieren(Datenbank& db) {
  // A page that is written may take hundreds of those in which most is deleted, and the first step reads
  // something of them all.
  constexpr uint32_t seiten = 16;
  return schrittweise(db, seiten, [&](uint32_t hoechstens) -> Result<bool> {
    const auto vorher = TRY(db.one<int64_t>("SELECT total_changes()"));
    TRY(db.run("INSERT INTO mail_fts (mail_fts, rank) VALUES ('merge', -?1)", hoechstens));
    return TRY(db.one<int64_t>("SELECT total_changes()")) - vorher > 1;
  });
}

Result<void> Store::fuer_das_entfernen() {
  TRY(fuer_grosse_mengen());
  // Deleted rows are overwritten. Free pages needn't be, for they leave the file, and that spares a slow disk
  // hundreds of megabytes.
  return db_->einstellen("PRAGMA secure_delete = FAST");
}

Result<void> Store::spuren_tilgen() {
  TRY(schrittweise(*db_, 5000, [&](uint32_t zeilen) -> Result<bool> {
    return TRY(db_->changed("DELETE FROM textindex_offen WHERE lauf IN (SELECT lauf FROM textindex_offen "
                            "WHERE account IN (SELECT account FROM " ENTFERNTE_KONTEN ") LIMIT ?1)",
                            zeilen)) == zeilen;
  }));
  TRY(volltext_bereinigen(*this, *db_));
  return schrittweise(*db_, 1, [&](uint32_t) -> Result<bool> {
    TRY(db_->run("PRAGMA incremental_vacuum(200)"));
    return TRY(db_->one<int64_t>("PRAGMA freelist_count")) > 0;
  });
}

Result<void> Store::protokoll_leeren() {
  const auto lock = db_->protokoll().fuer_sich();
  // While others go on writing; then what they have written meanwhile. Little is left to keep them from it.
  for (int i = 0; i < 3; ++i) TRY(db_->run("PRAGMA wal_checkpoint(PASSIVE)"));
  // A long read keeps the rest until the program ends, but no other connection from writing.
  TRY(db_->einstellen("PRAGMA busy_timeout = 100"));
  return db_->run("PRAGMA wal_checkpoint(TRUNCATE)");
}

}  // namespace tamrek_store
