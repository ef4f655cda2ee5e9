#include "store/assistent.h"
#include "base/bytes.h"
#include "store/datenbank.h"

// What the assistant found out about messages, and what language models used.
namespace tamrek_store {

// The messages of folder ?2 without a result of the kind ?3.
#define OFFENE                                                                    \
  "FROM messages m WHERE m.account = ?1 AND m.folder = ?2 AND NOT EXISTS "        \
  "(SELECT 1 FROM assist_ergebnis a WHERE a.account = m.account AND a.id = m.id " \
  "AND a.art = ?3)"

std::string text_abdruck(std::string_view text) {
  return base::fnv1a_hex(text);
}

Result<void> assist_ablegen(Store& store, std::string_view account, std::string_view id,
                            std::string_view abdruck, const AssistAblage& ergebnis) {
  return store.db().run(
      "INSERT INTO assist_ergebnis (account, id, stand, art, inhalt, modell, wann_ms) "
      "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7) ON CONFLICT(account, id, art) DO UPDATE SET "
      "stand = excluded.stand, inhalt = excluded.inhalt, modell = excluded.modell, "
      "wann_ms = excluded.wann_ms",
      account, id, abdruck, ergebnis);
}

Result<void> assist_weglegen(Store& store, std::string_view marke, std::string_view art) {
  return store.db().run(
      "UPDATE assist_ergebnis SET account = 'outbox', id = ?1 WHERE (account, id) IN (SELECT account, "
      "nachricht FROM outbox WHERE client_token = ?1) AND art = ?2",
      marke, art);
}
Result<void> assist_zurueckholen(Store& store, std::string_view marke) {
  return store.db().run(
      "UPDATE OR IGNORE assist_ergebnis SET account = o.account, id = o.nachricht FROM outbox o "
      "WHERE o.client_token = ?1 AND assist_ergebnis.account = 'outbox' AND assist_ergebnis.id = ?1",
      marke);
}

Result<std::optional<AssistAblage>> assist_lesen(Store& store, std::string_view account, std::string_view id,
                                                 std::string_view art, std::string_view abdruck) {
  return store.db().first<AssistAblage>(
      "SELECT art, inhalt, modell, wann_ms FROM assist_ergebnis "
      "WHERE account = ?1 AND id = ?2 AND art = ?3 AND stand = ?4",
      account, id, art, abdruck);
}

Result<std::vector<AssistAblage>> assist_alles(Store& store, std::string_view account, std::string_view id) {
  return store.db().all<AssistAblage>(
      "SELECT art, inhalt, modell, wann_ms FROM assist_ergebnis WHERE account = ?1 AND id = ?2 ORDER BY art",
      account, id);
}

Result<std::vector<ItemId>> assist_nachrichten(Store& store, std::string_view account,
                                               std::string_view folder, std::string_view art) {
  // 'vorpruefung' marks messages that were passed over without asking a model.
  return store.db().all<ItemId>(
      // Few messages have results, so these come first.
      "SELECT m.id FROM assist_ergebnis a CROSS JOIN messages m ON m.account = a.account AND m.id = a.id "
      "WHERE a.account = ?1 AND m.folder = ?2 AND a.art = ?3 AND a.modell <> 'vorpruefung'",
      account, folder, art);
}

Result<std::vector<ItemId>> assist_offen(Store& store, std::string_view account, std::string_view folder,
                                         std::string_view art, uint32_t n) {
  return store.db().all<ItemId>("SELECT m.id " OFFENE " ORDER BY m.is_read ASC, m.received_at DESC LIMIT ?4",
                                account, folder, art, n);
}

Result<uint64_t> assist_offen_anzahl(Store& store, std::string_view account, std::string_view folder,
                                     std::string_view art) {
  return store.db().one<uint64_t>("SELECT COUNT(*) " OFFENE, account, folder, art);
}

Result<std::vector<AssistInhalt>> assist_inhalte(Store& store, std::string_view account,
                                                 std::string_view folder, std::string_view art) {
  return store.db().all<AssistInhalt>(
      "SELECT m.id, a.inhalt FROM assist_ergebnis a "
      "CROSS JOIN messages m ON m.account = a.account AND m.id = a.id "
      "WHERE a.account = ?1 AND m.folder = ?2 AND a.art = ?3 AND a.modell <> 'vorpruefung'",
      account, folder, art);
}

Result<uint64_t> assist_verwaiste_ausmisten(Store& store) {
  return store.db().changed(
      "DELETE FROM assist_ergebnis WHERE account <> 'outbox' AND NOT EXISTS (SELECT 1 FROM messages m "
      "WHERE m.account = assist_ergebnis.account AND m.id = assist_ergebnis.id)");
}

Result<void> verbrauch_eintragen(Store& store, const Modellanfrage& anfrage) {
  return store.db().run(
      "INSERT INTO llm_verbrauch (konto, anlass, modell, eingabe_token, ausgabe_token, geschaetzt, wann_ms) "
      "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
      anfrage);
}

Result<VerbrauchSumme> verbrauch_summe(Store& store, int64_t since) {
  return store.db().one<VerbrauchSumme>(
      "SELECT COALESCE(SUM(eingabe_token), 0), COALESCE(SUM(ausgabe_token), 0), COUNT(*), "
      "COALESCE(MAX(geschaetzt), 0) FROM llm_verbrauch WHERE wann_ms >= ?1",
      since);
}

Result<std::vector<VerbrauchZeile>> verbrauch_seit(Store& store, int64_t since) {
  return store.db().all<VerbrauchZeile>(
      "SELECT konto, anlass, SUM(eingabe_token), SUM(ausgabe_token), COUNT(*), MAX(geschaetzt) "
      "FROM llm_verbrauch "
      "WHERE wann_ms >= ?1 GROUP BY konto, anlass "
      "ORDER BY SUM(eingabe_token) + SUM(ausgabe_token) DESC, konto, anlass",
      since);
}

}  // namespace tamrek_store
