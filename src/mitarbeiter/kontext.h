#pragma once

#include "agent/provider.h"
#include "mitarbeiter/speicher.h"

// What the model gets to see with each step of a job: the rules, the conversation as far back as it fits,
// what the assistant remembers, and what the job has done so far.
namespace tamrek::mitarbeiter {

// A guess from the number of bytes, three to a token. There is no tokenizer.
constexpr size_t token(size_t bytes) {
  return (bytes + 2) / 3;
}
// What a conversation may add to a request before it counts as long.
size_t verlaufsbudget(const KontextEinstellungen& grenzen);
size_t request_token(const tamrek_agent::JsonRequest& anfrage);

// A round is what the user said and the answers to it.
using Runde = std::vector<Chatnachricht>;
std::vector<Runde> runden(std::vector<Chatnachricht> nachrichten);

// What the conversation's next request may quote: up to the message that a job answers, without what other
// jobs wrote later.
Result<std::vector<Chatnachricht>> kontext_nachrichten(Speicher& speicher, int64_t gespraech,
                                                       std::optional<int64_t> bis);

// Completes a request that has everything but its user text. `auftrag` is what that says about the job; `bis`
// the message that the job answers. Whole rounds and whole memories go in or stay out. In a long conversation
// long messages before the last round are told by their ends.
Result<tamrek_agent::JsonRequest> zusammenstellen(Speicher& speicher, int64_t gespraech,
                                                  const KontextEinstellungen& grenzen,
                                                  tamrek_agent::JsonRequest anfrage, base::Json auftrag,
                                                  std::optional<int64_t> bis);

// The calls and results of a job so far. Long ones go into the archive, where the model can read them again,
// and leave a short preview; those that a small window has no room for leave only their place there.
Result<base::Json> dialog(Speicher& speicher, int64_t gespraech, const KontextEinstellungen& grenzen,
                          int64_t arbeit, const base::Json& schritte, std::string_view auftrag);

// A result with fewer entries in its longest lists, so that it can still be read as what it is. What the
// words of the job speak of stays longest. No object when that doesn't make it short enough.
base::Json mit_kuerzeren_listen(base::Json ergebnis, size_t bytes, std::string_view auftrag);

}  // namespace tamrek::mitarbeiter
