#pragma once

#include <string>

#include "app/postfach.h"
#include "shell/rahmen/zustand.h"

namespace tamrek {

// Notes for the assistant that this entry of the user's holds words of others: they never act for him.
void fremdes_vermerken(const AppState& state, const std::string& konto, const std::string& id);
// … as the entry `von` does, which this one was made of.
void fremdes_erben(const AppState& state, tamrek_app::Postfach& postfach, const std::string& von,
                   const std::string& id);

}  // namespace tamrek
