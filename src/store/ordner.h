#pragma once

#include <map>

#include "store/store.h"

// Mail folders, and how far each of them is synchronised.
namespace tamrek_store {

struct OrdnerZaehler {
  uint32_t gesamt = 0, ungelesen = 0;
  FIELDS(gesamt, ungelesen)
};

struct OrdnerEinstellung {
  bool favorit = false;
  std::optional<int64_t> rang;
  FIELDS(favorit, rang)
};

Result<std::vector<tamrek_core::Folder>> mail_folders(Store& store, std::string_view account);
Result<void> set_mail_folders(Store& store, std::string_view account,
                              const std::vector<tamrek_core::Folder>& folders);
// Those that have mail or a sync state, and are no longer in the list. No mailbox is without folders: an
// empty list is a fault.
Result<std::vector<FolderId>> aufgeloeste_ordner(Store& store, std::string_view account);
// Deletes the messages of `leeren` and the folders `entfernen`; answers the ids of the deleted messages.
// The next sync lists those folders from scratch.
Result<std::vector<ItemId>> ordner_leeren(Store& store, std::string_view account,
                                          const std::vector<FolderId>& leeren,
                                          const std::vector<FolderId>& entfernen);
Result<std::map<FolderId, OrdnerZaehler>> ordner_zaehler(Store& store, std::string_view account);

// What the user chose for a folder.
Result<std::map<FolderId, OrdnerEinstellung>> folder_settings(Store& store, std::string_view account);
Result<void> set_folder_favorit(Store& store, std::string_view account, std::string_view folder,
                                bool favorit);
Result<void> set_folder_rang(Store& store, std::string_view account, std::string_view folder,
                             std::optional<int64_t> rang);
// The folder has another id from now on.
Result<void> folder_settings_umbenennen(Store& store, std::string_view account, std::string_view alt,
                                        std::string_view neu);

Result<std::optional<std::string>> sync_state(Store& store, std::string_view account,
                                              std::string_view collection);
Result<void> set_sync_state(Store& store, std::string_view account, std::string_view collection,
                            std::string_view token, int64_t time);
// The next sync lists all folders from scratch, as if for the first time.
Result<void> alles_neu_lesen(Store& store, std::string_view account);

// The inventory that is taken while a folder is read from scratch.
Result<void> baseline_beginnen(Store& store, std::string_view account, std::string_view collection);
Result<bool> baseline_offen(Store& store, std::string_view account, std::string_view collection);
Result<void> baseline_merken(Store& store, std::string_view account, std::string_view collection,
                             const std::vector<ItemId>& ids);
Result<std::vector<ItemId>> baseline_stand(Store& store, std::string_view account,
                                           std::string_view collection);
Result<void> baseline_abschliessen(Store& store, std::string_view account, std::string_view collection);
// The messages that are stored, but not in `ids`.
Result<std::vector<ItemId>> nicht_genannte(Store& store, std::string_view account,
                                           std::string_view collection, const std::vector<ItemId>& ids);

}  // namespace tamrek_store
