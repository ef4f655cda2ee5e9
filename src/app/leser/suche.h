#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"
#include "store/suche.h"

// The search for mail, and for the user's reply to a message.
namespace tamrek_app {

using tamrek_store::Store;

struct AntwortSucheDto;
struct SuchergebnisDto;

struct Suchauftrag {
  std::string anfrage;
  std::string weite;     // "ordner", "alles", or anything else for one account
  Kontowahl konto = {};  // trimmed
  std::optional<std::string> ordner = {};
  tamrek_store::Suchfilter filter = {};  // its account and folder follow from these
  uint32_t grenze = 60;
  bool nach_datum = false;
};
Result<SuchergebnisDto> suche(Store& store, Suchauftrag auftrag);
Result<AntwortSucheDto> antwort_suchen(Store& store, const Kontowahl& konto, std::string_view id);

}  // namespace tamrek_app
