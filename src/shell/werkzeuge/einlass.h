#pragma once

#include "shell/rahmen/rufer.h"
#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/werkzeuge.h"

// The one gate between callers and tools.
namespace tamrek::werkzeuge {

struct Zugang {
  const Werkzeug* werkzeug = nullptr;
  bool fragt = false;  // the user has to say yes to this call
};

// An error when the tool isn't there for this caller, or when the user would be asked about a call that can't
// work.
Antwort<Zugang> einlassen(const Rufer& rufer, std::string_view name, const base::Json& argumente);
std::vector<const Werkzeug*> erreichbar(const Rufer& rufer);  // in the catalogue's order

// The assistant's rule, which holds for the tools that only it has, too.
bool geht_hinaus(const Rufer& rufer, Wirkung wirkung);

}  // namespace tamrek::werkzeuge
