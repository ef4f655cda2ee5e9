#include "store/umzug.h"

#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/postausgang.h"

// Messages that the user has moved and the provider hasn't yet. They stand where they go. The open job notes
// where its message stood before; of several, each notes where the one before it leads, so that any can be
// taken out.
namespace tamrek_store {

namespace {

#define BEWEGT "art IN ('Move', 'Delete', 'DropDraft')"

struct Umzug {
  AccountId account;
  ItemId nachricht;
  FolderId herkunft, ziel;  // "" for a message that goes for good
  FIELDS(account, nachricht, herkunft, ziel)
};

Result<std::optional<Umzug>> umzug(Datenbank& db, std::string_view client_token) {
  return db.first<Umzug>(
      "SELECT account, nachricht, herkunft, ziel FROM outbox WHERE client_token = ?1 AND " BEWEGT,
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
      "WHERE o.account = dieser.account AND o.nachricht = dieser.nachricht AND o." BEWEGT
      " AND o.done_at IS NULL AND o.attempts < ?2 "
      "AND (o.created_at, o.rowid) > (dieser.created_at, dieser.rowid) ORDER BY o.created_at, o.rowid LIMIT "
      "1",
      client_token, haengt_ab);
}

Result<void> herkunft_setzen(Datenbank& db, std::string_view client_token, std::string_view ordner) {
  return db.run("UPDATE outbox SET herkunft = ?2 WHERE client_token = ?1", client_token, ordner);
}

Result<void> ordner_setzen(Datenbank& db, const Umzug& umzug, std::string_view ordner) {
  return db.run("UPDATE messages SET folder = ?3 WHERE account = ?1 AND id = ?2", umzug.account,
                umzug.nachricht, ordner);
}

// Under the id and the version that it has by now. A sync may have brought it again since the job was given
// up.
Result<void> zurueckholen(Store& store, const Umzug& umzug, std::string_view client_token) {
  for (const Sql sql :
       {Sql("UPDATE OR IGNORE messages SET account = o.account, id = o.nachricht, folder = o.herkunft, "
            "fassung = o.fassung FROM outbox o WHERE o.client_token = ?1 AND messages.account = 'outbox' "
            "AND messages.id = ?1"),
        Sql("DELETE FROM messages WHERE account = 'outbox' AND id = ?1")})
    TRY(store.db().run(sql, client_token));
  return steht_fuer_sich(store, umzug.account, umzug.nachricht);
}

}  // namespace

Result<void> umzug_zeigen(Store& store, std::string_view client_token) {
  return store.db().transaction([&]() -> Result<void> {
    const auto dieser = TRY(umzug(store.db(), client_token));
    if (!dieser) return {};
    if (const auto spaeterer = TRY(danach(store.db(), client_token))) {
      TRY(herkunft_setzen(store.db(), client_token, spaeterer->herkunft));
      return herkunft_setzen(store.db(), spaeterer->client_token, dieser->ziel);
    }
    const auto steht_in = TRY(store.db().first<FolderId>(
        "SELECT folder FROM messages WHERE account = ?1 AND id = ?2", dieser->account, dieser->nachricht));
    if (!steht_in) return {};
    TRY(herkunft_setzen(store.db(), client_token, *steht_in));
    return dieser->ziel.empty() ? weglegen(store, dieser->account, dieser->nachricht, client_token)
                                : ordner_setzen(store.db(), *dieser, dieser->ziel);
  });
}

Result<void> umzug_verbergen(Store& store, std::string_view client_token) {
  return store.db().transaction([&]() -> Result<void> {
    const auto dieser = TRY(umzug(store.db(), client_token));
    if (!dieser || dieser->herkunft.empty()) return {};  // not shown, or no longer
    if (const auto spaeterer = TRY(danach(store.db(), client_token)))
      TRY(herkunft_setzen(store.db(), spaeterer->client_token, dieser->herkunft));
    else if (dieser->ziel.empty())
      TRY(zurueckholen(store, *dieser, client_token));
    else
      TRY(ordner_setzen(store.db(), *dieser, dieser->herkunft));
    return herkunft_setzen(store.db(), client_token, "");
  });
}

Result<bool> zieht_um(Store& store, std::string_view account, std::string_view id) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM outbox WHERE account = ?1 AND nachricht = ?2 AND done_at IS NULL "
      "AND art = 'Move' AND attempts < ?3)",
      account, id, haengt_ab);
}

Result<bool> noch_darin(Store& store, std::string_view account, const std::vector<FolderId>& ordner) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM outbox o WHERE account = ?1 AND done_at IS NULL AND art = 'Move' "
      "AND attempts < ?2 AND herkunft IN (SELECT value FROM json_each(?3)) "
      "AND NOT EXISTS (SELECT 1 FROM messages m WHERE m.account = ?1 AND m.id = o.nachricht "
      "AND m.folder IN (SELECT value FROM json_each(?3))))",
      account, haengt_ab, base::to_json(ordner));
}

}  // namespace tamrek_store
