#pragma once

#include <string>

#include "app/dto/mail.h"
#include "app/leser.h"

namespace tamrek {

struct AppState;

// The draft in its newest version. Another device may have written on in it or sent it, so the provider is
// asked, but nobody waits long for that: what it says later counts when a letter takes the draft's place. Who
// takes its text waits for the pictures, too, which the provider alone may have: without them they would be
// lost. An error when it isn't, or no longer, among the drafts.
tamrek_app::Result<tamrek_app::MessageDetailDto> neuester_entwurf(AppState& state, tamrek_app::Leser& leser,
                                                                  const std::string& konto,
                                                                  const std::string& genannter,
                                                                  bool mit_text = true);

// … for whoever sends it or writes it anew from outside its window. What the user has typed there and not
// saved yet would be left out: an error.
tamrek_app::Result<tamrek_app::MessageDetailDto> ganzer_entwurf(AppState& state, tamrek_app::Leser& leser,
                                                                const std::string& konto,
                                                                const std::string& genannter);

// … as it is known here, for whoever only wants to read it.
tamrek_app::Result<tamrek_app::MessageDetailDto> hiesiger_entwurf(tamrek_app::Leser& leser,
                                                                  const std::string& konto,
                                                                  const std::string& genannter);

}  // namespace tamrek
