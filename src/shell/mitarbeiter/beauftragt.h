#pragma once

#include <string_view>

namespace tamrek::mitarbeiter {

// What the user's words ask for, where the record has to say that it wasn't done.
bool verlangt_aenderung(std::string_view auftrag);   // of whatever
bool will_geweckt_werden(std::string_view auftrag);  // wants to be reminded at a time

}  // namespace tamrek::mitarbeiter
