#pragma once

#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/werkzeuge.h"

// Mail that tools write. It goes out exactly as the user has seen it: preparing a call completes it and marks
// it with fingerprints of all that it refers to, and carrying it out refuses when one of them has changed.
namespace tamrek::werkzeuge {

// Says now what would be refused later.
template <bool senden>
Result<void> brief_vorbereiten(const Ruf& ruf, base::Json& argumente);
// What is sent under the same `ruf.einmalig` goes out once, however often this is called.
template <bool senden>
Ausgang brief_schreiben(const Ruf& ruf, const Argumente& argumente);

}  // namespace tamrek::werkzeuge
