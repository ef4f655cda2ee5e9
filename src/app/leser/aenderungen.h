#pragma once

#include "app/eingaben.h"
#include "app/fehler.h"
#include "store/postausgang.h"

// Edits of mail, which show here at once and wait in the outbox for the provider, and the outbox itself.
// `konto` is trimmed; without an account nothing happens.
namespace tamrek_app {

using tamrek_store::Store;

struct PostausgangDto;

// ---- edits
Result<void> gelesen_setzen(Store& store, const Kontowahl& konto, std::string_view id, bool read,
                            int64_t now);
Result<void> markiert_setzen(Store& store, const Kontowahl& konto, std::string_view id, bool flagged,
                             int64_t now);
// `brief`: the job that sends the answer. The provider gets the mark after it, or never.
Result<void> antwort_setzen(Store& store, const Kontowahl& konto, std::string_view id,
                            tamrek_core::Antwort antwort, int64_t now, std::string_view brief = {});
// `vorher`: those that the user saw; none: the ones that are stored here. What others have set since stays.
Result<void> kategorien_setzen(Store& store, const Kontowahl& konto, std::string_view id,
                               const std::vector<std::string>& namen, int64_t now,
                               const std::optional<std::vector<std::string>>& vorher = {});
// Both answer the mark of the job that moves the message; deleting for good answers "".
Result<std::string> verschieben(Store& store, const Kontowahl& konto, std::string_view id,
                                std::string_view ziel, int64_t now);
Result<std::string> loeschen(Store& store, const Kontowahl& konto, std::string_view id, int64_t now);

// ---- outbox jobs by their mark
Result<std::vector<PostausgangDto>> postausgang(Store& store);  // open ones of all accounts
Result<void> postausgang_erneut(Store& store, std::string_view marke, bool auch_angehalten = true);
Result<void> postausgang_verwerfen(Store& store, std::string_view marke);
Result<std::optional<tamrek_store::AuftragStand>> auftrag_stand(Store& store, std::string_view marke);
// `auch_gesendet`: also a letter that may have gone out; its user knows that.
Result<bool> auftrag_verwerfen_falls_offen(Store& store, std::string_view marke, bool auch_gesendet = true);

}  // namespace tamrek_app
