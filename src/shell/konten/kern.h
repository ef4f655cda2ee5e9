#pragma once

#include <map>
#include <string>
#include <vector>

#include "app/api.h"
#include "app/dto/abgleich.h"
#include "base/grund.h"
#include "base/result.h"
#include "shell/konten/anbieter.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

// Attaching the mailboxes that are remembered.
namespace tamrek {

// The kernel, for changes of accounts. Others keep it for moments only, so it is waited for; refused as in
// use is who would have to wait long for a sync.
base::Result<base::Sperre<tamrek_app::Api>::Griff, base::SperreFehler> kern_abwarten(AppState& state);

struct Anschluss {
  std::vector<std::string> klagen;                 // German sentences about mailboxes that are not attached
  bool spaeter = false;                            // another try may succeed without the user
  std::map<std::string, base::Klage> unverbunden;  // why own accounts can't be opened
};

// Attaches all that are not attached yet, but for the account `ausser` and the mailboxes shared with it.
Anschluss uebrige_anschliessen(tamrek_app::Api& kern, const Anbieter& anbieter,
                               const std::string& ausser = "");

// Leaves what is wrong as a notice, in place of what was wrong before.
void anschluss_melden(AppState& state, const Anschluss& bericht);

// Makes the kernel, whose lock the caller holds, the one of the remembered main account, with all other
// mailboxes and their watchers. What is wrong is left as a notice.
void kern_erneuern(AppState& state, tamrek_app::Api& kern);
// The passwords that this takes: read before the kernel is locked, and kept until it is done.
std::shared_ptr<void> kennwoerter_bereitlegen(const AppState& state,
                                              std::vector<std::string> neue_konten = {});

// For whoever asks for his mail: also of a mailbox that is missing because the keychain was left locked. Its
// password is asked for at once.
Result<tamrek_app::SyncResultDto> von_hand_abgleichen(AppState& state);

// Takes what is left of removed accounts off the disk. Nobody waits for that, and the next start goes on with
// it.
void entfernte_loeschen(AppState& state);

// Does so for the first time, beside the window, and again for as long as something is missing: another
// program may still have the mailboxes, or the keychain not be open. Answers when the kernel is locked.
void kern_oeffnen(AppState& state);

}  // namespace tamrek
