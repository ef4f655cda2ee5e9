#pragma once

#include <string_view>

#include "store/store.h"

namespace tamrek_store {

// Tasks and notes that belong to no account, since there was none yet or its name was written otherwise, get
// the one that was meant, or else `hauptkonto`. Nothing happens in a store in memory.
Result<void> verirrtes_heimholen(const Store& store, std::string_view hauptkonto);

}  // namespace tamrek_store
