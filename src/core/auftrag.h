#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/result.h"
#include "core/fehler.h"
#include "core/modell.h"

// What travels between sync engine, outbox and provider.
namespace tamrek_core {

// Changes that the user made and that the provider has yet to carry out.
struct MarkRead {
  ItemId id;
  bool read = false;
  FIELDS(id, read)
};
struct Flag {
  ItemId id;
  bool flagged = false;
  FIELDS(id, flagged)
};
struct MarkAnswered {
  ItemId id;
  Antwort antwort = Antwort::keine;
  FIELDS(id, antwort)
};
struct SetCategories {
  ItemId id;
  std::vector<std::string> kategorien;  // the complete new list
  // … and the one that the user saw: others set theirs meanwhile. None in jobs of earlier versions.
  std::optional<std::vector<std::string>> vorher = {};
  FIELDS(id, kategorien, vorher)

  std::vector<std::string> auf(std::vector<std::string> jetzige) const;  // what becomes of these
};
struct Move {
  ItemId id;
  FolderId to;
  FIELDS(id, to)
};
struct Delete {
  ItemId id;
  FIELDS(id)
};
// A draft whose place a newer version or the sent letter has taken. It goes for good.
struct DropDraft {
  ItemId id;
  FIELDS(id)
};
struct SaveDraft {
  std::string client_token, raw_mime;
  FIELDS(client_token, raw_mime)
};
struct Send {
  std::string client_token, raw_mime;
  FIELDS(client_token, raw_mime)
  // The draft that a SaveDraft with the same mark has made of it, and its version; "" when there is none yet.
  ItemId entwurf = {};
  std::string fassung = {};
};
// A letter that shall not go out after all. It answers the draft that the provider has of it, none when it
// was sent, and NotFound when there is neither.
struct TakeBack {
  std::string client_token, raw_mime;
  FIELDS(client_token, raw_mime)
};
using Mutation = std::variant<MarkRead, Flag, MarkAnswered, SetCategories, Move, Delete, SaveDraft, Send,
                              DropDraft, TakeBack>;

// The kind of a job, in the order of the variant's alternatives.
enum class Auftragsart {
  MarkRead,
  Flag,
  MarkAnswered,
  SetCategories,
  Move,
  Delete,
  SaveDraft,
  Send,
  DropDraft,
  TakeBack
};
ENUM_TEXTS(Auftragsart, MarkRead, Flag, MarkAnswered, SetCategories, Move, Delete, SaveDraft, Send, DropDraft,
           TakeBack)
inline Auftragsart art(const Mutation& mutation) {
  return static_cast<Auftragsart>(mutation.index());
}
// Mail that the provider may or may not have yet. All other jobs change a message that is there.
inline bool ist_post(Auftragsart art) {
  return art == Auftragsart::SaveDraft || art == Auftragsart::Send || art == Auftragsart::TakeBack;
}

// The item that an edit changes; null for mail that is to be sent or saved.
const ItemId* betrifft(const Mutation& mutation);
void umadressieren(Mutation& mutation, const ItemId& id);  // the edit changes this one instead

// When the job with this mark was made, in epoch milliseconds, as the mark itself tells
// ("qd-1714550400000-…"); 0 when it doesn't.
int64_t auftragszeit(std::string_view client_token);

// The Message-ID of the mail that the job with this mark makes.
std::string internet_id_der_post(std::string_view client_token);

// {"MarkRead":{"id":"…","read":true}}
std::string mutation_json(const Mutation& mutation);
// The error is the JSON reader's text. `antwort` is read whatever its case and underscores.
base::Result<Mutation> mutation_from_json(std::string_view text);

// What the outbox keeps of a job beside its kind, its mark and the ids of its message and target: of mail
// that is yet to be made its MIME text, of an edit its JSON text.
std::string auftragsinhalt(Mutation mutation);
base::Result<Mutation> auftrag_lesen(Auftragsart art, std::string client_token, const ItemId& nachricht,
                                     const FolderId& ziel, std::string inhalt);

struct MutationResult {
  bool ok = false;
  std::optional<ItemId> new_id;  // when ok
  std::string fassung = {};      // of a draft that this very attempt has saved: see Message
  std::string text;              // when not ok: a German sentence
  bool retry = false;            // when not ok: another try is worthwhile
  std::optional<Error> error = {};

  static MutationResult from(const Error& error) {
    return {.new_id = {}, .text = error.text(), .retry = error.retry(), .error = error};
  }
};

using Item = std::variant<Message, CalendarEvent, Contact, Task>;
std::optional<ItemId> item_id(const Item& item);  // of messages and events only

struct Change {
  enum class Art { upsert, remove } art = Art::upsert;
  ItemId id;
  std::optional<Item> item;  // an upsert without item: changed, fetch it by id
};
// Where a message lies.
struct Fundort {
  ItemId id;
  FolderId folder;
  bool operator==(const Fundort&) const = default;
};
struct ChangeBatch {
  std::vector<Change> changes;  // in feed order
  std::string state;            // opaque token for the next call
  bool more = false;            // further pages follow
  bool reset = false;           // the feed starts from scratch
};
struct SyncRequest {
  std::optional<int64_t> since;      // the provider may leave out what was received earlier
  std::optional<std::string> state;  // token of the previous page, none on the first sync
};
struct Notification {
  std::optional<CollectionId> collection;  // the changed folder, or none named
};

}  // namespace tamrek_core
