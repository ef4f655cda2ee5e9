#include "store/datenbank.h"
#include "store/store.h"

// The queue of texts that wait for their vector.
namespace tamrek_store {

Result<void> Store::enqueue_embedding(std::string_view key, std::string_view account, std::string_view text,
                                      int64_t time) {
  return db_->run(
      "INSERT INTO embed_queue (doc_key, account, text, enqueued_at) VALUES (?1, ?2, ?3, ?4) "
      "ON CONFLICT(doc_key) DO UPDATE SET text = excluded.text, enqueued_at = excluded.enqueued_at, "
      "attempts = 0, last_error = NULL",
      key, account, text, time);
}

Result<std::vector<EinbettAuftrag>> Store::embed_pending(uint32_t n, uint32_t max_attempts) {
  return db_->all<EinbettAuftrag>(
      "SELECT doc_key, account, text, attempts FROM embed_queue WHERE attempts < ?2 "
      "ORDER BY enqueued_at LIMIT ?1",
      n, max_attempts);
}

Result<void> Store::embed_done(std::string_view key) {
  return db_->run("DELETE FROM embed_queue WHERE doc_key = ?1", key);
}

Result<void> Store::embed_cancel(std::string_view key) {
  return embed_done(key);
}

Result<uint32_t> Store::embed_failed(std::string_view key, std::string_view text) {
  const auto versuche = TRY(db_->first<uint32_t>(
      "UPDATE embed_queue SET attempts = attempts + 1, last_error = ?2 WHERE doc_key = ?1 RETURNING attempts",
      key, text));
  if (versuche) return *versuche;
  return std::unexpected(StoreError::datensatz("Einbettung nicht eingereiht: " + std::string(key)));
}

Result<bool> Store::embed_wartet(std::string_view key, std::string_view text) {
  return db_->one<bool>("SELECT EXISTS (SELECT 1 FROM embed_queue WHERE doc_key = ?1 AND text = ?2)", key,
                        text);
}

Result<bool> Store::embed_queued(std::string_view key) {
  return db_->one<bool>("SELECT EXISTS (SELECT 1 FROM embed_queue WHERE doc_key = ?1 AND attempts < ?2)", key,
                        haengt_ab);
}

Result<uint64_t> Store::embed_backlog() {
  return db_->one<uint64_t>("SELECT COUNT(*) FROM embed_queue");
}

Result<std::vector<EinbettKopf>> Store::embed_koepfe(std::string_view after, uint32_t n) {
  return db_->all<EinbettKopf>(
      "SELECT doc_key, substr(text, 1, instr(text || char(10), char(10)) - 1) FROM embed_queue "
      "WHERE doc_key > ?1 ORDER BY doc_key LIMIT ?2",
      after, n);
}

}  // namespace tamrek_store
