#pragma once

#include "base/grund.h"
#include "base/shutdown.h"
#include "core/backend.h"

namespace tamrek_sync {

// A server that asks for more may be back long before: so do pages that stand in for it during maintenance.
constexpr std::chrono::minutes laengste_pause{5};

// For reading requests, which may be repeated at will: when the server is busy, asks again after the time
// that it names. Otherwise a large mailbox would never get through its first sync.
template <class F>
auto mit_geduld(F&& anfrage) -> decltype(anfrage()) {
  constexpr int versuche = 6;
  for (int versuch = 1;; ++versuch) {
    auto antwort = anfrage();
    if (antwort || antwort.error().kind() != tamrek_core::ErrorKind::RateLimited || versuch == versuche ||
        antwort.error().wartezeit() > laengste_pause)
      return antwort;
    if (!base::rest(antwort.error().wartezeit())) return antwort;
  }
}

// Whether a request failed because of what it asked for, and another one has a chance.
inline bool liegt_an_der_frage(tamrek_core::Backend& backend, const tamrek_core::Error& error) {
  if (error.kind() == tamrek_core::ErrorKind::Auth || error.kind() == tamrek_core::ErrorKind::RateLimited)
    return false;
  return !error.unbeantwortet() || backend.erreichbar();
}

// Whether the server has stopped answering, after a request that failed for this reason: then all others
// would only take as long.
inline bool verstummt(tamrek_core::Backend& backend, base::Grund grund) {
  using enum base::Grund;
  return (grund == unbekannt || grund == unverbunden || grund == unerreichbar) && !backend.erreichbar();
}

}  // namespace tamrek_sync
