#pragma once

#include "store/store.h"

// Messages on their way into another folder, or out of the mailbox. Those wait with their job, as messages of
// the account "outbox" that have its mark for an id. Nobody who reads a mailbox sees them there, and they go
// with the job.
namespace tamrek_store {

// The message of the job stands where the job takes it, or again where it stood before. To be called when
// the job is queued or tried again, and when it is taken back or given up.
Result<void> umzug_zeigen(Store& store, std::string_view client_token);
Result<void> umzug_verbergen(Store& store, std::string_view client_token);
Result<bool> zieht_um(Store& store, std::string_view account, std::string_view id);
// Whether the provider still has a message in these folders that the user has taken out of them.
Result<bool> noch_darin(Store& store, std::string_view account, const std::vector<FolderId>& ordner);

}  // namespace tamrek_store
