#pragma once

#include "mitarbeiter/gedaechtnis.h"

// The user's say about a fact: which of its versions holds, or that it isn't used at all.
namespace tamrek::mitarbeiter {

struct Version {
  int64_t version = 0, nummer = 0;
  std::string text;
  int64_t beleg = 0;  // the message with the quotation
  std::string zitat, quelle;
  int64_t zeit = 0;
  FIELDS(version, nummer, text, beleg, zitat, quelle, zeit)
};
struct Konflikt {
  int64_t id = 0, alt = 0, neu = 0;  // versions
  std::string grund, status;         // "offen" or "geklärt"
  FIELDS(id, alt, neu, grund, status)
};
struct Verlauf {
  std::vector<Version> versionen;
  std::vector<Konflikt> konflikte;
  FIELDS(versionen, konflikte)
};
Result<Verlauf> erinnerung_verlauf(Speicher& speicher, int64_t gespraech,
                                   int64_t erinnerung);  // the newest first

struct Entscheid {
  int64_t id = 0;
  int64_t erwartet = 0, revision = 0;  // the version in force and the memory's revision that the user saw
  int64_t version = 0;                 // holds from now on
  bool sperren = false;                // or nothing of the fact is used any more
  FIELDS(id, erwartet, revision, version, sperren)
};
Result<void> erinnerung_entscheiden(Speicher& speicher, int64_t gespraech, const Entscheid& entscheid,
                                    int64_t jetzt);

}  // namespace tamrek::mitarbeiter
