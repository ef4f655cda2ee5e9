#pragma once

#include <chrono>
#include <stop_token>
#include <string>

#include "shell/zustand.h"

// What the background tasks share. They run on the pool, hold the state for as long as the process lives and
// report through the notice and the counter of changes only.
namespace tamrek {

// Replaces the notice that the user interface shows.
void hinweis_setzen(AppState& state, std::optional<std::string> text);

// Lets time pass and tells whether the task should go on. Tests make all pauses shorter.
bool pause(const AppState& state, std::chrono::milliseconds dauer, const std::stop_token& stop = {});

// Ends the task that the place stands for, without waiting for it, and remembers another one there.
void hintergrund_ersetzen(base::Sperre<std::optional<std::stop_source>>& platz,
                          std::optional<std::stop_source> neu);

// Carries the outbox to the providers, behind whatever works with the kernel just now. With `zaehlen` the
// counter of changes goes up when something was carried out; with `klagen` a failure of the outbox itself
// becomes a notice. To be called when the job is stored and without holding a lock.
void postausgang_im_hintergrund(AppState& state, bool zaehlen, bool klagen = false);

// Does the same for whoever holds the kernel for long: carries out what was queued since the last time.
// Answers whether there is more.
bool postausgang_mitnehmen(AppState& state, tamrek_app::Api& kern);

// Fills the full-text table with mail from before it existed, in small steps between the user's own.
void volltext_aufbau_starten(AppState& state);

}  // namespace tamrek
