#pragma once

#include <string_view>
#include <vector>

#include "diktat/fehler.h"

namespace tamrek_diktat {

inline constexpr unsigned abtastrate = 16000;  // samples a second

// The samples of a WAV file, from -1 to 1. It must have the one form that the model hears: 16,000 Hz, one
// channel, 16 bits.
Result<std::vector<float>> pcm_aus_wav(std::string_view datei);

}  // namespace tamrek_diktat
