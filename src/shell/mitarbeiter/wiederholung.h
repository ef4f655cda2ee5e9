#pragma once

#include "shell/werkzeuge/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::mitarbeiter {

// Models call again for what is done. Of one order the very same call happens once: this is what the model
// hears instead. None: it is another one.
Result<std::optional<Json>> schon_getan(const Gang& gang, const werkzeuge::Werkzeug& werkzeug,
                                        std::string_view name, const Json& argumente);

}  // namespace tamrek::mitarbeiter
