#include "app/anbieter.h"
#include "app/api.h"
#include "app/konto.h"
#include "base/try.h"
#include "sync/aenderungen.h"

namespace tamrek_app {

using namespace tamrek_core;

ApiResult<AnhangInhalt> Api::anhang_holen(const Konto& konto, const std::string& nachricht,
                                          const std::string& anhang) {
  return vom_abgleich(TRY(backend_von(konto))->attachment(nachricht, anhang));
}

ApiResult<bool> Api::nachricht_auffrischen(const Konto& konto, const std::string& id) {
  if (konto_id().empty()) return false;
  auto* engine = engine_von(konto_oder_verbundenes(konto, konto_id()));
  if (!engine) return false;
  std::vector<Item> geholt = TRY(vom_abgleich(engine->backend->fetch({id})));
  auto* nachricht = geholt.empty() ? nullptr : std::get_if<Message>(&geholt.front());
  if (!nachricht) return false;
  if (!TRY(tamrek_sync::OffeneAenderungen::lesen(engine->store, engine->account)).anwenden(*nachricht))
    return false;
  nachricht->account = engine->account;
  TRY(engine->store.upsert_message(*nachricht));
  return true;
}

}  // namespace tamrek_app
