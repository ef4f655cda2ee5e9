#pragma once

#include <algorithm>
#include <set>
#include <stop_token>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "core/anlauf.h"
#include "core/auftrag.h"
#include "core/einzeltermin.h"
#include "core/fehler.h"
#include "core/modell.h"
#include "core/neuanlagen.h"
#include "core/sammlung.h"

namespace tamrek_core {

enum class Einladungsantwort : uint8_t { zusagen, vorlaeufig, absagen };

struct Terminliste {
  std::vector<CalendarEvent> termine;
  std::vector<std::string> klagen;  // one German sentence for each item that could not be read
  std::vector<ItemId> unlesbare;    // … and their ids; "" when nobody can tell
};

// What a provider lists. An entry that can't be read costs itself, and a folder whose entries can't be listed
// costs those: they stay here as they are.
template <class T>
struct Liste : std::vector<T> {
  struct Luecke {
    std::string id;     // the entry's or the folder's; "" when nobody can tell which it is
    std::string klage;  // a German sentence
  };
  std::vector<Luecke> luecken = {};

  // Passes it over. When nobody has looked at what was asked for, the listing ends.
  Result<void> auslassen(std::string id, const Error& error) {
    if (error.unbeantwortet()) return std::unexpected(error);
    luecken.push_back({std::move(id), error.text()});
    return {};
  }
  // Whether it may be missing only because it can't be read.
  bool verschweigt(const T& eintrag) const {
    return std::ranges::any_of(luecken, [&](const Luecke& jede) {
      return jede.id.empty() || jede.id == eintrag.id || jede.id == eintrag.collection;
    });
  }
};

struct AnhangInhalt {
  std::string content_type;
  std::string bytes;
};

// A mailbox provider. Operations block, may run at the same time on one object, never throw, retry nothing
// and never wait for ever. What a provider does not offer answers as the bodies in backend.cpp do.
//
// What takes a Neuanlage makes or moves something, and does so at most once for each mark. The …_save of
// appointments, contacts and tasks changes at the provider only what differs from `vorher`, which is what the
// user saw, and answers the entry as it is there now (core/zusammenfuehren.h). The …_move answer where the
// entry lies: whoever has moved it since an earlier attempt is right. What takes an Anlauf changes something
// that is there, and asks it before each request that does so.
class Backend {
public:
  virtual ~Backend() = default;

  virtual Capabilities capabilities() const = 0;

  // The mailbox was removed from this computer, and the user was told that what waits for it is lost. So no
  // mail or entry that isn't on its way yet is made or sent any more.
  virtual void abmelden() {}

  // The first request to a server, and so the connection probe. Stopped: Other "Der Vorgang wurde
  // abgebrochen.".
  virtual Result<std::vector<Folder>> folders(std::stop_token stop = {}) = 0;

  // Whether the server answers right now: a small request, for telling a dead line from one bad message.
  virtual bool erreichbar() { return false; }
  // The time by the server's clock, none before its first answer. What is deleted by its age goes by it: the
  // computer's own clock may be wrong by years.
  virtual std::optional<int64_t> serverzeit() const { return std::nullopt; }

  // One page of changes of a mail folder. A token that the server no longer accepts starts afresh with
  // `reset`.
  virtual Result<ChangeBatch> sync(const CollectionId& collection, const SyncRequest& request) = 0;
  virtual std::optional<uint64_t> estimate(const CollectionId& collection, const SyncRequest& request);
  // Any number of ids, in free order; those the provider no longer has are missing without error.
  virtual Result<std::vector<Item>> fetch(const std::vector<ItemId>& ids) = 0;
  // Which of these entries, of whatever kind, the provider still has under these ids.
  virtual Result<std::vector<ItemId>> vorhandene(const std::vector<ItemId>& ids);
  // The entries with this key in these folders, which are all of one kind.
  virtual Result<std::vector<Fundort>> wiederfinden(const Wiederkennung& wiederkennung,
                                                    const std::vector<CollectionId>& ordner);
  // One result for each mutation, in order. A SaveDraft or Send happens at most once per client_token.
  virtual Result<std::vector<MutationResult>> apply(const std::vector<Mutation>& mutations,
                                                    const Anlauf& anlauf = {}) = 0;
  // The folder that this one lies in; its id is none of folders() when it lies at the top.
  virtual Result<FolderId> folder_parent(const FolderId& folder);
  virtual Result<void> folder_empty(const FolderId& folder);  // messages and sub-folders, for good
  virtual Result<Folder> folder_create(const std::string& name, const std::optional<FolderId>& parent,
                                       const Neuanlage& anlage);
  // Listens for one period. Empty only after a real period (LongPoll), or at once (Poll), or when stopped.
  virtual Result<std::vector<Notification>> watch(const CollectionId& collection, std::stop_token stop) = 0;
  virtual Result<AnhangInhalt> attachment(const ItemId& message, const std::string& attachment);
  virtual Result<std::string> quelltext(const ItemId& message);  // the whole message as MIME

