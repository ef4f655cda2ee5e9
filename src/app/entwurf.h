#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "app/dto/sendung.h"
#include "app/fehler.h"
#include "core/backend.h"
#include "store/store.h"

// A draft that the user saves stands among the drafts at once, and takes the place of the one that it went on
// with. Until the provider has it, its text and its files lie in the outbox.
namespace tamrek_app {

// What stands among the drafts until the provider has made it; none where the mailbox has no folder for
// drafts.
Result<std::optional<tamrek_core::Message>> vorlaeufiger_entwurf(tamrek_store::Store& store,
                                                                 const std::string& konto,
                                                                 const std::string& marke,
                                                                 const NeueSendung& sendung, std::string text,
                                                                 int64_t now);
Result<std::optional<tamrek_core::AnhangInhalt>> datei_des_entwurfs(tamrek_store::Store& store,
                                                                    std::string_view marke,
                                                                    std::string_view kennung);

// An error when the draft was sent, or when there is a newer version of it.
Result<void> noch_gueltig(tamrek_store::Store& store, const Vorgaenger& entwurf);
// The version that the user had before them; "" while the provider has none.
tamrek_store::Result<std::string> gesehene_fassung(tamrek_store::Store& store, const Vorgaenger& entwurf);
// Lets the job `marke` take the place of the draft. One that somebody has changed since stays beside it.
tamrek_store::Result<void> ersetzen(tamrek_store::Store& store, const Vorgaenger& entwurf,
                                    std::string_view marke, int64_t now);

}  // namespace tamrek_app
