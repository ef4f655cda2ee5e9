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
  // Those that the provider has named and failed to deliver, and those that stand here otherwise than there.
  static Merkliste fehlende(tamrek_store::Store& store, const tamrek_core::AccountId& konto,
                            const tamrek_core::FolderId& ordner) {
    return {store, konto, "fehlend " + ordner};
  }
  // Those that an edit has brought there. The folder's state doesn't know them yet, so one that another
  // device deletes before the next sync would never be reported as gone.
  static Merkliste mitgebrachte(tamrek_store::Store& store, const tamrek_core::AccountId& konto,
                                const tamrek_core::FolderId& ordner) {
    return {store, konto, "mitgebracht " + ordner};
  }
  tamrek_store::Result<std::set<tamrek_core::ItemId>> lesen() const;
  tamrek_store::Result<void> schreiben(const std::set<tamrek_core::ItemId>& ids) const;
  tamrek_store::Result<void> ergaenzen(const std::set<tamrek_core::ItemId>& ids) const;

private:
  Merkliste(tamrek_store::Store& store, tamrek_core::AccountId konto, std::string name)
      : store_(&store), konto_(std::move(konto)), name_(std::move(name)) {}
  tamrek_store::Store* store_;
  tamrek_core::AccountId konto_;
  std::string name_;
};

// Mail thrown away is kept out of search and embedding.
inline bool durchsuchbar(const tamrek_core::Folder& ordner) {
  return ordner.role != tamrek_core::FolderRole::trash && ordner.role != tamrek_core::FolderRole::junk;
}

}  // namespace tamrek_sync