  virtual Result<std::vector<Regel>> rules();
  virtual Result<void> rule_create(const NeueRegel& regel, const Neuanlage& anlage);
  virtual Result<void> rule_delete(const std::string& id);
  virtual Result<Abwesenheit> abwesenheit();
  virtual Result<void> abwesenheit_setzen(const Abwesenheit& abwesenheit);

  virtual Result<std::vector<Sammelordner>> collections(Sammlung art);
  virtual Result<Sammelordner> collection_create(Sammlung art, const std::string& name,
                                                 const Neuanlage& anlage);
  virtual Result<void> collection_delete(Sammlung art, const CollectionId& folder);

  virtual Result<Liste<Contact>> contacts(const CollectionId& folder = "");  // "" is the default address book
  virtual Result<Terminliste> events(int64_t from_ms, int64_t to_ms);
  // Answers the invitation's id from now on. An earlier attempt has done it when the organiser was told.
  virtual Result<ItemId> einladung_beantworten(const ItemId& message, Einladungsantwort antwort,
                                               const std::optional<std::string>& kommentar, bool senden,
                                               const Anlauf& anlauf = {});

  virtual Result<Liste<Task>> tasks();
  virtual Result<TaskId> task_create(const Task& task, const Neuanlage& anlage);
  virtual Result<Task> task_save(const Task& task, const Task& vorher, const Anlauf& anlauf = {});
  virtual Result<void> task_delete(const Task& task, const Anlauf& anlauf = {});
  virtual Result<Fundort> task_move(const Task& task, const CollectionId& target, const Neuanlage& umzug);

  virtual Result<Liste<Note>> notes();
  virtual Result<std::optional<Note>> note_by_id(const ItemId& note);
  virtual Result<ItemId> note_create(const Note& note, const Neuanlage& anlage);
  virtual Result<ItemId> note_save(const Note& note, const Note& jetzt);  // `jetzt`: as it is there
  virtual Result<void> note_delete(const ItemId& note, const Anlauf& anlauf = {});
  virtual Result<Fundort> note_move(const Note& note, const CollectionId& target, const Neuanlage& umzug);

  virtual Result<ItemId> event_create(const CalendarEvent& event, const Neuanlage& anlage);
  // `still`: the guests hear of it by event_einladen, where the provider can wait with that. Where `vorher`
  // names a version, the entry is changed only if nobody has done so since: see Error::ueberholt.
  virtual Result<CalendarEvent> event_save(const CalendarEvent& event, const CalendarEvent& vorher,
                                           bool still = false, const Anlauf& anlauf = {});
  virtual Result<std::optional<CalendarEvent>> event_by_id(const ItemId& event);
  virtual Result<void> event_delete(const ItemId& event, bool still = false, const Anlauf& anlauf = {});
  // Invites those who belong to `event` when nobody is invited yet, else tells them what was changed `still`:
  // once for each mark. `nur`: only these of them.
  virtual Result<void> event_einladen(const CalendarEvent& event, const std::string& marke,
                                      const std::vector<Address>& nur = {});
  // The single dates of a series about which something is different, and those on the days `auch`, whatever
  // they are like.
  virtual Result<std::vector<Einzeltermin>> einzelne(const CalendarEvent& serie,
                                                     const std::set<int64_t>& auch = {});

  virtual Result<ItemId> contact_create(const Contact& contact, const Neuanlage& anlage);
  virtual Result<Contact> contact_save(const Contact& contact, const Contact& vorher,
                                       const Anlauf& anlauf = {});
  virtual Result<void> contact_delete(const ItemId& contact, const Anlauf& anlauf = {});
  virtual Result<Fundort> contact_move(const Contact& contact, const CollectionId& target,
                                       const Neuanlage& umzug);

protected:
  // Folders and rules carry no mark. What an earlier attempt has made is known by its name and place, or by
  // what it does.
  Result<std::optional<Folder>> ordner_wie(std::string_view name, const std::optional<FolderId>& parent);
  Result<std::optional<Sammelordner>> sammelordner_wie(std::string_view name, Sammlung art);
  Result<std::optional<Regel>> regel_wie(const NeueRegel& neu);
};

}  // namespace tamrek_core
