#pragma once

#include "shell/mitarbeiter/prompt.h"

// What becomes of the model's decisions. Whether one of them happens at once, after the user's yes or not at
// all is up to werkzeuge/einlass.h; here it is carried out once, and recorded.
namespace tamrek::mitarbeiter {

// Errors end the job and are shown in the chat; what the model can mend goes back to it instead.
Result<void> entscheidung_ausfuehren(Gang& gang, Entscheidung entscheidung);
Result<void> freigabe_ausfuehren(Gang& gang);  // a job that carries an approved action
// … and one that finds out what has become of an action whose answer got lost. It makes nothing.
Result<void> klaeren(Gang& gang);

// The card of the job that waits for the user. Of one that is decided the model hears with the next step.
Result<std::optional<Aktion>> offene_karte(Gang& gang);

Result<std::string> auftragsworte(const Gang& gang);  // that tell what a job is about

// Says nothing when it is blank.
Result<void> melden(Gang& gang, std::string_view text, bool vom_modell = false);

}  // namespace tamrek::mitarbeiter
