#pragma once

#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

// What the user keeps from language models. A mailbox that is switched off for them is so for whatever would
// send its texts there. Some senders are kept from what happens unasked; what the user asks about in the chat
// is another matter.
namespace tamrek::mitarbeiter {

// The news that a job may be about: neither what is kept from models nor what the user has thrown away before
// its turn came. None: nothing is left of them.
Result<Json> erlaubte_ereignisse(AppState& state, const Json& ereignisse);

// Refuses a call that would tell the model what is kept from it, in its result or in what the program quotes.
tamrek::Result<void> bezug_erlaubt(const Gang& gang, const werkzeuge::Werkzeug& werkzeug,
                                   const Json& argumente);

// What a tool has read, without the entries that are kept from the model.
tamrek::Result<Json> erlaubtes(const Gang& gang, const Json& argumente, const Json& gelesen);

}  // namespace tamrek::mitarbeiter
