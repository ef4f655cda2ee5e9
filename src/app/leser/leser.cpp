#include "app/leser.h"

#include "app/ablage.h"
#include "app/konto.h"

namespace tamrek_app {

using tamrek_store::Store;

ApiResult<Leser> Leser::oeffnen(const std::filesystem::path& datenverzeichnis) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  TRY(store.fuer_kleine_aenderungen());
  return Leser(std::move(store));
}

ApiResult<Leser> Leser::fluechtig() {
  return Leser(TRY(Store::open_in_memory()));
}

ApiResult<Sicht> Leser::sicht(const Kontowahl& konto) {
  if (konto) return Sicht{*konto, store_};
  return Sicht{TRY(hauptkonto(store_)).value_or(""), store_};
}

ApiResult<std::optional<std::string>> Leser::konto() {
  return hauptkonto(store_);
}

ApiResult<uint64_t> Leser::volltext_aufbau_schritt(uint32_t batch) {
  return TRY(store_.volltext_aufbau_schritt(batch));
}

}  // namespace tamrek_app
