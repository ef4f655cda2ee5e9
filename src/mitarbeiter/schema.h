#pragma once

#include "mitarbeiter/fehler.h"
#include "store/datenbank.h"

namespace tamrek::mitarbeiter {

// Makes the tables of mitarbeiter.db. A file of an earlier build keeps all that it holds and gets what it
// lacks. Inside a transaction.
Result<void> schema_einrichten(tamrek_store::Datenbank& db);

// SQL that makes the word index of the messages anew.
inline constexpr const char* suche_neu = "INSERT INTO gedaechtnis_suche(gedaechtnis_suche) VALUES('rebuild')";

}  // namespace tamrek::mitarbeiter
