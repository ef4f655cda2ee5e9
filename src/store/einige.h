#pragma once

#include <chrono>

#include "store/store.h"

namespace tamrek_store {

// Does something with the next of many entries, in one transaction, until others have waited long enough for
// their turn. Answers with which one to go on:
//
//   for (size_t i = 0; i < ids.size();)
//     i = TRY(einige(store, i, ids.size(), [&](size_t j) { return store.delete_message(account, ids[j]); }));
template <class F>
Result<size_t> einige(Store& store, size_t ab, size_t anzahl, F&& eines) {
  using Uhr = std::chrono::steady_clock;
  TRY(store.gebuendelt([&]() -> Result<void> {
    const auto genug = Uhr::now() + std::chrono::milliseconds(40);
    while (ab < anzahl) {
      TRY(eines(ab++));
      if (Uhr::now() >= genug) break;
    }
    return {};
  }));
  return ab;
}

}  // namespace tamrek_store
