#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/record.h"
#include "core/modell.h"

// What the user enters, as the commands read it and the operations take it. Without an id, or with a blank
// one, it is new.
namespace tamrek_app {

// The account that an operation is about. None means the main one.
using Kontowahl = std::optional<std::string>;

// What can be seen of an appointment.
struct Terminblick {
  std::string titel;
  int64_t beginnMs = 0, endeMs = 0;
  bool ganztaegig = false;
  std::optional<std::string> ort;
  std::optional<std::string> nachricht;  // only where it can be edited
  std::optional<std::string> serie;      // as well
  FIELDS(titel, beginnMs, endeMs, ganztaegig, ort, nachricht, serie)
};

struct TerminEingabe {
  std::optional<std::string> id;
  std::string titel;
  int64_t beginnMs = 0, endeMs = 0;
  bool ganztaegig = false;
  std::optional<std::string> ort;
  std::optional<std::string> nachricht;  // the appointment's own text; none keeps the stored one
  std::vector<std::string> teilnehmer;   // mail addresses; only for a new appointment
  std::optional<std::string> serie;      // RRULE text; none: the stored one, on the days of the new beginning
  std::optional<Terminblick> vorher;     // as the user saw it: what is still the same is not changed
  std::optional<std::string> formular;   // stays the same when it is saved again: nothing is done twice
  std::optional<int64_t> terminMs = {};  // of a series: when the date begins at which its form was opened
  bool puenktlich = false;               // reminds exactly at its time; only for a new appointment
  bool abDann = false;                   // of a series: its dates before the new beginning stay as they are
  FIELDS(id, titel, beginnMs, endeMs, ganztaegig, ort, nachricht, teilnehmer, serie, vorher, formular,
         terminMs)
  DEFAULTED(teilnehmer)
};

struct Terminzeiten {
  int64_t beginnMs = 0, endeMs = 0;
  bool ganztaegig = false;
  FIELDS(beginnMs, endeMs, ganztaegig)
  bool operator==(const Terminzeiten&) const = default;
};

// One date of a series was moved, and all the others are to follow.
struct Serienverschiebung {
  std::string id;  // of the series
  Terminzeiten von, nach;
  std::optional<std::string> termin;  // the one that was moved
  std::optional<std::string> nummer;  // of this order: who moves it by as much again has another one
  FIELDS(id, von, nach, termin, nummer)
  bool operator==(const Serienverschiebung&) const = default;
};

// The same of a contact and of a task.
struct Kontaktblick {
  std::string name;
  std::vector<std::string> adressen, telefone;
  std::vector<std::string> telefonarten;  // as Contact::nummernarten; none: nobody says
  std::optional<std::string> firma;
  std::optional<tamrek_core::Anschrift> anschrift;
  FIELDS(name, firma, adressen, telefone, telefonarten, anschrift)
  DEFAULTED(telefonarten)
};
struct Aufgabenblick {
  std::string titel;
  std::optional<int64_t> faelligMs;
  bool erledigt = false;
  FIELDS(titel, faelligMs, erledigt)
};
struct Notizblick {
  std::string titel, text, html;  // what it says counts, not how: pictures may be left out
  FIELDS(titel, text, html)
  DEFAULTED(text)
};

struct KontaktEingabe {
  std::optional<std::string> id;
  std::string name;
  std::vector<std::string> adressen, telefone;
  std::vector<std::string> telefonarten;  // as in Kontaktblick
  std::optional<std::string> firma;
  std::optional<tamrek_core::Anschrift> anschrift;
  std::optional<std::string> ordner;    // only for a new contact
  std::optional<Kontaktblick> vorher;   // none: as it is stored here
  std::optional<std::string> formular;  // as in TerminEingabe
  FIELDS(id, name, firma, adressen, telefone, telefonarten, anschrift, ordner, vorher, formular)
  DEFAULTED(telefonarten)
};

struct AufgabeEingabe {
  std::optional<std::string> id;
  std::string titel;
  std::optional<int64_t> faelligMs;
  bool erledigt = false;
  std::optional<std::string> quelle;  // the message it was made from; none keeps the stored one
  std::optional<std::string> ordner;  // none keeps the stored one
  std::optional<Aufgabenblick> vorher;
  std::optional<std::string> formular;     // as in TerminEingabe
  std::optional<std::string> quelleKonto;  // where that message lies; none: in the task's mailbox
  FIELDS(id, titel, faelligMs, erledigt, quelle, ordner, vorher, formular, quelleKonto)
};

struct NotizEingabe {
  std::optional<std::string> id;
  std::string titel, text;
  std::string html;                     // empty when there is only text
  bool nurLokal = false;                // keeps a new note on this computer
  std::optional<std::string> ordner;    // only for a new note
  std::optional<Notizblick> vorher;     // the stored note that this one grew from; none: as it is by now
  std::optional<std::string> formular;  // as in TerminEingabe
  FIELDS(id, titel, text, html, nurLokal, ordner, vorher, formular)
  DEFAULTED(html, nurLokal)
};

}  // namespace tamrek_app
