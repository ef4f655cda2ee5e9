#pragma once

#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/werkzeuge.h"

// Between the gate and the tool: a call becomes complete, what can't work is refused, and the user sees what
// it is about. Arguments whose names begin with "_vemra" are the program's notes for that, and nobody else's.
namespace tamrek::werkzeuge {

// The names of arguments that a tool has completed from an entry. They are completed anew when the user is
// asked once more, for the entry may say something else by then.
inline constexpr std::string_view ergaenzt = "_vemraErgaenzt";
// The names of fields that a model has left empty beside others.
inline constexpr std::string_view uebergangen = "_vemraUebergangen";
// What a call was meant for and others may change: when the date of a series began that its id stands for, or
// what the draft said that it writes anew. It stays when the call is prepared once more, which is refused
// when that is something else by then.
inline constexpr std::string_view gemeint = "_vemraGemeint";

// What a caller has written, as he means it. Models name more than they mean, so of what changes something
// that is there:
//
//   - A field that says what is stored already isn't named.
//   - An empty one (false, 0, "", [], null) alters nothing beside another field, whatever that says, and the
//     model hears so.
//   - As the only field of the call it does what it says: the task is open again, the place is gone. "leeren"
//     names what is to be emptied beside other changes.
//
// An error names what the tool doesn't know.
Result<void> wie_gemeint(const Ruf& ruf, const Werkzeug& werkzeug, base::Json& argumente);

// … and an answer to such a call, with what it has left as it was.
base::Json mit_uebergangenem(base::Json ergebnis, const base::Json& argumente);

// Finds the mailbox that is meant, and has the tool complete the rest or say what it would refuse later.
Result<void> vorbereiten(const Ruf& ruf, const Werkzeug& werkzeug, base::Json& argumente);

// Where that lies which the prepared call names as its source.
std::string konto_der_quelle(const base::Json& argumente);

// For a call that the user is asked about: what its ids stand for, and a print of all that it would change.
// `frisch`: as the provider has it now, which may take a while.
Result<void> benennen(const Ruf& ruf, const Werkzeug& werkzeug, base::Json& argumente, bool frisch = true);

// Before it is carried out: the user's yes was for what he saw.
Result<void> noch_wie_gefragt(const Ruf& ruf, const Werkzeug& werkzeug, const base::Json& argumente);

}  // namespace tamrek::werkzeuge
