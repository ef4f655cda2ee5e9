#pragma once

#include <map>
#include <set>

#include "app/dto/ablage.h"
#include "app/dto/mail.h"
#include "app/fehler.h"
#include "store/ablage.h"
#include "store/adressen.h"
#include "store/nachrichten_lesen.h"
#include "store/suche.h"

// Makes the records of the user interface from those of the store.
namespace tamrek_app {

MessageDto to_dto(tamrek_store::MessageRow zeile);
SuchtrefferDto treffer_dto(tamrek_store::Suchtreffer treffer);
AnlassDto anlass_dto(const tamrek_core::Anlass& anlass);
AdresseDto adresse_dto(tamrek_core::Address adresse);
std::string initials(std::string_view label);  // one or two letters, or "?"

// What the store knows of the people behind an account's contacts.
struct Kontaktwissen {
  std::map<std::string, tamrek_store::AnredeEintrag> anreden;  // by address key
  std::set<std::string> eigene_adressen;                       // in lower case
};
Result<Kontaktwissen> kontaktwissen(tamrek_store::Store& store, std::string_view account);

TerminDto termin_dto(tamrek_core::CalendarEvent termin);
KontaktDto kontakt_dto(tamrek_core::Contact kontakt, const Kontaktwissen& wissen);
AufgabeDto aufgabe_dto(tamrek_core::Task aufgabe);
NotizDto notiz_dto(tamrek_core::Note notiz);

// Calls `dto` with every element and answers the results.
template <class T, class F>
auto je(std::vector<T> liste, F&& dto) {
  std::vector<std::decay_t<decltype(dto(std::move(liste.front())))>> ergebnis;
  ergebnis.reserve(liste.size());
  for (T& element : liste) ergebnis.push_back(dto(std::move(element)));
  return ergebnis;
}

}  // namespace tamrek_app
