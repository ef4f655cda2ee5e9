#pragma once

#include <string_view>
#include <vector>

#include "shell/mitarbeiter/gang.h"

// The tools that the assistant's model can choose from, and what it may do with each.
namespace tamrek::mitarbeiter {

// What only the assistant has: its memory, its rules and its own settings.
struct EigenesWerkzeug {
  std::string_view name;
  bool liest = false;
  bool regelt = false;             // changes how it works from now on: only on the user's direct order
  std::string_view eigenschaften;  // of the arguments, as JSON
  std::string_view muss;           // the required ones, as JSON; "" for none
  std::string_view beschreibung;
  Antwort<Json> (*rumpf)(Gang& gang, const Json& argumente) = nullptr;
  // What can be said against the arguments before anything is recorded.
  Antwort<void> (*pruefen)(const Gang& gang, const Json& argumente) = nullptr;
};
const std::vector<EigenesWerkzeug>& eigene_werkzeuge();  // eigene.cpp
const EigenesWerkzeug* eigenes(std::string_view name);   // null pointer: none of them

Json katalog();  // {"name", "beschreibung", "schema"} of each, without those of connected systems
bool erlaubt(std::string_view name);
bool lesen(std::string_view name);  // everything that isn't known to read changes something
bool ist_lesend(const AppState& state, std::string_view name);  // those of connected systems, too

// Whether the call acts outside the program, so that the user has to see it first.
bool extern_aktion(std::string_view name, const Json& argumente);
// Whether later work will trust what the call leaves behind: rules, the assistant's character, addresses in
// existing contacts. Whatever came from outside must not get there unseen.
bool wird_vertraut(std::string_view name, const Json& argumente);

}  // namespace tamrek::mitarbeiter
