#pragma once

#include <algorithm>
#include <chrono>
#include <thread>

// Asks until it holds, and tells whether it ever did. A busy machine may take long for what is instant
// elsewhere.
template <class F>
bool bald(F bedingung) {
  using Uhr = std::chrono::steady_clock;
  for (const auto ende = Uhr::now() + std::chrono::seconds(90); Uhr::now() < ende;) {
    if (bedingung()) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return bedingung();
}

// The shortest of some tries, for what has to be quick: a busy machine may hold up any single one. Ends with
// the first that is shorter than `genug`.
template <class F>
std::chrono::steady_clock::duration kuerzeste(std::chrono::steady_clock::duration genug, F dauer) {
  auto beste = std::chrono::steady_clock::duration::max();
  for (int i = 0; i < 20 && beste >= genug; ++i) beste = std::min<decltype(beste)>(beste, dauer());
  return beste;
}
