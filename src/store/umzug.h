#pragma once

#include "store/store.h"

// Messages on their way into another folder.
namespace tamrek_store {

// A message that the user has moved and the provider hasn't yet.
struct Umziehende {
  ItemId id;
  std::string internet_id;
  FolderId ziel;
  FIELDS(id, internet_id, ziel)
};

// The message of the job stands where the job takes it, or again where it stood before. To be called when
// the job is queued or tried again, and when it is taken back or given up.
Result<void> umzug_zeigen(Store& store, std::string_view client_token);
Result<void> umzug_verbergen(Store& store, std::string_view client_token);
Result<bool> zieht_um(Store& store, std::string_view account, std::string_view id);
// Those that the provider still has elsewhere.
Result<std::vector<Umziehende>> umziehende(Store& store, std::string_view account);
// A moved message has another id: what only this computer knows about it follows, its tasks and open jobs
// included.
Result<void> nachricht_umziehen(Store& store, std::string_view account, std::string_view id,
                                std::string_view new_id);

// A sync is about to take the message out. Another device may only have moved it, which gives it another id,
// and a window may still show it under the old one. What is done with it there is queued with what it is
// found again by at the provider.
Result<void> vermissen(Store& store, std::string_view account, std::string_view id);
Result<void> vermisste_beschreiben(Store& store, std::string_view account, std::string_view id,
                                   std::string_view client_token);

}  // namespace tamrek_store
