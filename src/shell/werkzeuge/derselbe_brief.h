#pragma once

#include "app/dto/sendung.h"
#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/gang.h"

// Models write a letter anew to change a word of it. Which one it was before is told by what it answers and
// whom, and else by the people it goes to and by what it says.
namespace tamrek::werkzeuge {

// Of two calls that write. "And the same for Tuesday" is another letter: each names what the other doesn't.
bool derselbe_brief(const base::Json& frueher, const base::Json& jetzt);
// … whatever it is called. Thanks to the canteen and thanks to the neighbours may look like one, too.
bool vielleicht_derselbe_brief(const base::Json& frueher, const base::Json& jetzt);

// In a call: the draft whose place it takes, as the model names it.
inline constexpr std::string_view ersetzter_entwurf = "_vemraErsetzt";

// The draft of this conversation that a call names, or the newest that it may be another version of. None
// that was sent or written anew since.
Result<std::optional<tamrek_app::Vorgaenger>> genannter_entwurf(const mitarbeiter::Gang& gang,
                                                                tamrek_store::Store& store,
                                                                const base::Json& argumente);
Result<std::optional<tamrek_app::Vorgaenger>> aehnlicher_entwurf(const mitarbeiter::Gang& gang,
                                                                 tamrek_store::Store& store,
                                                                 const base::Json& argumente);

// The last letter that left this conversation was the same. An impatient user asks for it twice.
Result<bool> schon_gesendet(const mitarbeiter::Gang& gang, const base::Json& argumente);

}  // namespace tamrek::werkzeuge
