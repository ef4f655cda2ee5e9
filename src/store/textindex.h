#pragma once

#include "store/store.h"

// What the search by the beginnings of words (src/search) takes into its own index.
namespace tamrek_store {

// What the search indexes take of a message.
struct Indexzeile {
  ItemId id;
  FolderId folder;
  std::string subject, body_text;
  std::string sender;  // the name, else the address
  int64_t received_at = 0;
  FIELDS(id, folder, subject, body_text, sender, received_at)
};

struct Textindexzeile {
  int64_t lauf = 0;
  AccountId account;
  std::optional<Indexzeile> nachricht;  // none: not there any more, or in the trash or the junk folder
  ItemId id;
};

// What the text index has yet to look at again, the oldest first. The store notes it with every change.
Result<std::vector<Textindexzeile>> textindex_offen(Store& store, int64_t nach, uint32_t n);
Result<void> textindex_erledigt(Store& store, int64_t bis);
// Notes every message, or the rest of them when that was cut off the last time.
Result<void> textindex_alles(Store& store, bool von_vorn);

}  // namespace tamrek_store
