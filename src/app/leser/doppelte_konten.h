#pragma once

#include <string>
#include <vector>

#include "app/fehler.h"
#include "store/store.h"

// Earlier versions made a second account of an address that was connected in other letters. These functions
// make them one again. Nobody may work with either account meanwhile.
namespace tamrek_app {

struct Doppeltes {
  std::string bleibt, geht;
};
Result<std::vector<Doppeltes>> doppelte_konten(tamrek_store::Store& store);

// Nothing is lost: what exists only here, unsent mail and settings go over. Of the settings for language
// models the stricter one holds. Afterwards `geht` is an account that is being removed.
Result<void> vereinen(tamrek_store::Store& store, const Doppeltes& konto);

}  // namespace tamrek_app
