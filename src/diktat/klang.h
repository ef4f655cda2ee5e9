#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "diktat/kerne.h"

namespace tamrek_diktat {

inline constexpr size_t fenster_bilder = 3000;  // columns of a window of 30 seconds, one every 10 ms

// How loud each pitch is over time, as the network was trained to hear it. The recording is followed by
// silence up to whole windows.
class Klang {
public:
  explicit Klang(size_t tonlagen);

  size_t tonlagen() const { return tonlagen_; }
  // fenster_bilder rows for each window, with a number for each pitch.
  std::vector<float> bilder(Kerne& kerne, std::span<const float> aufnahme) const;

private:
  size_t tonlagen_;
  std::vector<double> filter_;  // [frequencies × pitches]
  std::vector<double> wellen_;  // [samples × 2 frequencies]: cosines and sines, faded in and out
};

}  // namespace tamrek_diktat
