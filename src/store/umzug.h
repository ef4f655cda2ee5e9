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
// Whether the provider still has a message in these folders that the user has taken out of them.
Result<bool> noch_darin(Store& store, std::string_view account, const std::vector<FolderId>& ordner);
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
// Its tasks and what the assistant knows about it go over to the message that it is now. That one may have
// come first, or comes later.
Result<void> vermisste_beerben(Store& store, std::string_view account, std::string_view id);
Result<void> vermisste_ist_da(Store& store, const tamrek_core::Message& message);

// Whether the id is, or was, a message of this mailbox. Windows and pages may name any; the server would move
// and delete an appointment as readily.
Result<bool> war_nachricht(Store& store, std::string_view account, std::string_view id);

// Whether the message was here before under another id: it was only moved, and is no news.
Result<bool> nur_umgezogen(Store& store, std::string_view account, std::string_view id);

// The stored message that a window has shown under this id, wherever it was filed since, here or on another
// device. For reading only: to change a message, one has to know more surely which it is. The same id
// when there is none.
Result<ItemId> gezeigte_kennung(Store& store, std::string_view account, std::string_view id);
struct Anhangort {
  ItemId nachricht;
  std::string anhang;
};
// Attachments have other ids in another folder, too.
Result<Anhangort> gezeigter_anhang(Store& store, std::string_view account, std::string_view nachricht,
                                   std::string_view anhang);

}  // namespace tamrek_store
