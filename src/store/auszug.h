#pragma once

#include <sqlite3.h>

namespace tamrek_store {

// The function `auszug(table)` for full-text tables: a dozen words around what was found, between char(14)
// and char(15). FTS5's own snippet() reads each text twice to its end, which takes most of a search for a
// word that only long messages have. This one stops behind the words that it shows.
void auszug(const Fts5ExtensionApi* api, Fts5Context* suche, sqlite3_context* antwort, int n,
            sqlite3_value** werte) noexcept;

}  // namespace tamrek_store
