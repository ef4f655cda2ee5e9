#pragma once

#include "mitarbeiter/speicher.h"

// One bad entry costs itself: what else came with it goes on, and the chat names what was left out.
namespace tamrek::mitarbeiter {

// Makes a job of each piece of news of this one, which knows what was done for it already. False when there
// is only one left, or none.
Result<bool> einzeln_weiter(Speicher& speicher, int64_t arbeit);

// Ends a job that came to nothing and says so, unless its news can go on singly. True when it is over.
Result<bool> gescheitert(Speicher& speicher, int64_t arbeit, const std::string& grund);

}  // namespace tamrek::mitarbeiter
