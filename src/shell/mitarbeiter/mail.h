#pragma once

#include "shell/mitarbeiter/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

// The assistant's mail goes out exactly as the user has seen it: preparing a call completes it and marks it
// with fingerprints of all that it refers to, and carrying it out refuses when one of them has changed.
namespace tamrek::mitarbeiter::mail {

bool schreibt(const werkzeuge::Werkzeug& werkzeug);  // makes a message, to be sent or kept as a draft
bool sendet(const werkzeuge::Werkzeug& werkzeug);
// Says now what would be refused later. Marks that the arguments hold are made anew.
Antwort<void> vorbereiten(AppState& state, const werkzeuge::Werkzeug& werkzeug, Json& argumente);
// What is sent under a `kennung` goes out once, however often this is called.
Antwort<Json> ausfuehren(const werkzeuge::Ruf& ruf, const werkzeuge::Werkzeug& werkzeug,
                         const Json& argumente, const std::string& kennung = {});

}  // namespace tamrek::mitarbeiter::mail
