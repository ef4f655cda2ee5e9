#pragma once

#include "store/store.h"

// Storing, changing and deleting messages.
namespace tamrek_store {

Result<void> upsert_message(Store& store, const tamrek_core::Message& message);
// The same; answers whether its text is new to the search.
Result<bool> nachricht_aufnehmen(Store& store, const tamrek_core::Message& message);
Result<void> set_read(Store& store, std::string_view account, std::string_view id, bool read);
Result<void> set_flagged(Store& store, std::string_view account, std::string_view id, bool flagged);
Result<void> set_antwort(Store& store, std::string_view account, std::string_view id,
                         tamrek_core::Antwort antwort);
Result<std::vector<std::string>> kategorien_von(Store& store, std::string_view account, std::string_view id);
Result<void> set_kategorien(Store& store, std::string_view account, std::string_view id,
                            const std::vector<std::string>& namen);
Result<void> set_zusage(Store& store, std::string_view account, std::string_view id,
                        tamrek_core::Zusage zusage);
Result<std::vector<ItemId>> delete_messages_older_than(Store& store, std::string_view account,
                                                       int64_t cutoff);

}  // namespace tamrek_store
