#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

// What lies in a simulated mailbox. Times are epoch milliseconds.
namespace server {

using Id = uint64_t;  // never given twice; 0 is none

struct Address {
  std::string email, name;
  bool operator==(const Address&) const = default;
};

struct File {
  std::string name, type, content_id;
  std::shared_ptr<const std::string> data;  // shared, since many mails carry the same logo
  bool is_inline = false;
  bool is_message = false;  // a mail attached to a mail; `data` is its MIME text
  bool is_link = false;     // to a file that lies elsewhere; no data
};

struct Content {
  std::string html, text;  // one of them is the body; an HTML body wins
  std::vector<File> files;
  std::string mime;  // as it came in; empty: written from the rest when somebody asks
};

struct Recurrence {
  enum class Pattern { daily, weekly, monthly, yearly, relative_monthly, relative_yearly };
  Pattern pattern = Pattern::daily;
  int interval = 1;
  unsigned weekdays = 0;  // bit 0: Sunday
  int first_weekday = 0;  // of its weeks
  int day = 1, month = 1;
  int week = 1;           // relative patterns: 1 to 4, 5 is the last one
  int64_t first_day = 0;  // days since the epoch, in the event's zone
  int count = 0;          // 0: by last_day
  std::optional<int64_t> last_day;
  bool operator==(const Recurrence&) const = default;
};

struct Attendee {
  Address address;
  std::string kind = "required";  // or "optional", "resource"
  std::string response = "Unknown";
};

struct Item;
struct Event {
  int64_t start = 0, end = 0;
  bool all_day = false;
  std::string location;
  std::string zone = "UTC";  // IANA name; a series keeps its wall clock there
  std::string uid;
  Address organizer;
  std::vector<Attendee> attendees;
  std::string response =
      "Organizer";  // the mailbox owner's: Organizer, NoResponseReceived, Accept, Tentative, Decline
  bool cancelled = false;
  std::optional<Recurrence> recurrence;
  std::map<uint32_t, std::shared_ptr<Item>> exceptions;  // by number of the occurrence, from 0
  std::set<uint32_t> deleted;
  bool is_meeting() const { return !attendees.empty() || response != "Organizer"; }
};

enum class Meeting { none, request, update, cancellation, response };

struct Mail {
  Address from;
  std::vector<Address> to, cc, bcc;
  int64_t received = 0, sent = 0;
  bool read = false, draft = false;
  bool receipt = false;  // the sender wants to know when it is read
  std::string message_id;
  Meeting meeting = Meeting::none;
  std::shared_ptr<const Event> event;  // what a meeting message is about
};

struct Contact {
  std::map<std::string, std::string> fields;  // "DisplayName", "GivenName", …: simple properties
  std::map<std::string, std::string> emails;  // "EmailAddress1" to "EmailAddress3"
  std::map<std::string, std::string> phones;  // "BusinessPhone", …
  std::map<std::string, std::map<std::string, std::string>> addresses;  // "Business" → "Street", …
  std::string photo;
};

struct Task {
  std::optional<int64_t> due, start, completed;
  std::string status = "NotStarted";
  int repeats_after_days = 0;  // 0: never
};

struct Note {};

struct Item {
  Id id = 0, folder = 0;  // another id with every move
  Id first_id = 0;        // the one that it had before it was ever moved; 0 until it lies in a mailbox
  Id search_key = 0;      // stays as well, and its copies have it, too
  std::string subject;
  int64_t created_at = 0, modified_at = 0;
  std::vector<std::string> categories;
  std::string importance = "Normal";
  std::map<std::string, std::string>
      properties;  // extended ones: "0x1081", "Appointment/33293", "PublicStrings/X"
  std::map<std::string, std::string> members;  // members that only Graph knows, as JSON text
  std::shared_ptr<const Content> content;      // none: made from `seed` when asked for
  uint64_t seed = 0;
  std::variant<Mail, Event, Contact, Task, Note> data;
  bool damaged = false;                      // cannot be read by anybody
  const char* refusal = "ErrorCorruptData";  // what Exchange says then

  // Positions in the mailbox's history: when it came into this folder, when anything and when anything but
  // the read flag changed last.
  uint64_t came = 0, changed = 0, rewritten = 0;

  std::string& title() {
    Contact* contact = as<Contact>();
    return contact ? contact->fields["DisplayName"] : subject;
  }
  template <class T>
  T* as() {
    return std::get_if<T>(&data);
  }
  template <class T>
  const T* as() const {
    return std::get_if<T>(&data);
  }
};

}  // namespace server
