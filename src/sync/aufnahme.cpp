#include "sync/aufnahme.h"

#include "base/try.h"
#include "core/texte.h"

namespace tamrek_sync {

using namespace tamrek_core;
tamrek_store::Result<bool> aufnehmen(SyncEngine& engine, const ItemId& id, Message& message,
                                     const OffeneAenderungen& offene, bool einbetten, int64_t now) {
  if (!offene.anwenden(message)) return false;
  message.account = engine.account;
  if (TRY(engine.store.nachricht_aufnehmen(message)) && einbetten)
    TRY(engine.store.enqueue_embedding(doc_key(engine.account, id), engine.account, "", now));
  return true;
}

}  // namespace tamrek_sync
