#pragma once

#include <stop_token>

#include "agent/provider.h"
#include "mitarbeiter/speicher.h"

namespace tamrek::mitarbeiter {

// One message of the user, and the job that answers it.
struct NeueNachricht {
  int64_t arbeit = 0, nachricht = 0;
};
// Told what a question to the model has cost, whatever came of it.
using Buchung = std::function<void(const tamrek_agent::Verbrauch& verbrauch)>;

// Asks the model what the message is about and what it says that lasts, and keeps that in the memory. A
// message is read once. False when the model didn't answer or the memory was changed meanwhile: then it is
// worth another try.
Result<bool> analysieren(Speicher& speicher, int64_t gespraech, const tamrek_agent::LlmProvider& modell,
                         const NeueNachricht& neue, const Buchung& buchen, const std::stop_token& stop = {});
std::string analysehinweis(int64_t gespraech);  // a key of Speicher::meta: how the last one went

}  // namespace tamrek::mitarbeiter
