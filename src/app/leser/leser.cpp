#include "app/leser.h"

#include "app/ablage.h"
#include "app/konto.h"

namespace tamrek_app {

using tamrek_store::Store;

Result<Leser> Leser::oeffnen(const std::filesystem::path& datenverzeichnis) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  TRY(store.fuer_kleine_aenderungen());
  return Leser(std::move(store));
}

Result<Leser> Leser::fluechtig() {
  return Leser(TRY(Store::open_in_memory()));
}

Result<Sicht> Leser::sicht(const Kontowahl& konto) {
  if (konto) return Sicht{*konto, store_};
  return Sicht{TRY(hauptkonto(store_)).value_or(""), store_};
}

Result<std::optional<std::string>> Leser::konto() {
  return hauptkonto(store_);
}

Result<uint64_t> Leser::volltext_aufbau_schritt(uint32_t batch) {
  return TRY(store_.volltext_aufbau_schritt(batch));
}

}  // namespace tamrek_app
