#include <set>

#include "base/sperre.h"
#include "store/datenbank.h"
#include "store/store.h"

// The outbox. A job is open while done_at is NULL. The latest finished rows stay, so that a
// job that is queued or carried out a second time is recognised as done.
namespace tamrek_store {

namespace {

// The jobs that the provider is busy with. Not in the file: when the process ends, they are open again.
base::Sperre<std::set<std::string, std::less<>>>& unterwegs() {
  static auto& marken = *new base::Sperre<std::set<std::string, std::less<>>>;  // outlives all threads
  return marken;
}

struct Unterwegs {
  std::string marke;
  ~Unterwegs() { unterwegs().lock_trotzdem()->erase(marke); }
};

}  // namespace

Result<bool> Store::enqueue(std::string_view client_token, std::string_view account, std::string_view payload,
                            int64_t created_at) {
  return TRY(db_->changed("INSERT OR IGNORE INTO outbox (client_token, account, payload, created_at) "
                          "VALUES (?1, ?2, ?3, ?4)",
                          client_token, account, payload, created_at)) > 0;
}

Result<bool> Store::outbox_kennt(std::string_view ende) {
  return db_->one<bool>("SELECT EXISTS (SELECT 1 FROM outbox WHERE substr(client_token, -length(?1)) = ?1)",
                        ende);
}

Result<std::vector<Auftrag>> Store::pending(std::string_view account, uint32_t n) {
  // Stuck jobs come last, so that they cannot keep newer mail from being sent.
  return db_->all<Auftrag>(
      "SELECT client_token, account, attempts FROM outbox WHERE done_at IS NULL AND account = ?1 "
      "ORDER BY attempts >= ?3, created_at, rowid LIMIT ?2",
      account, n, haengt_ab);
}

Result<std::optional<std::string>> Store::outbox_inhalt(std::string_view client_token) {
  return db_->first<std::string>("SELECT payload FROM outbox WHERE client_token = ?1 AND done_at IS NULL",
                                 client_token);
}

Result<void> Store::mark_done_mit_kennung(std::string_view client_token, int64_t time,
                                          const std::optional<ItemId>& new_id) {
  // Nothing reads the payload of a finished job; it holds every attachment sent. Of a message that got
  // another id the old one stays.
  TRY(
      db_->run("UPDATE outbox SET done_at = ?2, last_error = NULL, new_id = ?3, payload = "
               "CASE WHEN ?3 IS NOT NULL AND client_token NOT GLOB 'qd-*' AND json_valid(payload) THEN "
               "COALESCE(payload ->> '$.Move.id', payload ->> '$.Delete.id', '') "
               "ELSE '' END WHERE client_token = ?1",
               client_token, time, new_id));
  return db_->run(
      "DELETE FROM outbox WHERE rowid <= (SELECT MAX(rowid) FROM outbox) - 1000 AND done_at IS NOT NULL");
}

Result<ItemId> Store::heutige_kennung(std::string_view account, std::string_view id) {
  ItemId heute(id);
  for (int umzuege = 0; umzuege < 20; ++umzuege) {
    if (TRY(db_->one<bool>("SELECT EXISTS (SELECT 1 FROM messages WHERE account = ?1 AND id = ?2)", account,
                           heute)))
      return heute;
    auto naechste = TRY(db_->first<ItemId>(
        "SELECT new_id FROM outbox WHERE client_token NOT GLOB 'qd-*' AND account = ?1 AND payload = ?2 "
        "AND new_id <> payload ORDER BY rowid DESC LIMIT 1",
        account, heute));
    // Of a draft the newest version is asked for.
    if (!naechste) naechste = TRY(ersetzt_durch(account, heute));
    if (naechste && naechste->starts_with("qd-") && !nur_hier(*naechste)) break;  // it was sent
    if (!naechste && nur_hier(heute))
      if (auto stand = TRY(outbox_stand_von(heute))) naechste = std::move(stand->new_id);
    if (!naechste) break;
    heute = std::move(*naechste);
  }
  return heute;
}

Result<void> Store::outbox_ueberholte_abschliessen(std::string_view client_token, std::string_view art,
                                                   std::string_view message, int64_t time) {
  return db_->run(
      "UPDATE outbox SET done_at = ?4, last_error = NULL, payload = '' FROM "
      "(SELECT rowid AS nummer, account AS konto, created_at AS zeit FROM outbox WHERE client_token = ?1) "
      "WHERE done_at IS NULL AND account = konto AND (created_at, outbox.rowid) < (zeit, nummer) "
      "AND client_token NOT GLOB 'qd-*' "
      "AND CASE WHEN json_valid(payload) THEN json_extract(payload, '$.' || ?2 || '.id') END = ?3",
      client_token, art, message, time);
}

Result<uint32_t> Store::mark_failed(std::string_view client_token, std::string_view text) {
  // None when the user discarded the job meanwhile.
  return TRY(db_->first<uint32_t>("UPDATE outbox SET attempts = attempts + 1, last_error = ?2 "
                                  "WHERE client_token = ?1 RETURNING attempts",
                                  client_token, text))
      .value_or(0);
}

Result<void> Store::mark_dead(std::string_view client_token, std::string_view text, uint32_t attempts) {
  return db_->run("UPDATE outbox SET attempts = ?3, last_error = ?2 WHERE client_token = ?1", client_token,
                  text, attempts);
}

Result<std::vector<OffenerAuftrag>> Store::outbox_offen(std::string_view account) {
  return db_->all<OffenerAuftrag>(
      "SELECT client_token, substr(payload, 1, ?2), attempts, last_error, created_at FROM outbox "
      "WHERE done_at IS NULL AND account = ?1 ORDER BY created_at, rowid",
      account, anfang);
}

Result<std::vector<std::string>> Store::outbox_aenderungen(std::string_view account) {
  // Outgoing mail is told by its mark: looking into the payload would read all attachments, for every page of
  // a sync.
  return db_->all<std::string>(
      "SELECT payload FROM outbox WHERE done_at IS NULL AND account = ?1 AND attempts < ?2 "
      "AND client_token NOT GLOB 'qd-*' ORDER BY created_at, rowid",
      account, haengt_ab);
}

Result<uint64_t> Store::ungesendet(std::string_view account) {
  return db_->one<uint64_t>(
      "SELECT COUNT(*) FROM outbox WHERE done_at IS NULL AND account = ?1 AND client_token GLOB 'qd-*'",
      account);
}

Result<OutboxStand> Store::outbox_stand(uint32_t schwelle) {
  return db_->one<OutboxStand>(
      "SELECT COUNT(*), COALESCE(SUM(attempts >= ?1), 0) FROM outbox "
      "WHERE done_at IS NULL AND NOT (client_token GLOB 'ersetzt-*' AND attempts = 0)",
      schwelle);
}

Result<std::optional<AuftragStand>> Store::outbox_stand_von(std::string_view client_token) {
  return db_->first<AuftragStand>("SELECT done_at IS NOT NULL, new_id FROM outbox WHERE client_token = ?1",
                                  client_token);
}

Result<void> Store::outbox_verwerfen(std::string_view client_token) {
  return db_->run("DELETE FROM outbox WHERE client_token = ?1", client_token);
}

Result<std::shared_ptr<void>> Store::outbox_beginnen(std::string_view client_token) {
  auto marken = unterwegs().lock_trotzdem();
  const auto stand = TRY(outbox_stand_von(client_token));
  if (!stand || stand->erledigt || !marken->emplace(client_token).second) return nullptr;
  return std::make_shared<Unterwegs>(std::string(client_token));
}

Result<bool> Store::outbox_verwerfen_falls_offen(std::string_view client_token) {
  const auto marken = unterwegs().lock_trotzdem();
  if (marken->contains(client_token)) return false;
  // That a draft was sent stays known.
  if (client_token.starts_with("ersetzt-"))
    return TRY(db_->changed(
               "UPDATE outbox SET done_at = ?2, payload = '' WHERE client_token = ?1 AND done_at IS NULL",
               client_token, uhr_())) > 0;
  return TRY(db_->changed("DELETE FROM outbox WHERE client_token = ?1 AND done_at IS NULL", client_token)) >
         0;
}

Result<void> Store::outbox_zuruecksetzen(std::string_view client_token) {
  return db_->run("UPDATE outbox SET attempts = 0, last_error = NULL WHERE client_token = ?1", client_token);
}

}  // namespace tamrek_store
