#pragma once

#include <string>

#include "store/fehler.h"
#include "store/rohverbindung.h"

// Taking rows over from a file that may be damaged.
namespace tamrek_store {

struct Bergung {
  uint64_t zeilen = 0;
  bool vollstaendig = true;  // no place was passed over
};

enum class Weise {
  umziehen,       // into an empty table, in the same order
  ergaenzen,      // rows that are there stay; a table whose rows have no key gets none, once it has any
  ueberschreiben  // rows that are there are replaced
};

// Copies the rows of a table that both have from `alt` into `neu`, and passes over the places that can't be
// read. Fails when `neu` can't be written, and then it is as it was.
Result<Bergung> zeilen_bergen(const Rohverbindung& neu, const Rohverbindung& alt, const std::string& tabelle,
                              const std::string& bedingung, Weise weise = Weise::umziehen);

}  // namespace tamrek_store
