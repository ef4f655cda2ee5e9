#include "sync/aufnahme.h"

#include "base/try.h"
#include "core/texte.h"

namespace tamrek_sync {

using namespace tamrek_core;
tamrek_store::Result<bool> aufnehmen(SyncEngine& engine, const ItemId& id, Message& message,
                                     const OffeneAenderungen& offene, bool einbetten, int64_t now) {
  constexpr size_t max_einbetten = 2000;  // characters
  if (!offene.anwenden(message)) return false;
  message.account = engine.account;
  if (TRY(engine.store.nachricht_aufnehmen(message)) && einbetten)
    TRY(engine.store.enqueue_embedding(doc_key(engine.account, id), engine.account,
                                       text_zum_einbetten(message.subject, message.body_text, max_einbetten),
                                       now));
  return true;
}

}  // namespace tamrek_sync
