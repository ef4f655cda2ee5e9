#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "app/fehler.h"
#include "base/worker.h"
#include "shell/rahmen/zustand.h"
#include "store/postausgang.h"

// Carries the outbox to the providers. Each mailbox goes its own way, so that a silent server holds up
// nobody else's mail, and none of them waits for a sync.
namespace tamrek {

struct Postausgang {
  explicit Postausgang(AppState& state);

  struct Laeufe {
    base::Worker alle;  // wakes those of the mailboxes
    std::map<std::string, base::Worker> je_konto;
    struct Wiederholung {
      int64_t um = 0;      // by laufzeit_ms(); 0 when none is to come
      int vergeblich = 0;  // runs one after the other that got no answer
    };
    std::map<std::string, Wiederholung> spaeter;  // of each account
  };
  base::Sperre<Laeufe> laeufe;
};

// To be called when a job is stored, without holding a lock.
void postausgang_im_hintergrund(AppState& state);

// Whether jobs are on their way just now.
bool postausgang_laeuft(AppState& state);

// Says which jobs don't go on by themselves, or wait for the user to make room, and which letters had gone
// before they were taken back.
void postausgang_melden(AppState& state);

// To be called when the user has discarded a job: what was to follow on it comes to nothing, and the message
// that it was to change is read anew.
void nach_dem_verwerfen(AppState& state);

// Reads folders in which a job has made something. Servers may take some seconds to show sent mail there.
void nachlesen(AppState& state, const std::string& konto, const std::set<std::string>& ordner);

// Hands the open jobs of one mailbox to its provider and answers how many it carried out.
tamrek_app::Result<uint64_t> postausgang_leeren(AppState& state, const std::string& konto);

}  // namespace tamrek
