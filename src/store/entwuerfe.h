#pragma once

#include "core/auftrag.h"
#include "store/nachrichten_lesen.h"
#include "store/store.h"

// Drafts that a newer version, or the sent letter, takes the place of.
namespace tamrek_store {

// Whether this is the id of a draft that the provider has yet to get: the mark of the job that brings it
// there.
bool nur_hier(std::string_view id);
// From now on the draft has this id and version. Without an id it is none any more: somebody has sent it.
Result<void> entwurf_angekommen(Store& store, std::string_view account, std::string_view marke,
                                const std::optional<ItemId>& id, std::string_view fassung);

// Mail that appears among the drafts before its job is known to be through: a draft, which stands here under
// its mark until then, or a letter on its way.
struct Entstehende {
  std::string client_token;
  FolderId ordner;
  FIELDS(client_token, ordner)
};
Result<std::vector<Entstehende>> entstehende(Store& store, std::string_view account);

// The version of a draft that a window saved itself, however late the provider answered; "" until then.
Result<std::string> gespeicherte_fassung(Store& store, std::string_view marke);
// … and the one that it has now, as far as anybody here knows.
Result<std::string> heutige_fassung(Store& store, std::string_view account, std::string_view id);
// Other programs file letters among the drafts, too.
Result<bool> ist_entwurf(Store& store, std::string_view account, std::string_view id);

// What lies here of a letter, by the mark of the job that has sent it.
Result<std::optional<Nachrichtenstelle>> gesendete_kopie(Store& store, std::string_view marke);

struct AbgelehnterBrief {
  AccountId konto;
  std::string mime;
  FIELDS(konto, mime)
};
Result<std::optional<AbgelehnterBrief>> abgelehnter_brief(Store& store, std::string_view marke);

// Hides the draft and queues the job that takes it away once the job `nach` is through, unless it has another
// version by then. For a transaction.
Result<void> entwurf_ersetzen(Store& store, std::string_view account, std::string_view id,
                              std::string_view fassung, std::string_view nach, int64_t now);
Result<std::optional<std::string>> ersetzt_durch(Store& store, std::string_view account,
                                                 std::string_view id);  // that `nach`
// Nobody misses a version that the provider has yet to get once there is a newer one, or the letter is sent.
// While the letter waits it may still be taken back. False: there was none. Not for a transaction.
Result<bool> ueberholte_fassungen_streichen(Store& store, std::string_view account);
// The job `nach` was given up, and what it would have made with it: the former draft counts again.
Result<void> ersatz_aufheben(Store& store, std::string_view nach);
// … and the message that the letter of this job answers is as it was before.
Result<void> brief_aufheben(Store& store, std::string_view nach);

}  // namespace tamrek_store
