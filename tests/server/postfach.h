#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "server/inhalt.h"
#include "server/text.h"

namespace server {

class Site;

struct Folder {
  Id id = 0, parent = 0;
  std::string name;
  std::string folder_class = "IPF.Note";
  std::string known_as;  // "inbox", "sentitems", …
  bool hidden = false, search = false;
  bool shared = false;  // a list of tasks that others write in, too

  struct Removal {
    uint64_t at, came;
    Id item, first_id;
  };
  std::map<uint64_t, Id> items;   // by their last change
  std::vector<Removal> removals;  // in order
};

struct Rule {
  std::string id, name;
  bool enabled = true;
  std::vector<std::string> from;
  Id move_to = 0;
  int priority = 1;
  std::string about = "", but_not_about = "";  // only mail with this in its subject, or without it
};

struct OutOfOffice {
  std::string state = "Disabled";  // Enabled, Scheduled
  std::string audience = "Known";  // None, All
  int64_t start = 0, end = 0;
  std::string internal, external;
};

// A file that comes up in pieces.
struct Upload {
  Id item;
  File file;
  size_t size;
  std::string data;
};

struct Notice {
  enum class Kind { new_mail, created, deleted, modified, moved };
  Kind kind;
  Id item, folder;
  Id old_item = 0, old_folder = 0;
  uint64_t at = 0;  // counts all notices of the mailbox
};

// A mailbox, with the history that both protocols need. All public operations are safe to call while the
// servers run; what they return by reference or pointer needs Site::lock() around its use.
class Mailbox {
public:
  Mailbox(Site& site, uint16_t number, std::string address, std::string name);

  const std::string address, name;
  uint16_t number;

  // Folders. Names are the well-known ones ("inbox") or ids as clients see them.
  Folder* folder(Id id);
  Folder* folder(std::string_view name);
  Id create_folder(std::string name, std::string_view parent = "msgfolderroot",
                   std::string folder_class = "IPF.Note");
  Folder& add_folder(std::string name, Id parent, std::string folder_class, std::string known_as = "");
  void remove_folder(Id id);                                 // with all that is in it
  std::vector<Folder*> folders_below(Id parent, bool deep);  // parents before children
  bool is_below(Id folder, Id ancestor);
  size_t unread(const Folder& folder);

  // Items.
  Item* item(Id id);
  Item* item_first_called(Id id);
  Item* item(std::string_view id);  // by its id of today, or by its first one
  Item& add(Item item, Id folder, bool as_new_mail = false);
  void touched(Item& item, bool read_flag_only = false);  // after every change
  Item& move(Id id, Id folder);                           // gives a new id, as the real servers do
  void remove(Id id);
  void discard(const Item& item);  // into the deleted elements; from there it goes for good
  // As when it moves to another server: all ids are others, and no sync state holds any more.
  void move_away();
  std::shared_ptr<const Content> content(const Item& item) const;
  void set_content(Item& item, std::function<void(Content&)> change);

  // For tests: a new mail as the owner gets it (inbox rules apply); answers its id.
  std::string deliver(Item mail);
  std::string deliver(std::string_view from, std::string subject, std::string text);
  void change(std::string_view id, const std::function<void(Item&)>& change);
  // For tests, too: what another device does with an item of any kind. The item is named as item() takes it,
  // the folder by its id or well-known name. The new ids are those that Exchange gives.
  std::string move(std::string_view id, std::string_view folder);
  std::string copy(std::string_view id, std::string_view folder);
  void discard(std::string_view id);
  void rename(std::string_view id, std::string title);
  std::string called(std::string_view title);  // the id of the first item with this title; "" without one
  size_t count(std::string_view folder);
  std::vector<Item> items(std::string_view folder);  // copies, oldest change first

  // Everything that happened to a folder's items after `since`, at most `most` of it.
  struct Change {
    uint64_t at;
    Id item, first_id;
    enum class Kind { created, updated, read_flag, deleted } kind;
  };
  struct Changes {
    std::vector<Change> changes;
    uint64_t reached;
    bool complete;
  };
  Changes changes(const Folder& folder, uint64_t since, size_t most);

  std::string text(char type, Id id, uint32_t part = 0) const;  // the id as clients see it
  std::string text(const Item& item) const { return text('I', item.id); }
  std::string text(const Folder& folder) const { return text('F', folder.id); }

