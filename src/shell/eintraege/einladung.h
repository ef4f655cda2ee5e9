#pragma once

#include <optional>
#include <string>

#include "core/modell.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {

// Answers an invitation by the id of its message, which then lies in the bin, as on every device of the user.
// The answer can be changed there, or by the id that the message had before.
Result<void> einladung_beantworten(AppState& state, const Kontowahl& konto, const std::string& nachricht,
                                   tamrek_core::Einladungsantwort antwort,
                                   const std::optional<std::string>& kommentar, bool senden);

}  // namespace tamrek
