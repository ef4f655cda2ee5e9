#pragma once

#include <filesystem>

#include "app/fehler.h"
#include "store/store.h"

namespace tamrek_app {

// The user interface's own connection to the store, for what shows at once and reaches the provider later. It
// never waits for the network or for a running sync. One thread at a time.
//
// What it can be asked stands in app/leser/, a header for each subject; the records that come back stand in
// app/dto/. `konto` is taken as it is given there, even an empty one; "trimmed" means that an empty one is
// none.
class Leser {
public:
  // Opens tamrek.db in the data directory; both are created when missing.
  static Result<Leser> oeffnen(const std::filesystem::path& datenverzeichnis);
  static Result<Leser> fluechtig();  // on an empty store of its own in memory

  tamrek_store::Store& store() { return store_; }
  operator tamrek_store::Store&() { return store_; }

private:
  explicit Leser(tamrek_store::Store store) : store_(std::move(store)) {}

  tamrek_store::Store store_;
};

}  // namespace tamrek_app
