#include <unordered_set>

#include "store/datenbank.h"
#include "store/entwuerfe.h"
#include "store/loeschen.h"
#include "store/ordner.h"

// Mail folders, their sync state and the inventory of a folder that is read from scratch.
namespace tamrek_store {

using tamrek_core::Folder;

// Without its mark the rest of an inventory means nothing, and has time.
static constexpr Sql baseline_marke_weg =
    "DELETE FROM baseline WHERE account = ?1 AND collection = ?2 AND id = ''";

Result<std::vector<Folder>> mail_folders(Store& store, std::string_view account) {
  std::vector<Folder> folders;
  TRY(store.db().each(
      "SELECT id, parent, name, role, total, unread FROM folders WHERE account = ?1 ORDER BY rowid",
      [&](Row& row) {
        Folder& folder = folders.emplace_back();
        std::string role;
        row.read(folder.id, folder.parent, folder.name, role, folder.total, folder.unread);
        folder.role = tamrek_core::folder_role_from(role);
        folder.account = account;
      },
      account));
  return folders;
}

Result<void> set_mail_folders(Store& store, std::string_view account, const std::vector<Folder>& folders) {
  return store.db().transaction([&]() -> Result<void> {
    TRY(store.db().run("DELETE FROM folders WHERE account = ?1", account));
    for (const Folder& folder : folders)  // a folder that the provider names twice must not stop the sync
      TRY(
          store.db().run("INSERT OR IGNORE INTO folders (id, account, parent, name, role, total, unread) "
                         "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)",
                         folder.id, account, folder.parent, folder.name,
                         tamrek_core::folder_role_text(folder.role), folder.total, folder.unread));
    return {};
  });
}

Result<std::vector<ItemId>> ordner_leeren(Store& store, std::string_view account,
                                          const std::vector<FolderId>& leeren,
                                          const std::vector<FolderId>& entfernen) {
  // What stands there only because a job is to bring it isn't there yet.
  constexpr Loeschmenge menge = LOESCHMENGE(
      "account = ?2 AND folder IN (SELECT value FROM json_each(?3)) AND id NOT IN (SELECT nachricht FROM "
      "outbox WHERE account = ?2 AND done_at IS NULL AND art = 'Move')",
      "folder, received_at");
  const std::string ordner = base::to_json(leeren);
  auto ids = TRY(nachrichten_vorab_loeschen(store.db(), menge, account, ordner));
  TRY(store.db().transaction([&]() -> Result<void> {
    TRY(nachrichten_loeschen(store.db(), menge, ids, account, ordner));
    for (const FolderId& id : entfernen)
      TRY(store.db().run("DELETE FROM folders WHERE account = ?1 AND id = ?2", account, id));
    for (const FolderId& id : leeren) {
      TRY(store.db().run("DELETE FROM sync_state WHERE account = ?1 AND collection = ?2", account, id));
      TRY(store.db().run(baseline_marke_weg, account, id));
    }
    return {};
  }));
  for (const FolderId& id : leeren) TRY(baseline_abschliessen(store, account, id));
  return ids;
}

Result<std::map<FolderId, OrdnerZaehler>> ordner_zaehler(Store& store, std::string_view account) {
  std::map<FolderId, OrdnerZaehler> zaehler;
  TRY(store.db().each(
      "SELECT folder, gesamt, ungelesen FROM ordner_stand WHERE account = ?1 AND gesamt > 0",
      [&](Row& row) {
        FolderId id;
        row.read(id);
        row.read(zaehler[id]);
      },
      account));
  return zaehler;
}

Result<std::map<FolderId, OrdnerEinstellung>> folder_settings(Store& store, std::string_view account) {
  std::map<FolderId, OrdnerEinstellung> einstellungen;
  TRY(store.db().each(
      "SELECT folder, favorit, rang FROM folder_settings WHERE account = ?1",
      [&](Row& row) {
        FolderId id;
        row.read(id);
        row.read(einstellungen[id]);
      },
      account));
  return einstellungen;
}

Result<void> set_folder_favorit(Store& store, std::string_view account, std::string_view folder,
                                bool favorit) {
  return store.db().run(
      "INSERT INTO folder_settings (account, folder, favorit) VALUES (?1, ?2, ?3) "
      "ON CONFLICT(account, folder) DO UPDATE SET favorit = excluded.favorit",
      account, folder, favorit);
}

Result<void> set_folder_rang(Store& store, std::string_view account, std::string_view folder,
                             std::optional<int64_t> rang) {
  return store.db().run(
      "INSERT INTO folder_settings (account, folder, rang) VALUES (?1, ?2, ?3) "
      "ON CONFLICT(account, folder) DO UPDATE SET rang = excluded.rang",
      account, folder, rang);
}

Result<void> folder_settings_umbenennen(Store& store, std::string_view account, std::string_view alt,
                                        std::string_view neu) {
  TRY(store.db().run("UPDATE OR REPLACE folder_settings SET folder = ?3 WHERE account = ?1 AND folder = ?2",
                     account, alt, neu));
  // The order of the favourites, of all accounts together.
  return store.db().run(
      "UPDATE meta SET value = replace(value, json_quote(?1), json_quote(?2)) WHERE key = 'favoriten_reihe'",
      alt, neu);
}

Result<std::vector<FolderId>> aufgeloeste_ordner(Store& store, std::string_view account) {
  return store.db().all<FolderId>(
      "SELECT folder FROM (SELECT folder FROM ordner_stand WHERE account = ?1 AND gesamt > 0 AND folder <> "
      "'' "
      "UNION SELECT collection FROM sync_state WHERE account = ?1) "
      "WHERE folder NOT IN (SELECT id FROM folders WHERE account = ?1) "
      "AND EXISTS (SELECT 1 FROM folders WHERE account = ?1)",
      account);
}

// ---- sync state

Result<std::optional<std::string>> sync_state(Store& store, std::string_view account,
                                              std::string_view collection) {
  auto stand = store.db().first<std::string>(
      "SELECT state FROM sync_state WHERE account = ?1 AND collection = ?2", account, collection);
  store.db().einpraegen();
  return stand;
}

Result<void> set_sync_state(Store& store, std::string_view account, std::string_view collection,
                            std::string_view token, int64_t time) {
  return store.db().transaction([&]() -> Result<void> {
    // A token must not stand for messages that are gone with the old file.
    if (!store.db().dieselbe())
      return std::unexpected(StoreError::datenbank(
          "Die Datenbank wurde gerade wiederhergestellt. Der nächste Abgleich beginnt von vorn."));
    return store.db().run(
        "INSERT INTO sync_state (account, collection, state, updated_at) VALUES (?1, ?2, ?3, ?4) "
        "ON CONFLICT(account, collection) DO UPDATE SET state = excluded.state, updated_at = "
        "excluded.updated_at",
        account, collection, token, time);
  });
}

// ---- inventory: a row with the empty id marks it as begun and not finished

Result<void> alles_neu_lesen(Store& store, std::string_view account) {
  return store.db().run("DELETE FROM sync_state WHERE account = ?1", account);
}

Result<void> baseline_beginnen(Store& store, std::string_view account, std::string_view collection) {
  return store.db().transaction([&]() -> Result<void> {
    TRY(baseline_abschliessen(store, account, collection));
    return store.db().run("INSERT INTO baseline (account, collection, id) VALUES (?1, ?2, '')", account,
                          collection);
  });
}

Result<bool> baseline_offen(Store& store, std::string_view account, std::string_view collection) {
  return store.db().one<bool>(
      "SELECT EXISTS (SELECT 1 FROM baseline WHERE account = ?1 AND collection = ?2 AND id = '')", account,
      collection);
}

Result<void> baseline_merken(Store& store, std::string_view account, std::string_view collection,
                             const std::vector<ItemId>& ids) {
  return store.db().transaction([&]() -> Result<void> {
    for (const ItemId& id : ids)
      TRY(store.db().run("INSERT OR IGNORE INTO baseline (account, collection, id) VALUES (?1, ?2, ?3)",
                         account, collection, id));
    return {};
  });
}

Result<std::vector<ItemId>> baseline_stand(Store& store, std::string_view account,
                                           std::string_view collection) {
  return store.db().all<ItemId>("SELECT id FROM baseline WHERE account = ?1 AND collection = ?2 AND id <> ''",
                                account, collection);
}

Result<std::vector<ItemId>> nicht_genannte(Store& store, std::string_view account,
                                           std::string_view collection, const std::vector<ItemId>& ids) {
  const std::unordered_set<std::string_view> genannt(ids.begin(), ids.end());
  auto gespeichert = TRY(store.db().all<ItemId>(
      "SELECT id FROM messages WHERE account = ?1 AND folder = ?2 ORDER BY nr", account, collection));
  std::erase_if(gespeichert, [&](const ItemId& id) { return genannt.contains(id) || nur_hier(id); });
  return gespeichert;
}

Result<void> baseline_abschliessen(Store& store, std::string_view account, std::string_view collection) {
  TRY(store.db().run(baseline_marke_weg, account, collection));
  constexpr uint32_t alle = INT32_MAX, viele = 5000;
  return schrittweise(
      store.db(), store.db().in_transaction() ? alle : viele, [&](uint32_t zeilen) -> Result<bool> {
        return TRY(store.db().changed(
                   "DELETE FROM baseline WHERE (account, collection, id) IN (SELECT account, collection, id "
                   "FROM baseline WHERE account = ?1 AND collection = ?2 LIMIT ?3)",
                   account, collection, zeilen)) == zeilen;
      });
}

}  // namespace tamrek_store
