#pragma once

#include <array>
#include <optional>

#include "core/fehler.h"
#include "core/modell.h"

// What the user changed in an entry, applied to the entry as the provider has it now. `vorher` is what the
// user saw, `neu` what they made of it; everything that is the same in both stays as others have left it. So
// does what stands there already, perhaps in the provider's own form: then there is nothing to do.
namespace tamrek_core {

// A list gets what was added, and loses what was taken away.
std::vector<std::string> zusammengefuehrt(const std::vector<std::string>& vorher,
                                          const std::vector<std::string>& neu,
                                          std::vector<std::string> jetzt);
CalendarEvent zusammengefuehrt(const CalendarEvent& vorher, const CalendarEvent& neu, CalendarEvent jetzt);
bool eingeladen(const CalendarEvent& termin, const Address& gast);
// `jetzt` gets the guests who were added, and loses those who were taken away.
void gaeste_uebernehmen(const CalendarEvent& vorher, const CalendarEvent& neu, CalendarEvent& jetzt);
Contact zusammengefuehrt(const Contact& vorher, const Contact& neu, Contact jetzt);
Task zusammengefuehrt(const Task& vorher, const Task& neu, Task jetzt);
Note zusammengefuehrt(const Note& vorher, const Note& neu, Note jetzt);

// A provider keeps an address of each kind, in the order of Anschriftsart, and a contact shows only the
// first. What the user made of that one goes to its place. Fails when another one stands where it would go.
using Anschriften = std::array<Anschrift, 3>;
std::optional<Anschrift> gezeigte(const Anschriften& alle);
Result<Anschriften> zusammengefuehrt(const std::optional<Anschrift>& vorher,
                                     const std::optional<Anschrift>& neu, Anschriften jetzt);

// What others have made of the text, as a note of its own, when `neu` would take its place.
Note als_andere_fassung(Note notiz);
std::optional<Note> andere_fassung(const Note& vorher, const Note& neu, const Note& jetzt);

}  // namespace tamrek_core
