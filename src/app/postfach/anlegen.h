#pragma once

#include "app/anbieter.h"
#include "base/record.h"
#include "base/try.h"
#include "core/backend.h"
#include "store/store.h"

namespace tamrek_app {

// Has the provider make a new entry, once: the mark of the attempt is on disk before, so that whoever got no
// answer, or whose program ended, gets the same entry when they save it again. Keeps the mark for as long as
// nobody knows the outcome. `eintrag` holds only what the user entered.
template <class T>
ApiResult<std::string> anlegen(
    tamrek_store::Store& store, tamrek_core::Backend& backend, const T& eintrag,
    tamrek_core::Result<std::string> (tamrek_core::Backend::*bei)(const T&, const tamrek_core::Neuanlage&)) {
  const auto anlage = TRY(store.neuanlage_beginnen(eintrag.account, base::to_json(eintrag)));
  auto id = vom_anbieter((backend.*bei)(eintrag, anlage));
  if (id) nur_vermerken(store.neuanlage_geklaert(anlage.marke));
  return id;
}

}  // namespace tamrek_app
