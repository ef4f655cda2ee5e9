#pragma once

#include <string>

#include "core/modell.h"

namespace tamrek_core {

// What a draft says, in a few characters: other ones as soon as somebody changes its text or its recipients,
// here or on another device.
std::string entwurfsstand(const Message& entwurf);

// The extension of a draft that holds the Message-IDs of the conversation it goes on with, between blanks.
constexpr const char* entwurf_bezug = "bezug";
// … and that with the message that it answers, when that lies in another mailbox: its address, a blank, the
// id.
constexpr const char* entwurf_antwort = "antwort";

}  // namespace tamrek_core
