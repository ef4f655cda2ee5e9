#pragma once

#include "store/store.h"

namespace tamrek_store {

// Gives stored HTML mail its whole text where it has a preview only. False: nothing is left.
Result<bool> kurztexte_ergaenzen(Store& store, uint32_t batch, int64_t time);

}  // namespace tamrek_store
