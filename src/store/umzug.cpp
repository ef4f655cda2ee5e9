#include "store/datenbank.h"
#include "store/store.h"

// Messages that the user has moved and the provider hasn't yet. They stand where they go. The open job notes
// where its message stood before; of several, each notes where the one before it leads, so that any can be
// taken out.
namespace tamrek_store {

namespace {

struct Umzug {
  AccountId account;
  ItemId nachricht;
  FolderId herkunft, ziel;
  FIELDS(account, nachricht, herkunft, ziel)
};

Result<std::optional<Umzug>> umzug(Datenbank& db, std::string_view client_token) {
  return db.first<Umzug>(
      "SELECT account, nachricht, herkunft, ziel FROM outbox WHERE client_token = ?1 AND art = 'Move'",
      client_token);
}

struct Spaeterer {
  std::string client_token;
  FolderId herkunft;
  FIELDS(client_token, herkunft)
};

// The next job that moves the same message on.
Result<std::optional<Spaeterer>> danach(Datenbank& db, std::string_view client_token) {
  return db.first<Spaeterer>(
      "SELECT o.client_token, o.herkunft FROM outbox o JOIN outbox dieser ON dieser.client_token = ?1 "
      "WHERE o.account = dieser.account AND o.nachricht = dieser.nachricht AND o.art = 'Move' "
      "AND o.done_at IS NULL AND o.attempts < ?2 "
      "AND (o.created_at, o.rowid) > (dieser.created_at, dieser.rowid) ORDER BY o.created_at, o.rowid LIMIT "
      "1",
      client_token, Store::haengt_ab);
}

Result<void> herkunft_setzen(Datenbank& db, std::string_view client_token, std::string_view ordner) {
  return db.run("UPDATE outbox SET herkunft = ?2 WHERE client_token = ?1", client_token, ordner);
}

Result<void> ordner_setzen(Datenbank& db, const Umzug& umzug, std::string_view ordner) {
  return db.run("UPDATE messages SET folder = ?3 WHERE account = ?1 AND id = ?2", umzug.account,
                umzug.nachricht, ordner);
}

}  // namespace

Result<void> Store::umzug_zeigen(std::string_view client_token) {
  return db_->transaction([&]() -> Result<void> {
    const auto dieser = TRY(umzug(*db_, client_token));
    if (!dieser) return {};
    if (const auto spaeterer = TRY(danach(*db_, client_token))) {
      TRY(herkunft_setzen(*db_, client_token, spaeterer->herkunft));
      return herkunft_setzen(*db_, spaeterer->client_token, dieser->ziel);
    }
    const auto steht_in = TRY(db_->first<FolderId>(
        "SELECT folder FROM messages WHERE account = ?1 AND id = ?2", dieser->account, dieser->nachricht));
    if (!steht_in) return {};
    TRY(herkunft_setzen(*db_, client_token, *steht_in));
    return ordner_setzen(*db_, *dieser, dieser->ziel);
  });
}

Result<void> Store::umzug_verbergen(std::string_view client_token) {
  return db_->transaction([&]() -> Result<void> {
    const auto dieser = TRY(umzug(*db_, client_token));
    if (!dieser || dieser->herkunft.empty()) return {};  // not shown, or no longer
    if (const auto spaeterer = TRY(danach(*db_, client_token)))
      TRY(herkunft_setzen(*db_, spaeterer->client_token, dieser->herkunft));
    else
      TRY(ordner_setzen(*db_, *dieser, dieser->herkunft));
    return herkunft_setzen(*db_, client_token, "");
  });
}

Result<bool> Store::zieht_um(std::string_view account, std::string_view id) {
  return db_->one<bool>(
      "SELECT EXISTS (SELECT 1 FROM outbox WHERE account = ?1 AND nachricht = ?2 AND done_at IS NULL "
      "AND art = 'Move' AND attempts < ?3)",
      account, id, haengt_ab);
}

Result<std::vector<Umziehende>> Store::umziehende(std::string_view account) {
  return db_->all<Umziehende>(
      "SELECT nachricht, internet_id, ziel FROM outbox "
      "WHERE account = ?1 AND done_at IS NULL AND art = 'Move' AND attempts < ?2",
      account, haengt_ab);
}

Result<void> Store::nachricht_umziehen(std::string_view account, std::string_view id,
                                       std::string_view new_id) {
  if (id == new_id) return {};
  return gebuendelt([&]() -> Result<void> {
    // A sync may have brought it under the new id already. This row has what the user did to it since.
    if (TRY(db_->one<bool>("SELECT EXISTS (SELECT 1 FROM messages WHERE account = ?1 AND id = ?2)", account,
                           id)))
      TRY(delete_message(account, new_id));
    for (const Sql sql :
         {Sql("UPDATE messages SET id = ?3, thread = iif(thread = id, ?3, thread) WHERE account = ?1 AND id "
              "= ?2"),
          Sql("UPDATE outbox SET nachricht = ?3 WHERE account = ?1 AND nachricht = ?2 AND done_at IS NULL"),
          Sql("UPDATE OR REPLACE assist_ergebnis SET id = ?3 WHERE account = ?1 AND id = ?2"),
          Sql("UPDATE aufgaben SET quelle_nachricht = ?3 WHERE account = ?1 AND quelle_nachricht = ?2")})
      TRY(db_->run(sql, account, id, new_id));
    return {};
  });
}

}  // namespace tamrek_store
