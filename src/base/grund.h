#pragma once

#include <cstdint>

#include "base/record.h"

namespace base {

// What kind of failure a German sentence tells of. Whoever has to act on it, a page above all, goes by this
// and never by the words.
enum class Grund : uint8_t {
  sonst,      // the sentence says all there is
  aufruf,     // a command was called wrongly: a mistake of the program's own, which helps no user
  fehlt,      // what it is about isn't here: an account, a conversation
  schon_da,   // there is a file of this name, which must not simply be replaced
  geaendert,  // … and it was changed since it was opened
  veraltet,   // things have moved on since the user decided; they have to be looked at again
  // a server
  unerreichbar,
  unbekannt,    // nobody knows its name
  unsicher,     // it can't prove who it is
  fremd,        // somebody else answers in its place, such as the sign-in page of a wireless network
  anmeldung,    // the sign-in or the key isn't valid (any more)
  verboten,     // the sign-in is valid, but not for this
  weg,          // it doesn't have that, or not any more
  ueberlastet,  // it wants to be left alone for a while
  gestoert,
  unverstanden,  // it answers what its kind doesn't
};
ENUM_TEXTS(Grund, sonst, aufruf, fehlt, schon_da, geaendert, veraltet, unerreichbar, unbekannt, unsicher,
           fremd, anmeldung, verboten, weg, ueberlastet, gestoert, unverstanden)

}  // namespace base
