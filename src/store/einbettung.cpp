#include "store/einbettung.h"
#include "core/texte.h"
#include "store/datenbank.h"
#include "store/loeschen.h"
#include "store/postausgang.h"

// The queue of messages that wait for their vector. It holds no texts: they would take as much room as the
// mail.
namespace tamrek_store {

Result<void> enqueue_embedding(Store& store, std::string_view key, std::string_view account, int64_t time) {
  return store.db().run(
      "INSERT INTO embed_queue (doc_key, account, text, enqueued_at) VALUES (?1, ?2, '', ?3) "
      "ON CONFLICT(doc_key) DO UPDATE SET enqueued_at = excluded.enqueued_at, attempts = 0, last_error = "
      "NULL",
      key, account, time);
}

#define WARTENDE                                                                         \
  "SELECT doc_key, q.account, subject, body_text FROM embed_queue q JOIN messages m ON " \
  "m.account = q.account AND m.id = substr(q.doc_key, length(q.account) + 2) "

static void read_row(Row& row, EinbettAuftrag& auftrag) {
  std::string betreff;
  std::optional<std::string> inhalt;
  row.read(auftrag.key, auftrag.account, betreff, inhalt);
  auftrag.text = tamrek_core::text_zum_einbetten(betreff, inhalt, max_einbetten);
}

Result<std::vector<EinbettAuftrag>> embed_pending(Store& store, uint32_t n) {
  return store.db().all<EinbettAuftrag>(
      WARTENDE "WHERE attempts < ?2 AND q.account NOT IN (SELECT account FROM " ENTFERNTE_KONTEN
               ") ORDER BY enqueued_at LIMIT ?1",
      n, haengt_ab);
}

Result<void> embed_done(Store& store, std::string_view key) {
  return store.db().run("DELETE FROM embed_queue WHERE doc_key = ?1", key);
}

Result<uint32_t> embed_failed(Store& store, std::string_view key, std::string_view text) {
  const auto versuche = TRY(store.db().first<uint32_t>(
      "UPDATE embed_queue SET attempts = attempts + 1, last_error = ?2 WHERE doc_key = ?1 RETURNING attempts",
      key, text));
  if (versuche) return *versuche;
  return std::unexpected(StoreError::datensatz("Einbettung nicht eingereiht: " + std::string(key)));
}

Result<bool> embed_wartet(Store& store, std::string_view key, std::string_view text) {
  const auto wartend = TRY(store.db().first<EinbettAuftrag>(WARTENDE "WHERE doc_key = ?1", key));
  return wartend && wartend->text == text;
}

Result<bool> embed_queued(Store& store, std::string_view key) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM embed_queue WHERE doc_key = ?1 AND attempts < ?2)", key, haengt_ab);
}

Result<uint64_t> embed_backlog(Store& store) {
  return store.db().one<uint64_t>("SELECT COUNT(*) FROM embed_queue");
}

}  // namespace tamrek_store
