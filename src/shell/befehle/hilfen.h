#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "app/leser.h"
#include "base/zeit.h"
#include "shell/zustand.h"

// What the commands have in common.
namespace tamrek {

using tamrek_app::Kontowahl;
using tamrek_app::Leser;
template <class T>
using Antwort = std::expected<T, std::string>;

// The body for an operation of Leser or Api whose account comes first there, but last among a command's
// arguments.
template <class T, class R, class... P>
auto konto_zuletzt(R (T::*operation)(const Kontowahl&, P...)) {
  return [operation](T& objekt, P... argumente, Kontowahl konto) {
    return (objekt.*operation)(konto, argumente...);
  };
}

// Has the lists read again when the change went well.
template <class T>
tamrek_app::ApiResult<T> listen_neu(AppState& state, tamrek_app::ApiResult<T> ergebnis) {
  if (ergebnis) ++*state.sync_stand;
  return ergebnis;
}

}  // namespace tamrek
