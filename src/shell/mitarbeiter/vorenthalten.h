#pragma once

#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/gang.h"

// What the user keeps from language models: mailboxes that are switched off for them, and some senders. It
// holds for what the assistant does unasked; what the user asks about in the chat is another matter.
namespace tamrek::mitarbeiter {

// The news that a job may be about. None: nothing is left of them.
Antwort<Json> erlaubte_ereignisse(AppState& state, const Json& ereignisse);

// What a tool has read, without the entries that are kept from the model.
Antwort<Json> erlaubtes(AppState& state, const Json& argumente, const Json& gelesen);

}  // namespace tamrek::mitarbeiter
