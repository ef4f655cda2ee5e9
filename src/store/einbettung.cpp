#include "store/einbettung.h"
#include "core/texte.h"
#include "store/datenbank.h"
#include "store/loeschen.h"
#include "store/postausgang.h"

// The queue of texts that wait for their vector.
namespace tamrek_store {

Result<void> enqueue_embedding(Store& store, std::string_view key, std::string_view account,
                               std::string_view text, int64_t time) {
  return store.db().run(
      "INSERT INTO embed_queue (doc_key, account, text, enqueued_at) VALUES (?1, ?2, ?3, ?4) "
      "ON CONFLICT(doc_key) DO UPDATE SET text = excluded.text, enqueued_at = excluded.enqueued_at, "
      "attempts = 0, last_error = NULL",
      key, account, text, time);
}

namespace {

// An entry without a text stands for its message's: a copy would take as much room as the message.
#define MIT_NACHRICHT                                           \
  "FROM embed_queue q LEFT JOIN messages m ON q.text = '' AND " \
  "m.account = q.account AND m.id = substr(q.doc_key, length(q.account) + 2) "

struct Wartend {
  EinbettAuftrag auftrag;
  std::optional<std::string> betreff, inhalt;  // of the message
};
void read_row(Row& row, Wartend& wartend) {
  row.read(wartend.auftrag, wartend.betreff, wartend.inhalt);
  if (wartend.betreff)
    wartend.auftrag.text = tamrek_core::text_zum_einbetten(*wartend.betreff, wartend.inhalt, max_einbetten);
}

}  // namespace

Result<std::vector<EinbettAuftrag>> embed_pending(Store& store, uint32_t n, uint32_t max_attempts) {
  std::vector<EinbettAuftrag> auftraege;
  for (Wartend& wartend : TRY(store.db().all<Wartend>(
           "SELECT doc_key, q.account, text, attempts, subject, body_text " MIT_NACHRICHT
           "WHERE attempts < ?2 AND (text <> '' OR m.id IS NOT NULL) "
           "AND q.account NOT IN (SELECT account FROM " ENTFERNTE_KONTEN ") "
           "ORDER BY enqueued_at LIMIT ?1",
           n, max_attempts)))
    auftraege.push_back(std::move(wartend.auftrag));
  return auftraege;
}

Result<void> embed_done(Store& store, std::string_view key) {
  return store.db().run("DELETE FROM embed_queue WHERE doc_key = ?1", key);
}

Result<void> embed_cancel(Store& store, std::string_view key) {
  return embed_done(store, key);
}

Result<uint32_t> embed_failed(Store& store, std::string_view key, std::string_view text) {
  const auto versuche = TRY(store.db().first<uint32_t>(
      "UPDATE embed_queue SET attempts = attempts + 1, last_error = ?2 WHERE doc_key = ?1 RETURNING attempts",
      key, text));
  if (versuche) return *versuche;
  return std::unexpected(StoreError::datensatz("Einbettung nicht eingereiht: " + std::string(key)));
}

Result<bool> embed_wartet(Store& store, std::string_view key, std::string_view text) {
  const auto wartend = TRY(store.db().first<Wartend>(
      "SELECT doc_key, q.account, text, attempts, subject, body_text " MIT_NACHRICHT "WHERE doc_key = ?1",
      key));
  return wartend && wartend->auftrag.text == text;
}

Result<bool> embed_queued(Store& store, std::string_view key) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM embed_queue WHERE doc_key = ?1 AND attempts < ?2)", key, haengt_ab);
}

Result<uint64_t> embed_backlog(Store& store) {
  return store.db().one<uint64_t>("SELECT COUNT(*) FROM embed_queue");
}

}  // namespace tamrek_store
