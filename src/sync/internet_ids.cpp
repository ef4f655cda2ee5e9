#include "base/leistung.h"
#include "sync/engine.h"
#include "sync/geduld.h"

namespace tamrek_sync {

// Without them a change that waits doesn't find its mail any more once another device has moved it.
Result<void> SyncEngine::internet_ids_nachtragen() {
  constexpr const char* erledigt = "internet-ids";
  if (TRY(store.konto_wert(account, erledigt))) return {};
  if (TRY(store.internet_ids_fehlen(account)))
    for (const auto& ordner : TRY(store.folders(account))) {
      const auto alle = mit_geduld([&] { return backend->internet_ids(ordner.id); });
      if (alle)
        TRY(store.internet_ids_ergaenzen(account, *alle));
      else if (liegt_an_der_frage(*backend, alle.error()))
        tamrek::leistung::fehler("Kennungen in " + ordner.name + ": " + alle.error().text());
      else
        return std::unexpected(alle.error());  // the next sync goes on
    }
  TRY(store.set_konto_wert(account, erledigt, "ja"));
  return {};
}

}  // namespace tamrek_sync
