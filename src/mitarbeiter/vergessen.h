#pragma once

#include "mitarbeiter/speicher.h"

// What has to leave the assistant's database for good.
namespace tamrek::mitarbeiter {

// The jobs whose answers may repeat texts of these mailboxes, and the user's messages that they answered. An
// answer that has read nothing itself speaks of what was said before it.
struct Herkunft {
  std::vector<int64_t> arbeiten, fragen;
};
// `eigenstaendige`: jobs that stand for themselves, whatever was said before them.
Result<Herkunft> herkunft(Speicher& speicher, const std::vector<std::string>& konten,
                          const std::vector<int64_t>& eigenstaendige = {});

// Of a mailbox that was removed: ends its waiting jobs and cards, and takes out its texts, the results of
// tools, and what was said and remembered on the ground of them. What the user himself has written stays, and
// so does what was done in other mailboxes.
Result<void> postfach_vergessen(Speicher& speicher, const std::string& konto, int64_t jetzt);

// Takes out of finished jobs what they have read: nobody needs it any more, and the mailboxes may have lost
// it by tomorrow. Whose it was stays known.
Result<void> erledigtes_leeren(Speicher& speicher);

// Of mailboxes that are switched off for models, and of no others: the model no longer sees what was said on
// the ground of their texts, and work that knows them ends. The user does, and all comes back with them.
Result<void> verbergen(Speicher& speicher, const std::vector<std::string>& konten, int64_t jetzt);

// Deletes a rule or memory that the user has told it to keep, and answers its text; none when there is none.
// The chat in which it was told stays, but the model no longer sees that, nor the text anywhere else.
// `restlos` has to follow.
Result<std::optional<std::string>> vergessen(Speicher& speicher, int64_t id);

// … and a job that isn't stored yet, without what it has read of that in the memory.
Auftrag ohne_vergessenes(Auftrag inhalt, const std::string& text);

// Takes everything out of facts. Their rows stay, so that nothing else ever gets their numbers.
Result<void> fakten_leeren(Speicher& speicher, const std::vector<int64_t>& erinnerungen);

// Overwrites what a deletion has left in the database's files. Does nothing when that is done.
Result<void> spuren_tilgen(Speicher& speicher);
Result<void> spuren_merken(Speicher& speicher);  // … that there is something to overwrite
// The same for a user who was just told that it is `getan`: a failure says what is still there.
Result<void> restlos(Speicher& speicher, std::string_view getan);

}  // namespace tamrek::mitarbeiter
