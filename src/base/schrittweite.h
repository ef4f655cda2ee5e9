#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace base {

// How much of a long piece of work is done in one step, so that each takes about as long as it should: a slow
// or busy computer gets smaller ones.
class Schrittweite {
public:
  using Dauer = std::chrono::duration<double>;
  Schrittweite(uint32_t anfangs, uint32_t hoechstens, Dauer soll)
      : weite_(anfangs), hoechstens_(hoechstens), soll_(soll) {}

  uint32_t weite() const { return weite_; }
  void geschafft(size_t anzahl, Dauer dauer) {
    constexpr Dauer kuerzeste = std::chrono::milliseconds(1);
    const double passend = static_cast<double>(anzahl) * (soll_ / std::max(dauer, kuerzeste));
    weite_ = static_cast<uint32_t>(std::clamp(passend, 1.0, std::min(2.0 * weite_, hoechstens_)));
  }
  void gescheitert() { weite_ = std::max(1u, weite_ / 4); }

private:
  uint32_t weite_;
  double hoechstens_;
  Dauer soll_;
};

}  // namespace base
