#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// The model can use every tool at any time, but to describe them all with each step would cost more than what
// the user asks. So they come in groups: each step names the groups and describes the tools that most work
// begins with; the others are described once the conversation needs them. Nobody is asked for that: the
// user's words, the tools already used and, where those say nothing, the model's own call of `zeigen` decide
// it.
namespace tamrek::mitarbeiter {

using Gruppen = std::vector<std::string>;  // in the order in which the conversation came to need them

inline constexpr std::string_view zeigen = "werkzeuge.zeigen";

std::string gruppe_von(std::string_view name);  // of a tool or a group; "" when there is none
// `werkzeuge`: all that there are, as katalog() lists them, with those of connected systems.
Gruppen gemeint(std::string_view text, const base::Json& werkzeuge);
Gruppen gebraucht(const base::Json& dialog);  // by the calls of a job so far
void dazu(Gruppen& gruppen, const std::string& neue);
void dazu(Gruppen& gruppen, const Gruppen& neue);

// Described for the model, the same texts for the same groups. A group that comes later changes nothing
// before it.
std::string verzeichnis(const base::Json& werkzeuge);
std::string beschrieben(const Gruppen& gruppen, const base::Json& werkzeuge);
std::string beschrieben(const base::Json& werkzeug);  // one of them, in a line

}  // namespace tamrek::mitarbeiter
