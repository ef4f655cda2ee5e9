#include "base/leistung.h"
#include "store/konten.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "sync/engine.h"
#include "sync/geduld.h"

namespace tamrek_sync {

// Without them a change that waits doesn't find its mail any more once another device has moved it.
Result<void> SyncEngine::internet_ids_nachtragen() {
  constexpr const char* erledigt = "internet-ids";
  if (TRY(konto_wert(store, account, erledigt))) return {};
  if (TRY(internet_ids_fehlen(store, account)))
    for (const auto& ordner : TRY(mail_folders(store, account))) {
      const auto alle = mit_geduld([&] { return backend->internet_ids(ordner.id); });
      if (alle)
        TRY(internet_ids_ergaenzen(store, account, *alle));
      else if (liegt_an_der_frage(*backend, alle.error()))
        tamrek::leistung::fehler("Kennungen in „" + ordner.name + "“: " + alle.error().text());
      else
        return std::unexpected(alle.error());  // the next sync goes on
    }
  TRY(set_konto_wert(store, account, erledigt, "ja"));
  return {};
}

}  // namespace tamrek_sync
