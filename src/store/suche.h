#pragma once

#include "store/store.h"

// Full-text search, and what the search by the beginnings of words (src/search) takes into its own index.
namespace tamrek_store {

// At most `grenze` messages, the best or the newest; in any case the newest come first. The empty account or
// folder means all.
Result<Suchfunde> volltext_suchen(Store& store, std::string_view query, std::string_view account,
                                  std::string_view folder, const Suchfilter& filter, uint32_t grenze,
                                  bool newest_first);
// The number of messages that aren't in the full-text table yet; the other one takes some in and answers the
// same.
Result<uint64_t> volltext_offen(Store& store);
Result<uint64_t> volltext_aufbauen(Store& store, uint32_t batch);

Result<std::vector<Indexzeile>> indexzeilen(Store& store, std::string_view account,
                                            const std::vector<ItemId>& ids);
// What the text index has yet to look at again, the oldest first. The store notes it with every change.
Result<std::vector<Textindexzeile>> textindex_offen(Store& store, int64_t nach, uint32_t n);
Result<void> textindex_erledigt(Store& store, int64_t bis);
// Notes every message, or the rest of them when that was cut off the last time.
Result<void> textindex_alles(Store& store, bool von_vorn);

}  // namespace tamrek_store
