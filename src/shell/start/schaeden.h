#pragma once

#include "shell/rahmen/zustand.h"

namespace tamrek {

// Makes the damaged files of the data directory whole again, as far as that goes, and tells the user.
// `bisher` is what the last try came to.
enum class Schaeden { keine, behoben, noch_offen };
Schaeden schaeden_beheben(AppState& state, Schaeden bisher = Schaeden::keine);

// From now on does so as soon as somebody comes across damage, while the work goes on.
void schaeden_bewachen(AppState& state);

}  // namespace tamrek
