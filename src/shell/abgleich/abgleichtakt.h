#pragma once

#include <chrono>
#include <expected>
#include <string>
#include <vector>

#include "app/dto/abgleich.h"
#include "app/fehler.h"
#include "shell/abgleich/postfachlagen.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

// Brings the mailboxes up to date.
namespace tamrek {

// What came of the last time that the program did so by itself.
struct Abgleichbericht {
  struct Zubehoer {
    std::string konto;
    bool kalenderDa = false;  // its appointments are up to date
    FIELDS(konto, kalenderDa)
  };
  uint64_t nummer = 0;  // 0: not yet
  std::optional<tamrek_app::SyncResultDto> ergebnis;
  std::optional<base::Klage> fehler;  // why there is no result
  std::vector<Zubehoer> zubehoer;     // empty when it was not its turn
  std::vector<Postfachlage> lagen;    // as they are now
  FIELDS(nummer, ergebnis, fehler, zubehoer, lagen)
};

// All mail, now.
Result<tamrek_app::SyncResultDto> abgleichen(AppState& state);

// Appointments, contacts, tasks and notes, now: of one mailbox, or of all.
tamrek_app::Result<tamrek_app::ZubehoerDto> zubehoer_abgleichen(AppState& state, const std::string& konto);
std::vector<Abgleichbericht::Zubehoer> zubehoer_abgleichen(AppState& state);

// From now on after each such time, and every third time also appointments, contacts, tasks and notes. The
// time that the computer sleeps counts: what others entered over night is there soon after it wakes up.
void abgleichtakt_starten(AppState& state, std::chrono::milliseconds abstand);

}  // namespace tamrek
