#pragma once

#include <memory>

#include "mitarbeiter/gedaechtnis.h"

// Facts that a company system knows better are compared with it. That never changes the fact, only what is
// said about it.
namespace tamrek::mitarbeiter {

// Reads the systems. Tests put their own answers here.
class Quellenleser {
public:
  virtual ~Quellenleser() = default;
  virtual Result<std::string> abdruck(const Fachreferenz& referenz) = 0;  // changes with the connection
  // Only while the connection is as it was.
  virtual Result<base::Json> lesen(const Fachreferenz& referenz, const std::string& abdruck) = 0;
};
std::unique_ptr<Quellenleser> anbindungen_leser(std::filesystem::path datenverzeichnis);

// Stores what the user has set. Part of a transaction that the caller begins.
Result<void> pflege_einstellen(Speicher& speicher, int64_t gespraech, int64_t erinnerung,
                               const PflegeEinstellung& einstellung,
                               const std::filesystem::path& datenverzeichnis);

struct Quellenpruefung {
  int64_t erinnerung = 0, revision = 0;
  Pflege pflege;
  std::string hinweis;
  FIELDS(erinnerung, revision, pflege, hinweis)
};
// Asks the system that the user has named for the fact.
Result<Quellenpruefung> quelle_pruefen(Speicher& speicher, int64_t gespraech, int64_t erinnerung,
                                       Quellenleser& quellen);

}  // namespace tamrek::mitarbeiter
