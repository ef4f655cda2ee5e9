#pragma once

#include "mitarbeiter/speicher.h"
#include "shell/werkzeuge/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

// What the assistant has written it knows: drafts, letters that have gone, and cards. The model is told all
// of it with its number, and changes something by naming that number and what is to be different.
namespace tamrek::mitarbeiter {

// The newest version of each in this conversation, the newest first. A draft is as it stands in the mailbox
// today, whoever has written in it.
Result<std::vector<Geschriebenes>> geschriebenes(const Gang& gang);

// What a stop in this conversation comes too late for, as the user reads it: letters that lie in the outbox,
// and what is being carried out. "": nothing.
Result<std::string> nicht_zu_stoppen(const AppState& state, Speicher& speicher, int64_t gespraech);

// What was written as the model reads it, as far as there is room for it. Null: there is nothing.
Json gezeigt(const std::vector<Geschriebenes>& alle, size_t bytes);

// A call that changes something of these.
struct Aenderung {
  int64_t karte = 0;                      // whose place it takes; 0: none
  Json entwurf;                           // … and the draft
  bool liegt_vor = false;                 // the draft or the card says just this already
  std::vector<std::string> uebergangene;  // fields that were left empty, and stay as they were
};
// Completes the arguments of a call that names one of these in "ersetzt". What it doesn't name is as it was.
// Nothing when it names none.
tamrek::Result<Aenderung> uebernehmen(const Gang& gang, const werkzeuge::Werkzeug& werkzeug,
                                      std::string_view name, const Json& ersetzt, Json& argumente);

// The user doesn't want it any more. What stays all the same he is told.
Result<void> zuruecknehmen(const Gang& gang, int64_t nummer);

// The steps of a job with its calls as the model has made them, without what the program notes and fills in.
Json wie_gerufen(const Gang& gang);

}  // namespace tamrek::mitarbeiter
