#pragma once

#include "store/datenbank.h"

namespace tamrek_store {

// Refuses a file of a newer program version or of another program, without writing to it.
Result<void> fassung_pruefen(Datenbank& db);

// Brings the file to the newest schema.
Result<void> schema_einrichten(Datenbank& db);

}  // namespace tamrek_store
