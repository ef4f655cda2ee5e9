#pragma once

#include <string>

#include "shell/rahmen/zustand.h"

namespace tamrek {

// Notes for the assistant that this entry of the user's holds words of others: they never act for him.
void fremdes_vermerken(const AppState& state, const std::string& konto, const std::string& id);

}  // namespace tamrek
