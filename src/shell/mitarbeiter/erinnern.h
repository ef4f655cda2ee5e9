#pragma once

#include "agent/provider.h"
#include "shell/werkzeuge/gang.h"

// What the memory has to do before the model answers in the chat, and after it.
namespace tamrek::mitarbeiter {

// What a request may hold: as the user has set it, and no more than the model can.
Result<KontextEinstellungen> kontextgrenzen(AppState& state, Speicher& speicher);

// Looks for what is known about the user's message. The hits go into the job. That it doesn't work is no
// reason to leave the user without an answer.
Result<void> erinnern(Gang& gang);

// A step of its own, once the user has his answer: learns from what he has told.
Result<void> lernen(Gang& gang);

// Once for each job: makes room when the conversation fills the window.
Result<void> platz_schaffen(Gang& gang, const tamrek_agent::LlmProvider& modell, std::string_view system,
                            const Json& auftrag);

// Compacts the conversation and books what that costs.
Result<bool> verdichten_buchen(Gang& gang, const tamrek_agent::LlmProvider& modell, bool ausdruecklich);

}  // namespace tamrek::mitarbeiter
