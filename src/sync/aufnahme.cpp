#include "sync/aufnahme.h"

#include "base/record.h"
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

tamrek_store::Result<std::set<ItemId>> Merkliste::lesen() const {
  const auto text = TRY(engine_->store.konto_wert(engine_->account, name_));
  const auto ids = base::from_json<std::vector<ItemId>>(text.value_or("[]")).value_or(std::vector<ItemId>());
  return std::set(ids.begin(), ids.end());
}

tamrek_store::Result<void> Merkliste::schreiben(const std::set<ItemId>& ids) const {
  if (ids == TRY(lesen())) return {};
  return engine_->store.set_konto_wert(engine_->account, name_,
                                       base::to_json(std::vector(ids.begin(), ids.end())));
}

}  // namespace tamrek_sync
