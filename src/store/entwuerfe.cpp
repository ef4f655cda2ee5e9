#include "base/bytes.h"
#include "core/texte.h"
#include "store/datenbank.h"
#include "store/store.h"

// Drafts of which there is a newer version, and those that only this computer has so far. Such a draft lies
// among the messages with the mark of its job for an id.
namespace tamrek_store {

namespace {

// "ersetzt-<the draft>-<the job that takes its place>": both find the job that takes the old draft away.
std::string ersatzanfang(std::string_view account, std::string_view id) {
  return "ersetzt-" + base::fnv1a_hex(tamrek_core::doc_key(account, id)) + "-";
}

}  // namespace

Result<void> Store::entwurf_ersetzen(std::string_view account, std::string_view id, std::string_view nach,
                                     std::string_view auftrag, int64_t now) {
  TRY(enqueue(ersatzanfang(account, id) + std::string(nach), account, auftrag, now));
  return delete_message(account, id);
}

Result<std::optional<std::string>> Store::ersetzt_durch(std::string_view account, std::string_view id) {
  const std::string anfang = ersatzanfang(account, id);
  auto nach = TRY(db_->first<std::string>(
      "SELECT substr(client_token, length(?1) + 1) FROM outbox "
      "WHERE client_token >= ?1 AND client_token < ?1 || 'z' ORDER BY rowid DESC LIMIT 1",
      anfang));
  if (nach || nur_hier(id)) return nach;
  // It may have been replaced while only this computer had it.
  const auto marke =
      TRY(db_->first<std::string>("SELECT client_token FROM outbox WHERE client_token GLOB 'qd-entwurf-*' "
                                  "AND account = ?1 AND new_id = ?2",
                                  account, id));
  if (marke) return ersetzt_durch(account, *marke);
  return std::nullopt;
}

std::string_view Store::ersatz_fuer(std::string_view auftrag) {
  return auftrag.substr(ersatzanfang("", "").size());
}

Result<std::optional<ErsetzterEntwurf>> Store::ersatz_aufheben(std::string_view nach) {
  std::optional<ErsetzterEntwurf> alter;
  if (!nach.starts_with("qd-")) return alter;  // no letter
  TRY(gebuendelt([&]() -> Result<void> {
    alter = TRY(db_->first<ErsetzterEntwurf>(
        "SELECT account, payload ->> '$.DropDraft.id' FROM outbox WHERE client_token GLOB 'ersetzt-*' "
        "AND substr(client_token, 26) = ?1 AND done_at IS NULL",
        nach));
    // What only this computer had was written on and sent, perhaps: then the older one doesn't count again.
    const auto danach = TRY(db_->first<std::string>(
        "SELECT substr(client_token, 26) FROM outbox WHERE client_token GLOB 'ersetzt-*' "
        "AND payload ->> '$.DropDraft.id' = ?1 AND done_at IS NULL",
        nach));
    if (danach) alter.reset();
    TRY(
        db_->run("UPDATE outbox SET client_token = substr(client_token, 1, 25) || ?2 WHERE client_token GLOB "
                 "'ersetzt-*' AND substr(client_token, 26) = ?1 AND ?2 IS NOT NULL",
                 nach, danach));
    TRY(db_->run("DELETE FROM outbox WHERE client_token GLOB 'ersetzt-*' AND substr(client_token, 26) = ?1",
                 nach));
    TRY(
        db_->run("DELETE FROM outbox WHERE done_at IS NULL AND client_token NOT GLOB 'qd-*' "
                 "AND instr(payload, '\"id\":' || json_quote(?1)) > 0",
                 nach));
    return db_->run("DELETE FROM messages WHERE account IN (SELECT id FROM accounts) AND id = ?1", nach);
  }));
  return alter;
}

bool Store::nur_hier(std::string_view id) {
  return id.starts_with("qd-entwurf-");
}

Result<void> Store::entwurf_angekommen(std::string_view account, std::string_view marke,
                                       const std::optional<ItemId>& id) {
  if (!id) return delete_message(account, marke);
  return gebuendelt([&]() -> Result<void> {
    TRY(nachricht_umziehen(account, marke, *id));
    // Whoever looks for it by its text finds it under the new id.
    if (TRY(db_->changed("UPDATE OR IGNORE messages SET id = ?3 WHERE account = ?1 AND id = ?2", account,
                         marke, *id)))
      TRY(db_->run("INSERT INTO textindex_offen (account, id) VALUES (?1, ?2), (?1, ?3)", account, marke,
                   *id));
    TRY(delete_message(account, marke));  // a sync was quicker
    return db_->run(
        "UPDATE outbox SET payload = replace(payload, '\"id\":' || json_quote(?2), '\"id\":' || "
        "json_quote(?3)) "
        "WHERE done_at IS NULL AND account = ?1 AND client_token NOT GLOB 'qd-*'",
        account, marke, *id);
  });
}

}  // namespace tamrek_store
