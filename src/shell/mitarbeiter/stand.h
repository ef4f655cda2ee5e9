#pragma once

#include "shell/werkzeuge/gang.h"

// What the chat shows of the assistant, and the one way to change its settings.
namespace tamrek::mitarbeiter {

// Checks and stores the settings. What had to wait for a change in them goes on.
Ergebnis<void> einstellen(Speicher& speicher, const std::filesystem::path& datenverzeichnis,
                          const Einstellungen& neu);

// `modell` is the name of the language model, none when there is none.
Ergebnis<Json> stand(Speicher& speicher, const std::filesystem::path& datenverzeichnis,
                     const std::optional<std::string>& modell);
Ergebnis<Json> ausfuhr(Speicher& speicher);  // the whole conversation

}  // namespace tamrek::mitarbeiter
