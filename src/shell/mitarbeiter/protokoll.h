#pragma once

#include "mitarbeiter/quellen.h"
#include "shell/werkzeuge/gang.h"
#include "shell/werkzeuge/werkzeuge.h"

// A model says "Eingetragen" whether it is true or not. So the program itself says in the conversation what a
// job has changed and what came to nothing. Messages of this kind ("aktion") hold JSON for the page, which
// names them for the model in `vermerk`; they stay as they were written.
namespace tamrek::mitarbeiter {

// A call's arguments with what their ids stand for. Before the call, which may change that.
Json benannt(Gang& gang, const werkzeuge::Werkzeug& werkzeug, Json argumente);

// For the model, behind what it has done: which entry that was and what was there before, since the user may
// want it back. Texts with so many characters.
std::string weg_zurueck(const Json& benannte, const Json& ergebnis, size_t zeichen);

// What has happened without the user's yes. What he was asked for has a card, which tells it.
Result<void> getanes_zeigen(Gang& gang, std::string_view werkzeug, const Json& benannte,
                            const Json& ergebnis);
// … and what hasn't, though it was begun.
Result<void> ungetanes_zeigen(Gang& gang, std::string_view werkzeug, const Json& benannte,
                              const std::string& grund);

// What a company system is asked, with the words that it gets. It changes nothing there, but they leave the
// house.
Result<void> befragtes_zeigen(Gang& gang, std::string_view werkzeug, const Json& argumente);
std::unique_ptr<Quellenleser> fachquellen(Gang& gang);  // which say so themselves

// Below the answer that ends a job: the changes that were refused, and that no later call made good, or else
// that nothing was changed; and what still waits for a yes.
Result<void> bilanz_zeigen(Gang& gang);

// For the model: what was done or came to nothing in this conversation and in the background, the newest
// first.
Result<Json> taten(const Gang& gang);

}  // namespace tamrek::mitarbeiter
