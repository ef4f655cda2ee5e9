#pragma once

#include <map>
#include <optional>
#include <stop_token>
#include <string>

#include "shell/konten/anbieter.h"
#include "shell/rahmen/zustand.h"

// Watchers listen to mailboxes, fetch what is new at once and announce new mail: one for each of the user's
// own accounts and one for each mailbox shared with them. None is ever waited for, since they may wait for
// the kernel's lock themselves. The caller of these functions holds that lock, so that the accounts can't
// change meanwhile.
namespace tamrek {

struct Waechterstand {
  base::Sperre<std::map<std::string, std::stop_source>> je_postfach;
  base::Sperre<std::optional<std::stop_source>> freigaben_suche;
};

// All anew, also the search for mailboxes shared with the main account: passwords may have changed.
void waechter_starten(AppState& state);
// After a mailbox has come or gone; the others listen on.
void waechter_anpassen(AppState& state);
void waechter_anhalten(AppState& state);

// How to reach the remembered main account; none when it is not on an Exchange server or has no password.
std::optional<EwsZugang> haupt_ews_zugang(const AppState& state);

}  // namespace tamrek
