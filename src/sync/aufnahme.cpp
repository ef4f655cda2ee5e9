#include "sync/aufnahme.h"

#include "base/record.h"
#include "base/try.h"
#include "core/texte.h"
#include "store/einbettung.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"

namespace tamrek_sync {

using namespace tamrek_core;

tamrek_store::Result<bool> aufnehmen(SyncEngine& engine, const ItemId& id, Message& message,
                                     const OffeneAenderungen& offene, bool einbetten, int64_t now) {
  if (!offene.anwenden(message)) return false;
  message.account = engine.account;
  TRY(fassung_wiedererkennen(engine.store, message));
  if (TRY(nachricht_aufnehmen(engine.store, message)) && einbetten &&
      !automatische_nachricht(message.subject))
    TRY(enqueue_embedding(engine.store, doc_key(engine.account, id), engine.account, now));
  return true;
}

tamrek_store::Result<std::set<ItemId>> Merkliste::lesen() const {
  const auto text = TRY(konto_wert(*store_, konto_, name_));
  const auto ids = base::from_json<std::vector<ItemId>>(text.value_or("[]")).value_or(std::vector<ItemId>());
  return std::set(ids.begin(), ids.end());
}

tamrek_store::Result<void> Merkliste::schreiben(const std::set<ItemId>& ids) const {
  if (ids == TRY(lesen())) return {};
  return set_konto_wert(*store_, konto_, name_, base::to_json(std::vector(ids.begin(), ids.end())));
}

tamrek_store::Result<void> Merkliste::ergaenzen(const std::set<ItemId>& ids) const {
  std::set<ItemId> alle = TRY(lesen());
  alle.insert(ids.begin(), ids.end());
  return schreiben(alle);
}

}  // namespace tamrek_sync
