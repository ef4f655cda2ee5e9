#pragma once

#include <string>

#include "core/modell.h"

namespace tamrek_core {

// What a draft says, in a few characters: other ones as soon as somebody changes its text or its recipients,
// here or on another device.
std::string entwurfsstand(const Message& entwurf);

}  // namespace tamrek_core
