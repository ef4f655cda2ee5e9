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
std::string dateikennung(std::string_view name);  // of one of its files
Result<std::optional<tamrek_core::AnhangInhalt>> datei_des_entwurfs(tamrek_store::Store& store,
                                                                    std::string_view marke,
                                                                    std::string_view kennung);

// What a letter that goes on with the draft has to bring along as `stand`.
Result<std::string> heutiger_stand(tamrek_store::Store& store, std::string_view konto, std::string_view id);
// An error when the draft was sent, or when there is a newer version of it.
Result<void> noch_gueltig(tamrek_store::Store& store, const Vorgaenger& entwurf);
// Lets the job `marke` take the place of the draft. One that says something else by now stays beside it.
tamrek_store::Result<void> ersetzen(tamrek_store::Store& store, const Vorgaenger& entwurf,
                                    std::string_view marke, int64_t now);

}  // namespace tamrek_app
