#pragma once

#include <thread>

#include "app/dto/abgleich.h"
#include "base/zeit.h"
#include "shell/mit_postfach.h"
#include "shell/werkzeuge/werkzeuge.h"

// The tools as the assistant and others call them, with a mailbox on a simulated Exchange server behind them.
namespace tamrek::werkzeuge {

using base::Json;

inline constexpr int64_t stunde = 3'600'000;

// Waits until it holds, ten seconds at most: the outbox works in the background.
template <class F>
bool bald(F bedingung) {
  for (int i = 0; i < 500; ++i) {
    if (bedingung()) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return false;
}

struct Werkzeuge : MitPostfach {
  std::expected<Json, std::string> versuchen(std::string_view name, const Json& argumente) {
    return ausfuehren(state, *finden(name), argumente);
  }
  Json rufen(std::string_view name, std::initializer_list<Json::Member> argumente = {}) {
    auto ergebnis = versuchen(name, Json::object(argumente));
    if (!ergebnis) throw std::runtime_error(std::string(name) + ": " + ergebnis.error());
    return std::move(*ergebnis);
  }
  std::string klage(std::string_view name, std::initializer_list<Json::Member> argumente) {
    const auto ergebnis = versuchen(name, Json::object(argumente));
    return ergebnis ? "" : ergebnis.error();
  }
};

}  // namespace tamrek::werkzeuge
