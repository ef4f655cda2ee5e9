#pragma once

#include "mitarbeiter/karten.h"
#include "shell/werkzeuge/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::mitarbeiter {

// Models call again for what is done, in a few words more or less. Of one order the same call, with the same
// content, happens once: this is what the model hears instead. None: it is another one.
Result<std::optional<Json>> schon_getan(const Gang& gang, const werkzeuge::Werkzeug& werkzeug,
                                        std::string_view name, const Json& argumente);

// Whether a call is another version of what an earlier order has left, a draft or a card that nobody has
// answered, or something else: only the model knows. So it hears this, once, unless it has said it. None:
// there is nothing of the kind.
Result<std::optional<Json>> neue_fassung_wovon(const Gang& gang, const werkzeuge::Werkzeug& werkzeug,
                                               std::string_view name, const Json& argumente,
                                               const Berichtigung& gesagtes);

}  // namespace tamrek::mitarbeiter
