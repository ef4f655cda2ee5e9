#pragma once

#include <thread>

#include "core/fehler.h"

namespace tamrek_sync {

// For reading requests, which may be repeated at will: when the server is busy, asks again after the time
// that it names. Otherwise a large mailbox would never get through its first sync.
template <class F>
auto mit_geduld(F&& anfrage) -> decltype(anfrage()) {
  constexpr int versuche = 6;
  constexpr std::chrono::minutes laengste_pause{5};
  for (int versuch = 1;; ++versuch) {
    auto antwort = anfrage();
    if (antwort || antwort.error().kind() != tamrek_core::ErrorKind::RateLimited || versuch == versuche ||
        antwort.error().wartezeit() > laengste_pause)
      return antwort;
    std::this_thread::sleep_for(antwort.error().wartezeit());
  }
}

}  // namespace tamrek_sync
