#pragma once

#include "shell/werkzeuge/gang.h"

// What the chat shows of the assistant, and the one way to change its settings.
namespace tamrek::mitarbeiter {

// Checks and stores what is new in the settings. What had to wait for that goes on.
Result<void> einstellen(const AppState& state, Speicher& speicher, const NeueEinstellungen& neue);

// What the times of mail are compared with: the servers' clock, as far as it is known.
int64_t zeit_der_post(const AppState& state);

// `modell` is the name of the language model, none when there is none.
Result<Json> stand(Speicher& speicher, int64_t gespraech, const std::filesystem::path& datenverzeichnis,
                   const std::optional<std::string>& modell);
Result<void> gelesen(Speicher& speicher, int64_t bis);        // the user has seen what was said by itself
Result<Json> ausfuhr(Speicher& speicher, int64_t gespraech);  // the whole conversation

}  // namespace tamrek::mitarbeiter
