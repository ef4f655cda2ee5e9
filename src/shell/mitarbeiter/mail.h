#pragma once

#include "shell/mitarbeiter/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

// The assistant's mail goes out exactly as the user has seen it: preparing a call completes it and marks it
// with fingerprints of all that it refers to, and carrying it out refuses when one of them has changed.
namespace tamrek::mitarbeiter::mail {

bool schreibt(std::string_view werkzeug);  // makes a message, to be sent or kept as a draft
bool sendet(std::string_view werkzeug);
// Says now what would be refused later. Marks that the arguments hold are made anew.
Antwort<void> vorbereiten(AppState& state, std::string_view werkzeug, Json& argumente);
// `noch_erlaubt` is asked when all files are there, just before the mail is queued. What is sent under a
// `kennung` goes out once, however often this is called.
Antwort<Json> ausfuehren(AppState& state, std::string_view werkzeug, const Json& argumente,
                         const werkzeuge::Einspruch& noch_erlaubt, const std::string& kennung = {});

}  // namespace tamrek::mitarbeiter::mail
