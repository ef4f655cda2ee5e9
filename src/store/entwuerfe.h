#pragma once

#include "core/auftrag.h"
#include "store/store.h"

// Drafts that a newer version, or the sent letter, takes the place of.
namespace tamrek_store {

// Whether this is the id of a draft that the provider has yet to get: the mark of the job that brings it
// there.
bool nur_hier(std::string_view id);
// From now on the draft has this id, when it is known.
Result<void> entwurf_angekommen(Store& store, std::string_view account, std::string_view marke,
                                const std::optional<ItemId>& id);

// Mail that appears among the drafts before its job is known to be through: a draft, which stands here under
// its mark until then, or a letter on its way.
struct Entstehende {
  std::string client_token;
  FolderId ordner;
  FIELDS(client_token, ordner)
};
Result<std::vector<Entstehende>> entstehende(Store& store, std::string_view account);

// Hides the draft and queues the job that takes it away once the job `nach` is through. For a transaction.
Result<void> entwurf_ersetzen(Store& store, std::string_view account, const tamrek_core::DropDraft& entwurf,
                              std::string_view nach, int64_t now);
// That `nach`, by the id of the draft or by the job that takes it away.
Result<std::optional<std::string>> ersetzt_durch(Store& store, std::string_view account, std::string_view id);
std::string_view ersatz_fuer(std::string_view auftrag);
// The job `nach` was given up, and what it would have made with it: the former draft counts again.
Result<void> ersatz_aufheben(Store& store, std::string_view nach);

}  // namespace tamrek_store
