#pragma once

#include <stop_token>

#include "shell/werkzeuge/gang.h"

namespace tamrek::mitarbeiter {

// One step of a job: at most one question to the model and one call of a tool. What it has reached is stored
// with the job, so the next step, perhaps after a restart, goes on from there. An error ends the job.
// `stop` ends the question.
Result<void> schritt(AppState& state, Speicher& speicher, Arbeit arbeit, const std::stop_token& stop = {});

}  // namespace tamrek::mitarbeiter
