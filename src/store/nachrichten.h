#pragma once

#include <functional>
#include <limits>

#include "store/store.h"

// Messages: nachrichten.cpp writes them, listen.cpp reads them.
namespace tamrek_store {

Result<void> upsert_message(Store& store, const tamrek_core::Message& message);
// The same; answers whether its text is new.
Result<bool> nachricht_aufnehmen(Store& store, const tamrek_core::Message& message);
Result<void> set_read(Store& store, std::string_view account, std::string_view id, bool read);
Result<void> set_flagged(Store& store, std::string_view account, std::string_view id, bool flagged);
Result<void> set_antwort(Store& store, std::string_view account, std::string_view id,
                         tamrek_core::Antwort antwort);
Result<void> set_kategorien(Store& store, std::string_view account, std::string_view id,
                            const std::vector<std::string>& namen);
Result<void> set_zusage(Store& store, std::string_view account, std::string_view id,
                        tamrek_core::Zusage zusage);
Result<void> delete_message(Store& store, std::string_view account, std::string_view id);
Result<std::vector<ItemId>> delete_messages_older_than(Store& store, std::string_view account,
                                                       int64_t cutoff);

Result<std::optional<MessageRow>> message_row(Store& store, std::string_view account, std::string_view id);
Result<std::optional<std::string>> absender_von(Store& store, std::string_view account, std::string_view id);
Result<Empfaenger> empfaenger_von(Store& store, std::string_view account, std::string_view id);
// The Message-IDs of a message and of those before it in its conversation, the oldest first.
Result<std::vector<std::string>> verweise(Store& store, std::string_view account, std::string_view id);
Result<std::vector<Nachrichtenkopf>> koepfe(Store& store, std::string_view account,
                                            const std::vector<ItemId>& ids);

// Row by row, newest first, at most n, with the beginning of the text only. Without a folder: the
// account's. `ab` passes over the newest ones.
Result<void> nachrichtenliste(Store& store, std::string_view account,
                              const std::optional<std::string>& folder, uint32_t n,
                              const std::function<void(MessageRow)>& zeile, uint32_t ab = 0);
// The newest n of a conversation that were received by then, oldest first; with the whole text, or like a
// list.
Result<std::vector<MessageRow>> faden(Store& store, std::string_view account, std::string_view thread,
                                      uint32_t n, int64_t bis = std::numeric_limits<int64_t>::max());
Result<std::vector<MessageRow>> faden_leicht(Store& store, std::string_view account, std::string_view thread,
                                             uint32_t n);
// All of the account, in no particular order; from an index alone.
Result<void> jede_kennung(Store& store, std::string_view account,
                          const std::function<void(std::string_view)>& kennung);

Result<uint64_t> message_count(Store& store, std::string_view account);
Result<uint64_t> messages_older_than(Store& store, std::string_view account, int64_t cutoff);  // how many
Result<std::vector<ItemId>> unvollstaendige_nachrichten(Store& store, std::string_view account,
                                                        std::string_view folder, uint32_t n);

// Gives stored HTML mail its whole text where it has a preview only (texte.cpp). False: nothing is left.
Result<bool> kurztexte_ergaenzen(Store& store, uint32_t batch, int64_t time);

}  // namespace tamrek_store
