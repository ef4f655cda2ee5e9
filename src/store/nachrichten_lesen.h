#pragma once

#include <functional>
#include <limits>

#include "store/store.h"

// Reading messages: one of them, a list, a conversation.
namespace tamrek_store {

// One stored message. Lists have neither body_html nor anhaenge, and of body_text only the beginning, its
// white space joined.
struct MessageRow : tamrek_core::Listenfelder {
  ItemId id;
  FolderId folder;
  int64_t received_at = 0;
  bool is_read = false, is_flagged = false, has_attachments = false;
  tamrek_core::Antwort antwort = tamrek_core::Antwort::keine;
  std::string from_email;
  std::optional<std::string> from_name;
  std::string subject;
  std::string empfaenger;  // the recipient line
  FIELDS_AFTER(tamrek_core::Listenfelder, id, folder, received_at, is_read, is_flagged, has_attachments,
               antwort, from_email, from_name, subject, empfaenger)
  // These take more than their column.
  std::optional<tamrek_core::Anlass> anlass;
  std::vector<tamrek_core::Attachment> anhaenge;
  std::optional<std::string> body_text, body_html;
  bool operator==(const MessageRow&) const = default;
};

struct Empfaenger {
  std::vector<tamrek_core::Address> to, cc, bcc;
};

struct Nachrichtenkopf {
  ItemId id;
  FolderId folder;
  std::string subject;
  int64_t received_at = 0;
  FIELDS(id, folder, subject, received_at)
};

Result<std::optional<MessageRow>> message_row(Store& store, std::string_view account, std::string_view id);
// By an id from a window, which may be an earlier one.
Result<std::optional<MessageRow>> gezeigte_nachricht(Store& store, std::string_view account,
                                                     std::string_view id);
Result<std::optional<std::string>> absender_von(Store& store, std::string_view account, std::string_view id);
Result<Empfaenger> empfaenger_von(Store& store, std::string_view account, std::string_view id);
// The Message-IDs of a message and of those before it in its conversation, the oldest first.
Result<std::vector<std::string>> verweise(Store& store, std::string_view account, std::string_view id);
struct Nachrichtenstelle {
  AccountId konto;
  ItemId id;
  FIELDS(konto, id)
};
// The message that a draft answers.
Result<std::optional<Nachrichtenstelle>> beantwortete(Store& store, std::string_view account,
                                                      std::string_view id);
// The newest invitation to an appointment that somebody else has set; an answered one lies in the bin.
Result<std::optional<ItemId>> einladung_zu(Store& store, std::string_view account, std::string_view titel,
                                           int64_t beginn_ms, int64_t ende_ms);
Result<std::vector<Nachrichtenkopf>> koepfe(Store& store, std::string_view account,
                                            const std::vector<ItemId>& ids);

struct Listenwahl {
  std::optional<std::string> folder = {};  // none: the account's
  uint32_t n = 0;                          // at most
  uint32_t ab = 0;                         // passes over the newest ones
  // Hears of each row a number that stays for as long as the row does, and may pass over it.
  std::function<bool(uint64_t abdruck)> gewollt = {};
};
// Row by row, newest first, with the beginning of the text only.
Result<void> nachrichtenliste(Store& store, std::string_view account, const Listenwahl& wahl,
                              const std::function<void(MessageRow)>& zeile);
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

}  // namespace tamrek_store
