#pragma once

#include <set>
#include <string>

#include "sync/aenderungen.h"
#include "sync/engine.h"

namespace tamrek_sync {

// Stores a message as the provider sees it now, with what the user changed meanwhile. With `einbetten` a new
// text is queued for its vector. False: the user has moved or deleted the message, so it was not stored.
tamrek_store::Result<bool> aufnehmen(SyncEngine& engine, const tamrek_core::ItemId& id,
                                     tamrek_core::Message& message, const OffeneAenderungen& offene,
                                     bool einbetten, int64_t now);

// Messages that the next sync of their folder has to look at, whatever the provider names by then.
class Merkliste {
public:
  // Those that the provider has named and failed to deliver.
  static Merkliste fehlende(SyncEngine& engine, const tamrek_core::FolderId& ordner) {
    return {engine, "fehlend " + ordner};
  }
  // Those that an edit has brought there. The folder's state doesn't know them yet, so one that another
  // device deletes before the next sync would never be reported as gone.
  static Merkliste mitgebrachte(SyncEngine& engine, const tamrek_core::FolderId& ordner) {
    return {engine, "mitgebracht " + ordner};
  }
  tamrek_store::Result<std::set<tamrek_core::ItemId>> lesen() const;
  tamrek_store::Result<void> schreiben(const std::set<tamrek_core::ItemId>& ids) const;

private:
  Merkliste(SyncEngine& engine, std::string name) : engine_(&engine), name_(std::move(name)) {}
  SyncEngine* engine_;
  std::string name_;
};

// Mail thrown away is kept out of search and embedding.
inline bool durchsuchbar(const tamrek_core::Folder& ordner) {
  return ordner.role != tamrek_core::FolderRole::trash && ordner.role != tamrek_core::FolderRole::junk;
}

}  // namespace tamrek_sync
