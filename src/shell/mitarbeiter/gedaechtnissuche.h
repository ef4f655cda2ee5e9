#pragma once

#include <chrono>
#include <memory>

#include "base/result.h"
#include "mitarbeiter/bedeutung.h"
#include "shell/rahmen/zustand.h"

// The search of the assistant's memory with the embedding model that the user has set up.
namespace tamrek::mitarbeiter {

// Null when there is none. Doesn't wait for a busy core; the error says why only words are searched.
base::Result<std::unique_ptr<Einbetter>> gedaechtnis_einbetter(AppState& state,
                                                               std::chrono::seconds hoechstens);

// As the assistant searches while it works: the user waits for an answer, so the model gets a moment only.
Result<base::Json> gedaechtnis_suchen(AppState& state, Speicher& speicher, int64_t gespraech,
                                      std::string_view frage);
// As the user does in the settings, who wants to know what is wrong with the model.
Result<base::Json> gedaechtnis_durchsuchen(AppState& state, Speicher& speicher, int64_t gespraech,
                                           std::string_view frage);

}  // namespace tamrek::mitarbeiter
