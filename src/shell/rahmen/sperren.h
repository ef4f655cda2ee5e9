#pragma once

#include <string>
#include <string_view>
#include <type_traits>

#include "base/result.h"
#include "base/sperre.h"
#include "shell/rahmen/absage.h"

namespace tamrek_app {
class Leser;
}

namespace tamrek {

// What nearly all commands answer: the result, or why there is none.
template <class T, class E = Absage>
using Result = base::Result<T, E>;

inline constexpr std::string_view unklarer_zustand =
    "Der Kern befindet sich in einem unklaren Zustand. Bitte neu starten.";

// Waits for the lock. With a name the wait is timed and a long one gets into the performance log.
//
//   auto kern = TRY(sperren(*state.kern, "kern"));
//   kern->…
//
// No exception can leave a Leser half written: what it changes are transactions. So it goes on after one, as
// when the memory was short for a moment.
template <class T>
Result<typename base::Sperre<T>::Griff> sperren(base::Sperre<T>& sperre, std::string_view name = "") {
  auto griff = name.empty() ? sperre.lock() : sperre.lock(name);
  if (griff) return std::move(*griff);
  if constexpr (std::is_same_v<T, tamrek_app::Leser>) return sperre.lock_trotzdem();
  return std::unexpected(std::string(unklarer_zustand));
}

}  // namespace tamrek
