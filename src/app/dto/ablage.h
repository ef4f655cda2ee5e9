#pragma once

#include "core/modell.h"

// Appointments, contacts, tasks and notes as the user interface and the assistant's tools see them.
namespace tamrek_app {

struct TerminDto {
  std::string id, konto, titel;
  int64_t beginnMs = 0, endeMs = 0;
  bool ganztaegig = false;
  std::optional<std::string> ort;
  std::optional<std::string> nachricht;    // the event's own text
  std::optional<std::string> organisator;  // name, else address
  std::vector<std::string> teilnehmer;     // likewise
  bool serie = false;
  std::optional<std::string> serienMaster, wiederholung;
  std::optional<std::string> zusage;  // the user's part in a meeting, as in AnlassDto
  bool entfaellt = false;             // its organiser has called it off
  FIELDS(id, konto, titel, beginnMs, endeMs, ganztaegig, ort, nachricht, organisator, teilnehmer, serie,
         serienMaster, wiederholung, zusage, entfaellt)
};

// What changing a series would lose: single dates for which it has no place any more, and others whose files
// stay behind.
struct SerienverlusteDto {
  std::vector<TerminDto> termine, dateien;
  FIELDS(termine, dateien)
};

struct KontaktDto {
  std::string id, konto, ordner, name;
  std::vector<std::string> adressen, telefone;
  std::optional<std::string> firma;
  std::optional<tamrek_core::Anschrift> anschrift;
  std::string anrede;                     // "du", "sie", "" when unknown
  bool anredeGesetzt = false;             // by the user, not from the mail exchanged
  bool binIch = false;                    // the user's own entry
  std::vector<std::string> telefonarten;  // as Contact::nummernarten
  FIELDS(id, konto, ordner, name, adressen, telefone, firma, anschrift, anrede, anredeGesetzt, binIch,
         telefonarten)
};

// A folder of contacts, tasks or notes.
struct SammelordnerDto {
  std::string id, konto, name;
  bool standard = false;
  uint64_t anzahl = 0;  // the default folder also counts the items that lie in none
  FIELDS(id, konto, name, standard, anzahl)
};

struct AufgabeDto {
  std::string id, titel;
  std::optional<int64_t> faelligMs;
  bool erledigt = false;
  std::optional<std::string> quelle;  // the message it was made from
  std::string ordner;
  bool nurHier = false;  // unknown to the provider
  std::string konto;
  std::string quelleKonto;  // where that message lies
  FIELDS(id, titel, faelligMs, erledigt, quelle, ordner, nurHier, konto, quelleKonto)
};

struct NotizDto {
  std::string id, titel, text, html;
  int64_t erstelltMs = 0, geaendertMs = 0;
  std::string ordner;
  bool nurHier = false;
  FIELDS(id, titel, text, html, erstelltMs, geaendertMs, ordner, nurHier)
};

struct NotizWegDto {
  bool weg = false;  // there was such a note
  std::optional<std::string> hinweis;
  FIELDS(weg, hinweis)
};

}  // namespace tamrek_app
