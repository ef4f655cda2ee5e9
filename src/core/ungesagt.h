#pragma once

#include <string>

#include "core/fehler.h"

namespace tamrek_core {

// A server has refused to tell the guests of a meeting, for the reason that `warum` gives. Each sentence says
// what has become of the meeting, and that they don't know.
Error niemand_eingeladen(const Error& warum);  // and it isn't there
Error nur_geaendert(const std::string& titel, const Error& warum);
Error nur_geloescht(const std::string& titel, const Error& warum);
bool ist_nur_ungesagt(const Error& error);  // all else was done as it was ordered

}  // namespace tamrek_core
