#pragma once

#include <optional>
#include <stop_token>
#include <vector>

#include "shell/konten/anbieter.h"
#include "shell/rahmen/zustand.h"

// Watchers listen to mailboxes, fetch what is new at once and announce new mail. There is
// one for the main account and one for each mailbox shared with it. Starting a kind first ends those of this
// kind that run. None is ever waited for, since they may wait for the kernel's lock themselves. Whoever calls
// these functions holds that lock, so that the accounts can't change meanwhile.
namespace tamrek {

struct Waechterstand {
  base::Sperre<std::optional<std::stop_source>> haupt, freigaben_suche;
  base::Sperre<std::vector<std::stop_source>> geteilte;
};

// All watchers and the search for delegated mailboxes, as the remembered main account wants them.
void waechter_starten(AppState& state);
// Only those of the mailboxes shared with `konto`, and only when that is the main account.
void geteilt_push_starten(AppState& state, const std::string& konto);
void waechter_anhalten(AppState& state);

// How to reach the remembered main account; none when it is not on an Exchange server or has no password.
std::optional<EwsZugang> haupt_ews_zugang(const AppState& state);

}  // namespace tamrek
