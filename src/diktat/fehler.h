#pragma once

#include <string>

#include "base/result.h"

namespace tamrek_diktat {

struct HoerFehler {
  enum class Art { kein_modell, unbrauchbar, leer, rechnen } art;
  std::string angabe = {};

  std::string text() const;  // for the user
};

template <class T, class E = HoerFehler>
using Result = base::Result<T, E>;

inline std::unexpected<HoerFehler> unbrauchbar(std::string angabe) {
  return std::unexpected(HoerFehler{HoerFehler::Art::unbrauchbar, std::move(angabe)});
}

}  // namespace tamrek_diktat
