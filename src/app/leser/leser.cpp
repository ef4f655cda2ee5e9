#include "app/leser.h"

#include "app/ablage.h"

namespace tamrek_app {

using tamrek_store::Store;

Result<Leser> Leser::oeffnen(const std::filesystem::path& datenverzeichnis) {
  Store store = TRY(store_oeffnen(datenverzeichnis));
  return Leser(std::move(store));
}

Result<Leser> Leser::fluechtig() {
  return Leser(TRY(Store::open_in_memory()));
}

}  // namespace tamrek_app
