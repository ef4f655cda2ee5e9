#pragma once

#include "mitarbeiter/gedaechtnis.h"

// With an answer the assistant may offer to look after its memory. Accepting only asks it to prepare
// something; it changes nothing.
namespace tamrek::mitarbeiter {

struct Vorschlag {
  std::string_view art;  // "widerspruch", "abgelaufen", "quelle", "pflege" or "bereinigung"
  int64_t ziel = 0;      // the fact or the archive's topic
  std::string frage, annehmen, spaeter;
  base::Json daten;  // what it is about; it is made again only when that has changed
};
// About the facts that the answer has used, the most urgent first.
std::vector<Vorschlag> kandidaten(const std::vector<Fakt>& fakten, const std::vector<int64_t>& geladen);

std::vector<int64_t> geladene_erinnerungen(const base::Json& auftrag);  // as zusammenstellen() completed it

// Ends a chat job with its answer and at most one suggestion. False as for Speicher::antworten.
Result<bool> antwort_speichern(Speicher& speicher, int64_t gespraech, int64_t arbeit, std::string antwort,
                               const std::vector<int64_t>& geladen, int64_t jetzt);

// Adds to an answer, as long as it is the last word, that what the user told in his message contradicts what
// he has told before.
Result<void> widerspruch_melden(Speicher& speicher, int64_t gespraech, int64_t arbeit, int64_t nachricht,
                                int64_t jetzt);

}  // namespace tamrek::mitarbeiter
