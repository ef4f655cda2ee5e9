#pragma once

#include <optional>
#include <string_view>

namespace tamrek::mitarbeiter {

// Whether the user's own words ask for what the tool does, and name the entry that it would change; none is
// given when it makes something new. In doubt they don't: then he sees it first.
bool beauftragt(std::string_view auftrag, std::string_view werkzeug,
                std::optional<std::string_view> eintrag = {});

bool verlangt_aenderung(std::string_view auftrag);   // of whatever
bool hakt_ab(std::string_view auftrag);              // says that something is done, or is to be ticked off
bool will_geweckt_werden(std::string_view auftrag);  // wants to be reminded at a time
bool will_regelmaessiges(std::string_view auftrag);  // wants something done by the clock, "jeden Morgen um 8"
// Agrees to what was said before him, "Ja, mach das immer so", and says little or nothing that it doesn't.
bool stimmt_nur_zu(std::string_view auftrag);

}  // namespace tamrek::mitarbeiter
