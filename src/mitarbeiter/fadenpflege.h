#pragma once

#include <variant>

#include "base/result.h"
#include "mitarbeiter/gedaechtnisstand.h"

// The user puts the threads of a topic in order. The last such change can be undone until anything else
// changes the memory.
namespace tamrek::mitarbeiter {

struct Einstellen {
  static constexpr std::string_view art = "einstellen";
  int64_t id = 0;  // a fact
  PflegeEinstellung einstellung;
  FIELDS(id, einstellung)
  static constexpr bool only_known_keys = true;
};
struct Umbenennen {
  static constexpr std::string_view art = "umbenennen";
  int64_t faden = 0;
  std::string titel;
  FIELDS(faden, titel)
  static constexpr bool only_known_keys = true;
};
struct Zusammenfuehren {  // two threads
  static constexpr std::string_view art = "zusammenfuehren";
  int64_t quelle = 0, ziel = 0;
  FIELDS(quelle, ziel)
  static constexpr bool only_known_keys = true;
};
struct Zuordnen {  // a fact to a thread
  static constexpr std::string_view art = "zuordnen";
  int64_t id = 0, ziel = 0;
  FIELDS(id, ziel)
  static constexpr bool only_known_keys = true;
};
struct Abtrennen {  // a fact into a new thread
  static constexpr std::string_view art = "abtrennen";
  int64_t id = 0;
  std::string titel;
  FIELDS(id, titel)
  static constexpr bool only_known_keys = true;
};
struct Rueckgaengig {
  static constexpr std::string_view art = "rueckgaengig";
  int64_t id = 0;  // in the journal
  FIELDS(id)
  static constexpr bool only_known_keys = true;
};
struct IndexLeeren {  // the vectors of the topic's facts; a search makes them again
  static constexpr std::string_view art = "index_leeren";
  static constexpr void each_field(auto&, auto&&) {}
  static constexpr bool only_known_keys = true;
};

// As JSON: the fields of what is to be done, and its name under "art".
struct Pflegebefehl {
  std::variant<Einstellen, Umbenennen, Zusammenfuehren, Zuordnen, Abtrennen, Rueckgaengig, IndexLeeren> was;
  static base::Result<Pflegebefehl, base::ReadError> read_json(const base::Json& json);
};

struct Pflegeort {
  int64_t revision = 0;  // of the memory that the user saw
  std::filesystem::path datenverzeichnis;
};
Result<void> pflege_befehl(Speicher& speicher, int64_t gespraech, const Pflegebefehl& befehl,
                           const Pflegeort& ort, int64_t jetzt);
Result<std::vector<Protokollzeile>> pflege_protokoll(Speicher& speicher, int64_t gespraech);  // the newest 20

}  // namespace tamrek::mitarbeiter
