#pragma once

#include <optional>

#include "core/modell.h"

// What the user changed in an entry, applied to the entry as the provider has it now. `vorher` is what the
// user saw, `neu` what they made of it; everything that is the same in both stays as others have left it.
namespace tamrek_core {

CalendarEvent zusammengefuehrt(const CalendarEvent& vorher, const CalendarEvent& neu, CalendarEvent jetzt);
Contact zusammengefuehrt(const Contact& vorher, const Contact& neu, Contact jetzt);
Task zusammengefuehrt(const Task& vorher, const Task& neu, Task jetzt);
Note zusammengefuehrt(const Note& vorher, const Note& neu, Note jetzt);

// What others have made of the text, as a note of its own, when `neu` would take its place.
std::optional<Note> andere_fassung(const Note& vorher, const Note& neu, const Note& jetzt);

}  // namespace tamrek_core
