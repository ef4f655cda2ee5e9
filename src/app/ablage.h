#pragma once

#include <filesystem>

#include "app/fehler.h"
#include "store/store.h"

namespace tamrek_app {

// Opens the store of a data directory, and makes the directory first when there is none: for the user's eyes
// only, since all mail lies in it.
Result<tamrek_store::Store> store_oeffnen(const std::filesystem::path& datenverzeichnis);

// The right to keep a kernel on the directory: for one program, until it ends.
Result<void> kernrecht_nehmen(const std::filesystem::path& datenverzeichnis);

}  // namespace tamrek_app
