#pragma once

#include <expected>
#include <string>

namespace tamrek_diktat {

struct HoerFehler {
  enum class Art { kein_modell, unbrauchbar, aufnahme, leer, rechnen } art;
  std::string angabe = {};

  std::string text() const;  // for the user
};

template <class T>
using Ergebnis = std::expected<T, HoerFehler>;

inline std::unexpected<HoerFehler> unbrauchbar(std::string angabe) {
  return std::unexpected(HoerFehler{HoerFehler::Art::unbrauchbar, std::move(angabe)});
}

}  // namespace tamrek_diktat
