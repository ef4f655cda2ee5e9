#pragma once

#include <chrono>

#include "store/store.h"

namespace tamrek_store {

// Does something with the next of many entries, in one transaction, until others have waited long enough for
// their turn. Answers with which one to go on.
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

// The same with all of them, one transaction after the other:
//
//   TRY(nach_und_nach(store, ids.size(), [&](size_t i) { return austragen(store, Eintragsart::mail, account,
//   ids[i]); }));
template <class F>
Result<void> nach_und_nach(Store& store, size_t anzahl, F&& eines) {
  for (size_t i = 0; i < anzahl;) i = TRY(einige(store, i, anzahl, eines));
  return {};
}

}  // namespace tamrek_store
