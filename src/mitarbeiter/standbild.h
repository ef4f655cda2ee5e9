#pragma once

#include "mitarbeiter/speicher.h"

// An answer can leave it to the program to say what the assistant does on its own and what it was told for
// good, with the empty blocks "hintergrund" and "regeln". They are filled once, with the state of that
// moment: nobody wants to read today's in yesterday's answer.
namespace tamrek::mitarbeiter {

Result<std::string> mit_standbild(Speicher& speicher, int64_t gespraech, std::string antwort, int64_t jetzt);
std::string ohne_standbild(std::string antwort);  // as the model has written it

}  // namespace tamrek::mitarbeiter
