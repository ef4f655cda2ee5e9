#pragma once

#include "shell/rahmen/zustand.h"

// What the program tidies up beside the user's work.
namespace tamrek {

// Fills the full-text table anew once it was emptied, for it was damaged: in small steps between the user's
// own.
void volltext_aufbau_starten(AppState& state);

// Gives memory back that the start, a sync or a search left behind, which the heap would keep for later.
void aufraeumen_im_speicher_starten(AppState& state);

// Keeps a copy of what exists on this computer only, and renews it within a minute; or now (`nur`:
// one table), and answers whether that went well.
void sicherheitskopie_starten(AppState& state);
bool sicherheitskopie_erneuern(AppState& state, std::string_view nur = {});
bool assistenten_sichern(AppState& state);

}  // namespace tamrek
