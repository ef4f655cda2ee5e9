#pragma once

#include "sync/aenderungen.h"
#include "sync/engine.h"

namespace tamrek_sync {

// Stores a message as the provider sees it now, with what the user changed meanwhile. With `einbetten` a new
// text is queued for its vector. False: the user has moved or deleted the message, so it was not stored.
tamrek_store::Result<bool> aufnehmen(SyncEngine& engine, const tamrek_core::ItemId& id,
                                     tamrek_core::Message& message, const OffeneAenderungen& offene,
                                     bool einbetten, int64_t now);

// Mail thrown away is kept out of search and embedding.
inline bool durchsuchbar(const tamrek_core::Folder& ordner) {
  return ordner.role != tamrek_core::FolderRole::trash && ordner.role != tamrek_core::FolderRole::junk;
}

}  // namespace tamrek_sync
