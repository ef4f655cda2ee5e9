#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"
#include "core/postfachart.h"
#include "shell/konten/anbieter.h"
#include "shell/rahmen/zustand.h"

// Mailboxes of other people that the user may open.
namespace tamrek_app {
class Api;
}

namespace tamrek {

// How a shared mailbox is remembered.
struct Freigabe {
  std::string adresse;
  tamrek_core::Postfachweg weg;
  std::string server, benutzer, geraet;  // of Exchange
  std::string haupt;                     // the account that may open it
};

struct FreigabeFehler {
  std::string text;
  bool belegt = false;  // the kernel was in use; another try may succeed
};

// Attaches and remembers the mailbox and begins its first sync. `backend` stays here when
// the kernel was in use. A background task passes its stop token, since the account may go meanwhile.
// `dauert` is called when an earlier removal of the mailbox has to end first.
base::Result<void, FreigabeFehler> freigabe_uebernehmen(
    AppState& state, const Freigabe& freigabe, std::unique_ptr<tamrek_core::Backend>& backend,
    const std::stop_token& stop = {}, const std::function<void()>& dauert = [] {});

std::string geraetekennung();

using Angebotene = std::vector<std::pair<std::string, std::unique_ptr<tamrek_core::Backend>>>;

// The mailboxes that the server offers the user and that are not remembered yet. Takes 15 seconds at most.
Angebotene ews_freigaben_vorbereiten(const AppState& state, const EwsZugang& zugang);
void ews_freigaben_anbinden(tamrek_app::Api& kern, Angebotene postfaecher, const EwsZugang& zugang);

// Looks now and every hour, until it is stopped, what the server offers: adds what is new, removes what was
// withdrawn for good.
std::stop_source freigaben_entdecken(AppState& state, const EwsZugang& zugang);

}  // namespace tamrek
