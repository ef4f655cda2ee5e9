#pragma once

#include <optional>
#include <vector>

#include "store/kennungen.h"
#include "sync/engine.h"

// Entries that somebody has moved, and that the provider calls something else since. Their key tells them,
// never what they say: two equal ones are two.
namespace tamrek_sync {

struct Ankunft {
  tamrek_core::ItemId id;
  tamrek_core::Wiederkennung wiederkennung;
};

// To be called before a listing is stored: newcomers that were here under another id take up their former
// rows. A copy has its original's key. So an entry has only been moved when the provider has lost it under
// its former id, and just one newcomer may be it.
Result<void> wiedererkennen(SyncEngine& engine, tamrek_store::Eintragsart art,
                            const std::vector<Ankunft>& ankuenfte);

// The mail folders as the provider has them now. An error where none is known here: the mailbox lies on
// another server, and only the next sync leads to the present ids.
Result<std::vector<tamrek_core::Folder>> heutige_ordner(SyncEngine& engine);

// In which of these folders a message is that the provider doesn't have under this id any more.
struct Verbleib {
  std::optional<tamrek_core::Fundort> ort;
  bool mehrdeutig = false;  // it may be any of several
};
Result<Verbleib> verbleib(SyncEngine& engine, const tamrek_core::ItemId& id,
                          const std::vector<tamrek_core::Folder>& ordner);

// Brings a message that the provider doesn't have under this id any more, as another device has just filed
// it. Answers its present id, none when it is gone.
Result<std::optional<tamrek_core::ItemId>> verschobene_holen(SyncEngine& engine,
                                                             const tamrek_core::ItemId& id);
// … if it doesn't stand here.
Result<std::optional<tamrek_core::ItemId>> nachricht_holen(SyncEngine& engine, const tamrek_core::ItemId& id);

}  // namespace tamrek_sync
