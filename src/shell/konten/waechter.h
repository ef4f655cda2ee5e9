#pragma once

#include <map>
#include <optional>
#include <stop_token>
#include <string>

#include "shell/konten/anbieter.h"
#include "shell/rahmen/zustand.h"

// Watchers listen to mailboxes, fetch what is new at once and announce new mail: one for each of the user's
// own accounts and one for each mailbox shared with them. Beside them, somebody looks for newly shared
// mailboxes through each Exchange account. None is ever waited for, since they may wait for the kernel's lock
// themselves. The caller of these functions holds that lock, so that the accounts can't change meanwhile.
namespace tamrek {

struct Waechterstand {
  using Laufende = std::map<std::string, std::stop_source>;  // by mailbox
  base::Sperre<Laufende> horchende, suchende;
};

// All anew: passwords may have changed.
void waechter_starten(AppState& state);
// After a mailbox has come or gone; the others listen on.
void waechter_anpassen(AppState& state);
void waechter_anhalten(AppState& state);

}  // namespace tamrek
