#pragma once

#include "store/datenbank.h"

namespace tamrek_store {

// What `PRAGMA user_version` says of a file with the schema as it stands in schema.sql, without later steps.
// One with less is of an earlier build: it is put aside, and what exists only there comes into a new one.
constexpr int64_t erste_fassung = 17;

// Refuses a file of an earlier build, of a newer one or of another program, without writing to it.
Result<void> fassung_pruefen(Datenbank& db);

// Brings the file to the newest schema.
Result<void> schema_einrichten(Datenbank& db);

}  // namespace tamrek_store
