#pragma once

#include <filesystem>

#include "shell/rahmen/sperren.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::werkzeuge {

// What the ids in a call stand for.
struct Betrifft {
  std::optional<std::string> eintrag, ordner;
  bool operator==(const Betrifft&) const = default;
};

// For the user who decides on the call: an id says nothing, and who calls could say anything about it. An
// error when there is no such thing.
Antwort<Betrifft> benennen(const std::filesystem::path& datenverzeichnis, const Werkzeug& werkzeug,
                           const base::Json& argumente);

// Before the call is carried out: the user's yes was for what the question named.
Antwort<void> noch_wie_gefragt(const std::filesystem::path& datenverzeichnis, const Werkzeug& werkzeug,
                               const base::Json& argumente, const Betrifft& gefragt);

}  // namespace tamrek::werkzeuge
