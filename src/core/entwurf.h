#pragma once

#include <string_view>

#include "core/modell.h"

namespace tamrek_core {

// Whether the draft still says what it was made of, to whom: `mime` as the outbox keeps it.
bool unveraendert(const Message& entwurf, std::string_view mime);

// The extension of a draft that holds the Message-IDs of the conversation it goes on with, between blanks.
constexpr const char* entwurf_bezug = "bezug";
// … and that with the message that it answers, when that lies in another mailbox: its address, a blank, the
// id.
constexpr const char* entwurf_antwort = "antwort";

}  // namespace tamrek_core
