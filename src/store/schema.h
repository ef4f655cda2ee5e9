#pragma once

#include "store/datenbank.h"

namespace tamrek_store {

// The file can give back free pages in small steps. Older ones need a VACUUM after that.
#define SCHRUMPFBAR "PRAGMA auto_vacuum = INCREMENTAL"

// Refuses a file of a newer program version or of another program, without writing to it.
Result<void> fassung_pruefen(Datenbank& db);

// Brings the file to the newest schema.
Result<void> schema_einrichten(Datenbank& db);

}  // namespace tamrek_store