  std::vector<Rule> rules;
  OutOfOffice out_of_office;
  std::map<std::string, Upload> uploads;  // by the secret in their address
  std::set<std::string> transactions;     // of events that were created
  uint32_t epoch = 1;                     // sync states of another epoch are refused; tests raise it
  std::function<std::shared_ptr<const Content>(uint64_t seed)> generator;
  std::deque<Notice> notices;  // the latest ones
  uint64_t noticed = 0;
  uint64_t clock = 0;  // position of the latest change
  bool quiet = false;  // no notices, while it is filled
  bool full = false;   // takes no more mail, and sends none

private:
  void notice(Notice notice);
  Site& site_;
  std::map<Id, Folder> folders_;
  std::unordered_map<Id, Item> items_;
  std::unordered_map<Id, Id> moved_;  // from the first id to the one of today
};

// The ids of all mailboxes look alike and tell nothing; a damaged one is recognised.
struct Key {
  uint16_t mailbox;
  char type;  // F folder, I item, A attachment, O occurrence
  Id id;
  uint32_t part;
};
std::string key_text(const Key& key);
std::optional<Key> read_key(std::string_view text);

struct SentMail {
  std::string from;
  std::vector<std::string> recipients;  // blind ones included
  std::string subject;
  std::string mime;
};

// Whether a later request has given the appointment another time.
bool outdated(Mailbox& box, const Mail& request);

// All mailboxes of a simulated organisation, who may open them, and what left it.
class Site {
public:
  Mailbox& add_mailbox(std::string address, std::string name, std::string password = "geheim");
  Mailbox* mailbox(std::string_view address);  // any letter case
  Mailbox* mailbox(uint16_t number);
  void grant(std::string_view user, std::string_view mailbox);
  void revoke(std::string_view user, std::string_view mailbox);
  bool may_open(std::string_view user, const Mailbox& mailbox);
  bool login(std::string_view user, std::string_view password);
  void refuse() { ++refused_; }
  // Sign-ins with a wrong password, of all users. Real servers lock an account after five.
  size_t refused() const { return refused_; }
  void set_password(std::string_view user, std::string password);
  std::optional<std::string> password(std::string_view user);
  std::vector<Mailbox*> shared_with(std::string_view user);

  // Brings a mail to its recipients' mailboxes here and notes it as sent.
  void send(Mailbox& from, const Item& mail);
  void send_receipt(Mailbox& from, Item& mail);  // that it was read, once
  std::vector<SentMail> sent();
  // The real services show a sent mail in its folder, and in searches, only seconds after they took it.
  void show_sent_after(std::chrono::milliseconds delay);
  void keep_sent(Mailbox& box, Item mail, Id folder);  // the copy for the sender
  void settle();                                       // brings forth what is due; before every request
  // Tells the attendees of a meeting; the kind says what.
  void invite(Mailbox& from, const Item& event, Meeting kind, uint32_t occurrence = 0);
  // Notes the owner's answer to an invitation, and tells the organiser. Answers the calendar entry, null when
  // it was declined.
  Item* respond(Mailbox& owner, const Event& event, const std::string& subject, const std::string& response,
                const std::string& comment, bool send);

  // Whether series keep what was different about single dates when their hours change (kalender.h).
  std::atomic<bool> keeps_single_dates = false;

  // When something is made or changed. HttpServer::set_time() tells the time that clients hear.
  void set_time(int64_t ms) { ahead_ = ms - now_ms(); }
  int64_t now() const { return now_ms() + ahead_; }

  std::unique_lock<std::recursive_mutex> lock() { return std::unique_lock(mutex_); }
  // Waits for any change in any mailbox.
  void wait(std::chrono::milliseconds most);
  Id next_id() { return ++last_id_; }

private:
  std::atomic<int64_t> ahead_ = 0;
  friend Mailbox;
  std::recursive_mutex mutex_;
  std::condition_variable_any changed_;
  uint64_t changes_ = 0;
  Id last_id_ = 0;
  std::vector<std::unique_ptr<Mailbox>> mailboxes_;
  std::map<std::string, std::string, std::less<>> passwords_;
  std::atomic<size_t> refused_ = 0;
  std::set<std::pair<std::string, std::string>> grants_;
  std::vector<SentMail> sent_;
  struct Hidden {
    std::chrono::steady_clock::time_point until;
    Mailbox* box;
    Item mail;
    Id folder;
  };
  std::chrono::milliseconds sent_delay_{0};
  std::deque<Hidden> hidden_;
};

// A simple mail for tests.
Item letter(Address from, std::vector<Address> to, std::string subject, std::string text, int64_t received);
std::string conversation_key(std::string_view subject);  // the subject without "AW:", "Re:" …

}  // namespace server
