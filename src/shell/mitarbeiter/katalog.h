#pragma once

#include <string_view>
#include <vector>

#include "shell/mitarbeiter/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

// The tools that the assistant's model can choose from, and what it may do with each.
namespace tamrek::mitarbeiter {

// Whose order a call needs.
enum class Anlass {
  jeder,           // none
  arbeitsauftrag,  // a lasting one that the user has given
  nutzer           // what he writes just now
};

// What only the assistant has: its memory, its rules and its own settings.
struct EigenesWerkzeug {
  std::string_view name;
  werkzeuge::Wirkung wirkung;
  Anlass anlass;
  std::vector<werkzeuge::Argument> argumente = {};
  std::string_view beschreibung = {};
  Antwort<Json> (*rumpf)(Gang& gang, const Json& argumente) = nullptr;
  // What can be said against the arguments before anything is recorded.
  Antwort<void> (*pruefen)(const Gang& gang, const Json& argumente) = nullptr;
  werkzeuge::Wirkung (*je_nach)(const Json& argumente) = nullptr;  // for calls that do less than others
  bool streng = false;  // takes no other arguments; the older ones take whatever comes
};
const std::vector<EigenesWerkzeug>& eigene_werkzeuge();  // eigene.cpp
const EigenesWerkzeug* eigenes(std::string_view name);   // null pointer: none of them

Json katalog();  // {"name", "beschreibung", "schema"} of each, without those of connected systems
bool erlaubt(std::string_view name);
bool lesen(std::string_view name);  // everything that isn't known to read changes something
bool ist_lesend(const AppState& state, std::string_view name);  // those of connected systems, too

// Whether the user has to see the call first. `kennt_fremdes`: the model may by now repeat what strangers
// have written.
bool fragt(std::string_view name, const Json& argumente, bool kennt_fremdes);

}  // namespace tamrek::mitarbeiter
