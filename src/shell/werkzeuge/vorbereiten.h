#pragma once

#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/werkzeuge.h"

// Between the gate and the tool: a call becomes complete, what can't work is refused, and the user sees what
// it is about. Arguments whose names begin with "_vemra" are the program's notes for that, and nobody else's.
namespace tamrek::werkzeuge {

// The names of arguments that a tool has completed from an entry. They are completed anew when the user is
// asked once more, for the entry may say something else by then.
inline constexpr std::string_view ergaenzt = "_vemraErgaenzt";
// The name of the argument that calls an entry by less than its name, and gives it no new one.
inline constexpr std::string_view verkuerzt = "_vemraVerkuerzt";

// What a caller has written, as he means it. Models fill in every field that there is: one that they leave
// empty isn't named, and what is to be emptied stands in "leeren". An error names what the tool doesn't know.
Result<void> wie_gemeint(const Ruf& ruf, const Werkzeug& werkzeug, base::Json& argumente);

// Finds the mailbox that is meant, and has the tool complete the rest or say what it would refuse later.
Result<void> vorbereiten(const Ruf& ruf, const Werkzeug& werkzeug, base::Json& argumente);

// For a call that the user is asked about: what its ids stand for, and a print of all that it would change.
// `frisch`: as the provider has it now, which may take a while.
Result<void> benennen(const Ruf& ruf, const Werkzeug& werkzeug, base::Json& argumente, bool frisch = true);

// Before it is carried out: the user's yes was for what he saw.
Result<void> noch_wie_gefragt(const Ruf& ruf, const Werkzeug& werkzeug, const base::Json& argumente);

}  // namespace tamrek::werkzeuge
