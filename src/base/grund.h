#pragma once

#include <cstdint>
#include <string>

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
  // Of a mailbox's server:
  server,        // the sentence holds what it said
  unbekannt,     // nobody knows its name
  unverbunden,   // no connection came about
  unsicher,      // it can't prove who it is, so nothing went to it
  unerreichbar,  // the connection broke, or it didn't answer in time
  fremd,         // somebody else answers in its place, such as the sign-in page of a wireless network
  unverstanden,  // it answers what its kind doesn't
  anmeldung,     // the sign-in isn't valid (any more)
  verboten,      // the sign-in is valid, but not for this
  weg,           // it doesn't have that, or not any more
  voll,          // the mailbox
  ueberlastet,   // it wants to be left alone for a while
  gestoert,
  // Of signing in:
  zustimmung,     // the user's organisation hasn't admitted the program
  abgebrochen,    // by the user, in the browser
  anmeldedienst,  // it can't be reached, or has troubles of its own
  abgelehnt,
  schluessel_gesperrt,  // the keychain
  schluessel_fehlt,
  schluessel_defekt,
  // Of a language model, or the service that runs it:
  modell_unerreichbar,
  modell_unsicher,
  modell_stumm,  // it didn't answer in time
  modell_abgerissen,
  modell_fenster,     // the question is longer than what it can hold
  modell_schluessel,  // it doesn't take the key
  modell_fehlt,       // there is no model of this name at this address
  modell_ueberlastet,
  modell_uebergang,  // a server in front of it has hung up
  modell_gestoert,
  modell_weigert,   // it doesn't take the request as it is
  modell_gruebelt,  // it thought and said nothing
  modell_halb,      // its answer came only in part
  modell_zu_lang,   // its answer was cut off
  modell_erfindet,  // a number that the user's text doesn't have
  modell_vergisst,  // … or one that it has
  modell_unlesbar,
};
ENUM_TEXTS(Grund, sonst, aufruf, fehlt, schon_da, geaendert, veraltet, server, unbekannt, unverbunden,
           unsicher, unerreichbar, fremd, unverstanden, anmeldung, verboten, weg, voll, ueberlastet, gestoert,
           zustimmung, abgebrochen, anmeldedienst, abgelehnt, schluessel_gesperrt, schluessel_fehlt,
           schluessel_defekt, modell_unerreichbar, modell_unsicher, modell_stumm, modell_abgerissen,
           modell_fenster, modell_schluessel, modell_fehlt, modell_ueberlastet, modell_uebergang,
           modell_gestoert, modell_weigert, modell_gruebelt, modell_halb, modell_zu_lang, modell_erfindet,
           modell_vergisst, modell_unlesbar)

// Of a request that a server got: nobody knows whether it was carried out.
inline bool ungewiss(Grund grund) {
  return grund == Grund::unerreichbar || grund == Grund::gestoert;
}

// A failure as the pages get it.
struct Klage {
  std::string text;
  Grund grund = Grund::sonst;
  FIELDS(text, grund)

  // Of any error that knows its sentence, and perhaps its kind.
  static Klage von(const auto& fehler, const std::string& davor = "") {
    if constexpr (requires { fehler.grund(); })
      return {davor + fehler.text(), fehler.grund()};
    else
      return {davor + fehler.text()};
  }
};

}  // namespace base
