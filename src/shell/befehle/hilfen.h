#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "app/leser.h"
#include "base/zeit.h"

// What the commands over the read view have in common.
namespace tamrek {

using tamrek_app::Kontowahl;
using tamrek_app::Leser;
template <class T>
using Antwort = std::expected<T, std::string>;

inline int64_t jetzt() {
  return static_cast<int64_t>(now_ms());
}

// The body for an operation of Leser whose account comes first there, but last among a command's arguments.
template <class R, class... P>
auto konto_zuletzt(R (Leser::*operation)(const Kontowahl&, P...)) {
  return [operation](Leser& leser, P... argumente, Kontowahl konto) {
    return (leser.*operation)(konto, argumente...);
  };
}

}  // namespace tamrek
