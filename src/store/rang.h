#pragma once

struct sqlite3;

namespace tamrek_store {

// Adds the functions for full-text tables: `auszug` (auszug.h) and `rang(table, sizes, weight…)`. The latter
// puts rows into the order that FTS5's own bm25(table, weight…) does, but takes the size of the row, which
// that one looks up for each row anew: in a search for a common word this takes most of the time. `sizes` is
// the column sz of the table's _docsize. Answers a result code of SQLite.
int suchfunktionen_einrichten(sqlite3* db);

}  // namespace tamrek_store
