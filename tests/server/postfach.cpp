#include "server/postfach.h"

#include <algorithm>

#include "server/mime.h"
#include "server/text.h"

namespace server {
namespace {

constexpr uint64_t scramble = 0x9E3779B97F4A7C15;  // odd, so multiplying can be undone
constexpr uint64_t unscramble = [] {
  uint64_t inverse = scramble;  // Newton's iteration doubles the right bits each time
  for (int i = 0; i < 6; ++i) inverse *= 2 - scramble * inverse;
  return inverse;
}();
static_assert(scramble * unscramble == 1);

void put(std::string& out, uint64_t value, int bytes) {
  for (int i = bytes - 1; i >= 0; --i) out += static_cast<char>(value >> (8 * i));
}
uint64_t take(std::string_view& from, int bytes) {
  uint64_t value = 0;
  for (int i = 0; i < bytes; ++i) value = value << 8 | static_cast<unsigned char>(from[i]);
  from.remove_prefix(bytes);
  return value;
}

uint16_t check(std::string_view text) {
  uint32_t sum = 17;
  for (const unsigned char c : text) sum = sum * 31 + c;
  return static_cast<uint16_t>(sum ^ sum >> 16);
}

constexpr size_t head_size = 33, key_size = head_size + 2 + 1 + 8 + 4 + 2;

}  // namespace

std::string key_text(const Key& key) {
  std::string bytes("\x00\x03\x24\x00", 4);
  uint64_t state = key.mailbox + 7;
  while (bytes.size() < head_size) bytes += static_cast<char>((state = state * scramble + 1) >> 56);
  put(bytes, key.mailbox, 2);
  put(bytes, static_cast<unsigned char>(key.type), 1);
  put(bytes, key.id * scramble, 8);
  put(bytes, key.part * 0x9E3779B1u, 4);
  put(bytes, check(bytes), 2);
  std::string text = base64(bytes);
  std::ranges::replace(text, '+', '_');
  std::ranges::replace(text, '/', '-');
  return text;
}

std::optional<Key> read_key(std::string_view text) {
  // Exchange writes "+" and "/" where Graph writes "_" and "-"; both mean the same item.
  std::string plain(text);
  std::ranges::replace(plain, '_', '+');
  std::ranges::replace(plain, '-', '/');
  const auto bytes = base64_decoded(plain);
  if (!bytes || bytes->size() != key_size) return std::nullopt;
  std::string_view rest(*bytes);
  if (check(rest.substr(0, key_size - 2)) != take(rest = rest.substr(key_size - 2), 2)) return std::nullopt;
  rest = std::string_view(*bytes).substr(head_size);
  Key key;
  key.mailbox = static_cast<uint16_t>(take(rest, 2));
  key.type = static_cast<char>(take(rest, 1));
  key.id = take(rest, 8) * unscramble;
  key.part = static_cast<uint32_t>(take(rest, 4)) * 0x0E8B2F51u;
  return key;
}

Mailbox::Mailbox(Site& site, uint16_t box, std::string mail, std::string owner)
    : address(std::move(mail)), name(std::move(owner)), number(box), site_(site) {
  const Id top = add_folder("Oberste Ebene des Informationsspeichers", 0, "", "msgfolderroot").id;
  static constexpr struct {
    const char *name, *folder_class, *known_as;
  } standard[] = {{"Posteingang", "IPF.Note", "inbox"},
                  {"Entwürfe", "IPF.Note", "drafts"},
                  {"Gesendete Elemente", "IPF.Note", "sentitems"},
                  {"Gelöschte Elemente", "IPF.Note", "deleteditems"},
                  {"Junk-E-Mail", "IPF.Note", "junkemail"},
                  {"Postausgang", "IPF.Note", "outbox"},
                  {"Kalender", "IPF.Appointment", "calendar"},
                  {"Kontakte", "IPF.Contact", "contacts"},
                  {"Aufgaben", "IPF.Task", "tasks"},
                  {"Notizen", "IPF.StickyNote", "notes"},
                  {"Journal", "IPF.Journal", "journal"}};
  for (const auto& folder : standard) add_folder(folder.name, top, folder.folder_class, folder.known_as);
  add_folder("Unterhaltungsaktionseinstellungen", top, "IPF.Configuration").hidden = true;
}

Folder* Mailbox::folder(Id id) {
  const auto found = folders_.find(id);
  return found == folders_.end() ? nullptr : &found->second;
}

Folder* Mailbox::folder(std::string_view known) {
  const auto guard = site_.lock();
  if (known.empty()) return nullptr;
  for (auto& [id, folder] : folders_)
    if (folder.known_as == known) return &folder;
  const auto key = read_key(known);
  return key && key->mailbox == number && key->type == 'F' ? folder(key->id) : nullptr;
}

Folder& Mailbox::add_folder(std::string title, Id parent, std::string folder_class, std::string known_as) {
  const auto guard = site_.lock();
  const Id id = site_.next_id();
  Folder& folder = folders_[id];
  folder.id = id;
  folder.parent = parent;
  folder.name = std::move(title);
  folder.folder_class = std::move(folder_class);
  folder.known_as = std::move(known_as);
  return folder;
}

Id Mailbox::create_folder(std::string title, std::string_view parent, std::string folder_class) {
  const auto guard = site_.lock();
  return add_folder(std::move(title), folder(parent)->id, std::move(folder_class)).id;
}

void Mailbox::remove_folder(Id id) {
  const auto guard = site_.lock();
  for (Folder* child : folders_below(id, false)) remove_folder(child->id);
  if (Folder* gone = folder(id)) {
    for (const auto& [at, item] : gone->items) items_.erase(item);
    folders_.erase(id);
  }
}

std::vector<Folder*> Mailbox::folders_below(Id parent, bool deep) {
  const auto guard = site_.lock();
  std::vector<Folder*> found;
  for (auto& [id, folder] : folders_) {
    if (folder.parent != parent || id == parent) continue;
    found.push_back(&folder);
    if (deep) std::ranges::copy(folders_below(id, true), std::back_inserter(found));
  }
  return found;
}

bool Mailbox::is_below(Id id, Id ancestor) {
  for (Folder* at = folder(id); at; at = folder(at->parent))
    if (at->id == ancestor) return true;
  return false;
}

size_t Mailbox::unread(const Folder& folder) {
  return std::ranges::count_if(folder.items, [this](const std::pair<const uint64_t, Id>& entry) {
    const Mail* mail = items_.at(entry.second).as<Mail>();
    return mail && !mail->read;
  });
}

Item* Mailbox::item(Id id) {
  const auto found = items_.find(id);
  return found == items_.end() ? nullptr : &found->second;
}

Item* Mailbox::item_first_called(Id id) {
  const auto moved = moved_.find(id);
  Item* found = item(moved == moved_.end() ? id : moved->second);
  return found && found->first_id == id ? found : nullptr;
}

Item* Mailbox::item(std::string_view id) {
  const auto guard = site_.lock();
  const auto key = read_key(id);
  if (!key || key->mailbox != number || key->type != 'I') return nullptr;
  Item* found = item(key->id);
  return found ? found : item_first_called(key->id);
}

Item& Mailbox::add(Item made, Id target, bool as_new_mail) {
  const auto guard = site_.lock();
  made.id = site_.next_id();
  if (made.first_id && !item_first_called(made.first_id))
    moved_[made.first_id] = made.id;
  else  // a new one, or a copy
    made.first_id = made.id;
  if (!made.search_key) made.search_key = made.id;
  made.folder = target;
  if (!made.created_at) made.created_at = site_.now();
  if (!made.modified_at) made.modified_at = made.created_at;
  made.came = made.changed = made.rewritten = ++clock;
  folder(target)->items[clock] = made.id;
  const Id id = made.id;
  Item& item = items_.emplace(id, std::move(made)).first->second;
  notice({.kind = Notice::Kind::created, .item = id, .folder = target});
  if (as_new_mail) notice({.kind = Notice::Kind::new_mail, .item = id, .folder = target});
  return item;
}

void Mailbox::touched(Item& item, bool read_flag_only) {
  const auto guard = site_.lock();
  Folder& in = *folder(item.folder);
  in.items.erase(item.changed);
  item.changed = ++clock;
  if (!read_flag_only) item.rewritten = clock;
  in.items[clock] = item.id;
  item.modified_at = site_.now();
  notice({.kind = Notice::Kind::modified, .item = item.id, .folder = item.folder});
}

void Mailbox::move_away() {
  const auto guard = site_.lock();
  number += 1000;
  ++epoch;
}

Item& Mailbox::move(Id id, Id target) {
  const auto guard = site_.lock();
  auto node = items_.extract(id);
  Item& item = node.mapped();
  Folder& from = *folder(item.folder);
  from.items.erase(item.changed);
  from.removals.push_back({++clock, item.came, id, item.first_id});
  const Id old_folder = item.folder;
  item.id = node.key() = moved_[item.first_id] = site_.next_id();
  item.folder = target;
  item.came = item.changed = item.rewritten = ++clock;
  item.modified_at = site_.now();
  folder(target)->items[clock] = item.id;
  notice({.kind = Notice::Kind::moved,
          .item = item.id,
          .folder = target,
          .old_item = id,
          .old_folder = old_folder});
  return items_.insert(std::move(node)).position->second;
}

void Mailbox::remove(Id id) {
  const auto guard = site_.lock();
  const Item* gone = item(id);
  if (!gone) return;
  Folder& from = *folder(gone->folder);
  from.items.erase(gone->changed);
  from.removals.push_back({++clock, gone->came, id, gone->first_id});
  notice({.kind = Notice::Kind::deleted, .item = id, .folder = from.id});
  items_.erase(id);
}

void Mailbox::discard(const Item& item) {
  const auto guard = site_.lock();
  const Id trash = folder("deleteditems")->id;
  if (is_below(item.folder, trash))
    remove(item.id);
  else
    move(item.id, trash);
}

std::shared_ptr<const Content> Mailbox::content(const Item& item) const {
  static const auto nothing = std::make_shared<const Content>();
  if (item.content) return item.content;
  return item.seed && generator ? generator(item.seed) : nothing;
}

void Mailbox::set_content(Item& item, std::function<void(Content&)> change) {
  auto changed = std::make_shared<Content>(*content(item));
  changed->mime.clear();
  change(*changed);
  item.content = std::move(changed);
}

void Mailbox::notice(Notice made) {
  if (quiet) return;
  made.at = ++noticed;
  notices.push_back(made);
  if (notices.size() > 10'000) notices.pop_front();
  ++site_.changes_;
  site_.changed_.notify_all();
}

std::string Mailbox::deliver(Item made) {
  const auto guard = site_.lock();
  // Who sends none gets one from the server.
  if (Mail* mail = made.as<Mail>(); mail->message_id.empty())
    mail->message_id = "<" + random_token(12) + "@tamrek.example>";
  Id target = folder("inbox")->id;
  for (const Rule& rule : rules) {
    const auto from = lower(made.as<Mail>()->from.email);
    const std::string& subject = made.subject;
    if (rule.enabled && folder(rule.move_to) && subject.contains(rule.about) &&
        (rule.but_not_about.empty() || !subject.contains(rule.but_not_about)) &&
        std::ranges::any_of(rule.from, [&](const std::string& address) { return lower(address) == from; })) {
      target = rule.move_to;
      break;
    }
  }
  made.modified_at = site_.now();
  return text(add(std::move(made), target, true));
}

std::string Mailbox::deliver(std::string_view from, std::string subject, std::string text) {
  return deliver(
      letter({std::string(from), ""}, {{address, name}}, std::move(subject), std::move(text), now_ms()));
}

void Mailbox::change(std::string_view id, const std::function<void(Item&)>& change) {
  const auto guard = site_.lock();
  if (Item* found = item(id)) {
    change(*found);
    touched(*found);
  }
}

std::string Mailbox::move(std::string_view id, std::string_view target) {
  const auto guard = site_.lock();
  return text(move(item(id)->id, folder(target)->id));
}

std::string Mailbox::copy(std::string_view id, std::string_view target) {
  const auto guard = site_.lock();
  return text(add(*item(id), folder(target)->id));
}

void Mailbox::discard(std::string_view id) {
  const auto guard = site_.lock();
  discard(*item(id));
}

void Mailbox::rename(std::string_view id, std::string title) {
  change(id, [&](Item& item) { item.title() = std::move(title); });
}

std::string Mailbox::called(std::string_view title) {
  const auto guard = site_.lock();
  const Item* first = nullptr;
  for (auto& [id, item] : items_)
    if (item.title() == title && (!first || item.first_id < first->first_id)) first = &item;
  return first ? text(*first) : "";
}

size_t Mailbox::count(std::string_view name) {
  const auto guard = site_.lock();
  const Folder* found = folder(name);
  return found ? found->items.size() : 0;
}

std::vector<Item> Mailbox::items(std::string_view name) {
  const auto guard = site_.lock();
  std::vector<Item> found;
  if (const Folder* in = folder(name))
    for (const auto& [at, id] : in->items) found.push_back(items_.at(id));
  return found;
}

Mailbox::Changes Mailbox::changes(const Folder& folder, uint64_t since, size_t most) {
  Changes result{.changes = {}, .reached = since, .complete = false};
  auto item = folder.items.upper_bound(since);
  auto removal = std::ranges::upper_bound(folder.removals, since, {}, &Folder::Removal::at);
  while (true) {
    const bool has_item = item != folder.items.end(), has_removal = removal != folder.removals.end();
    if (!has_item && !has_removal) break;
    if (result.changes.size() == most) return result;
    if (has_removal && (!has_item || removal->at < item->first)) {
      result.reached = removal->at;
      // What came and went since the client asked last never was there for it.
      if (removal->came <= since)
        result.changes.push_back({removal->at, removal->item, removal->first_id, Change::Kind::deleted});
      ++removal;
      continue;
    }
    const Item& changed = items_.at(item->second);
    const auto kind = changed.came > since        ? Change::Kind::created
                      : changed.rewritten > since ? Change::Kind::updated
                                                  : Change::Kind::read_flag;
    result.changes.push_back({item->first, changed.id, changed.first_id, kind});
    result.reached = item->first;
    ++item;
  }
  result.reached = std::max(result.reached, clock);
  result.complete = true;
  return result;
}

std::string Mailbox::text(char type, Id id, uint32_t part) const {
  return key_text({number, type, id, part});
}

Mailbox& Site::add_mailbox(std::string address, std::string name, std::string password) {
  const auto guard = lock();
  passwords_[lower(address)] = std::move(password);
  mailboxes_.push_back(std::make_unique<Mailbox>(*this, static_cast<uint16_t>(mailboxes_.size()),
                                                 std::move(address), std::move(name)));
  return *mailboxes_.back();
}

Mailbox* Site::mailbox(std::string_view address) {
  const auto guard = lock();
  const std::string wanted = lower(address);
  for (const auto& box : mailboxes_)
    if (lower(box->address) == wanted) return box.get();
  return nullptr;
}

Mailbox* Site::mailbox(uint16_t number) {
  const auto found = std::ranges::find(mailboxes_, number, [](const auto& box) { return box->number; });
  return found == mailboxes_.end() ? nullptr : found->get();
}

void Site::grant(std::string_view user, std::string_view mailbox) {
  const auto guard = lock();
  grants_.emplace(lower(user), lower(mailbox));
}
void Site::revoke(std::string_view user, std::string_view mailbox) {
  const auto guard = lock();
  grants_.erase({lower(user), lower(mailbox)});
}
bool Site::may_open(std::string_view user, const Mailbox& mailbox) {
  const auto guard = lock();
  return lower(user) == lower(mailbox.address) || grants_.contains({lower(user), lower(mailbox.address)});
}
bool Site::login(std::string_view user, std::string_view password) {
  const auto guard = lock();
  const auto found = passwords_.find(lower(user));
  const bool right = found != passwords_.end() && !password.empty() && found->second == password;
  if (!right) ++refused_;
  return right;
}
std::optional<std::string> Site::password(std::string_view user) {
  const auto guard = lock();
  const auto found = passwords_.find(lower(user));
  return found == passwords_.end() ? std::nullopt : std::optional(found->second);
}
void Site::set_password(std::string_view user, std::string password) {
  const auto guard = lock();
  passwords_[lower(user)] = std::move(password);
}
std::vector<Mailbox*> Site::shared_with(std::string_view user) {
  const auto guard = lock();
  std::vector<Mailbox*> found;
  for (const auto& [who, what] : grants_)
    if (who == lower(user)) found.push_back(mailbox(what));
  return found;
}

void Site::send(Mailbox& from, const Item& item) {
  const auto guard = lock();
  const Mail& mail = *item.as<Mail>();
  SentMail note{.from = from.address,
                .recipients = {},
                .subject = item.subject,
                .mime = mime_of(item, *from.content(item))};
  Item copy = item;
  Mail& arrived = *copy.as<Mail>();
  arrived.read = arrived.draft = false;
  arrived.bcc.clear();
  arrived.received = arrived.sent = now_ms();
  copy.content = from.content(item);
  copy.seed = 0;
  copy.first_id = copy.search_key = 0;
  copy.properties.clear();
  copy.categories.clear();
  copy.created_at = copy.modified_at = 0;
  std::set<std::string> reached;
  for (const auto* list : {&mail.to, &mail.cc, &mail.bcc}) {
    for (const Address& to : *list) {
      if (!reached.insert(lower(to.email)).second) continue;
      note.recipients.push_back(to.email);
      if (Mailbox* here = mailbox(to.email)) here->deliver(copy);
    }
  }
  sent_.push_back(std::move(note));
}

void Site::send_receipt(Mailbox& from, Item& item) {
  const auto guard = lock();
  Mail& mail = *item.as<Mail>();
  mail.receipt = false;
  send(from, letter({from.address, from.name}, {mail.from}, "Gelesen: " + item.subject, "", now_ms()));
}

void Site::show_sent_after(std::chrono::milliseconds delay) {
  const auto guard = lock();
  sent_delay_ = delay;
}
void Site::keep_sent(Mailbox& box, Item mail, Id folder) {
  const auto guard = lock();
  hidden_.push_back({std::chrono::steady_clock::now() + sent_delay_, &box, std::move(mail), folder});
  settle();
}
void Site::settle() {
  const auto guard = lock();
  while (!hidden_.empty() && hidden_.front().until <= std::chrono::steady_clock::now()) {
    Hidden due = std::move(hidden_.front());
    hidden_.pop_front();
    due.box->add(std::move(due.mail), due.folder);
  }
}

std::vector<SentMail> Site::sent() {
  const auto guard = lock();
  return sent_;
}

bool outdated(Mailbox& box, const Mail& request) {
  for (const auto& [at, id] : box.folder("calendar")->items) {
    const Event* entry = box.item(id)->as<Event>();
    if (entry && entry->uid == request.event->uid && !entry->recurrence)
      return entry->start != request.event->start || entry->end != request.event->end;
  }
  return false;
}

void Site::invite(Mailbox& from, const Item& item, Meeting kind, uint32_t occurrence) {
  const auto guard = lock();
  const Event& event = *item.as<Event>();
  static constexpr const char* prefix[] = {"", "", "Aktualisiert: ", "Abgesagt: ", ""};
  Item message = letter({from.address, from.name}, {}, prefix[static_cast<int>(kind)] + item.subject,
                        from.content(item)->text, now_ms());
  Mail& mail = *message.as<Mail>();
  for (const Attendee& attendee : event.attendees) mail.to.push_back(attendee.address);
  mail.meeting = kind;
  mail.event = std::make_shared<Event>(event);

  // Exchange puts a tentative entry into each attendee's calendar before anybody answers.
  for (const Attendee& attendee : event.attendees) {
    Mailbox* box = mailbox(attendee.address.email);
    if (!box || box == &from) continue;
    Item entry = item;
    entry.first_id = entry.search_key = 0;
    Event& theirs = *entry.as<Event>();
    theirs.response = "NoResponseReceived";
    // Who is invited to one date has no series.
    const std::string date = std::to_string(occurrence);
    if (occurrence) {
      theirs.recurrence.reset();
      entry.members["occurrence"] = date;
    }
    theirs.cancelled = kind == Meeting::cancellation;
    entry.content = from.content(item);
    const Id calendar = box->folder("calendar")->id;
    Item* series = nullptr;
    for (const auto& [at, id] : std::map(box->folder(calendar)->items)) {
      Event* old = box->item(id)->as<Event>();
      if (!old || old->uid != event.uid) continue;
      if (occurrence && !old->recurrence && box->item(id)->members["occurrence"] != date) continue;
      if (kind == Meeting::cancellation) theirs.response = old->response;
      if (occurrence && old->recurrence) {
        series = box->item(id);
        continue;
      }
      entry.first_id = box->item(id)->first_id;
      entry.search_key = box->item(id)->search_key;
      box->remove(id);
    }
    if (series) {
      theirs.exceptions.clear();
      entry.folder = calendar;  // not where it lies at the organiser
      series->as<Event>()->exceptions[occurrence - 1] = std::make_shared<Item>(std::move(entry));
      box->touched(*series);
    } else {
      box->add(std::move(entry), calendar);
    }
  }
  send(from, message);
}

Item* Site::respond(Mailbox& owner, const Event& invitation, const std::string& subject,
                    const std::string& response, const std::string& comment, bool send_it) {
  const auto guard = lock();
  const auto event = std::make_shared<const Event>(invitation);  // the entry itself may go
  const auto entry_of = [&](Mailbox& box) -> Item* {
    for (const auto& [at, id] : box.folder("calendar")->items) {
      const Event* found = box.item(id)->as<Event>();
      if (found && found->uid == event->uid) return box.item(id);
    }
    return nullptr;
  };
  Item* entry = entry_of(owner);
  if (response == "Decline") {
    if (entry) owner.move(entry->id, owner.folder("deleteditems")->id);
    entry = nullptr;
  } else {
    if (!entry) {  // declined before
      Item made;
      made.subject = subject;
      made.data = *event;
      entry = &owner.add(std::move(made), owner.folder("calendar")->id);
    }
    entry->as<Event>()->response = response;
    owner.touched(*entry);
  }
  if (!send_it) return entry;
  if (Mailbox* organizer = mailbox(event->organizer.email)) {
    if (Item* theirs = entry_of(*organizer)) {
      for (Attendee& attendee : theirs->as<Event>()->attendees)
        if (lower(attendee.address.email) == lower(owner.address)) attendee.response = response;
      organizer->touched(*theirs);
    }
  }
  const char* prefix = response == "Accept"    ? "Zugesagt: "
                       : response == "Decline" ? "Abgelehnt: "
                                               : "Mit Vorbehalt: ";
  Item message = letter({owner.address, owner.name}, {event->organizer}, prefix + subject, comment, now_ms());
  message.as<Mail>()->meeting = Meeting::response;
  message.as<Mail>()->event = event;
  send(owner, message);
  message.as<Mail>()->read = true;
  owner.add(std::move(message), owner.folder("sentitems")->id);
  return entry;
}

void Site::wait(std::chrono::milliseconds most) {
  auto guard = lock();
  const uint64_t before = changes_;
  changed_.wait_for(guard, most, [&] { return changes_ != before; });
}

Item letter(Address from, std::vector<Address> to, std::string subject, std::string text, int64_t received) {
  Item item;
  item.subject = std::move(subject);
  item.created_at = item.modified_at = received;
  auto content = std::make_shared<Content>();
  content->text = std::move(text);
  item.content = std::move(content);
  item.data = Mail{.from = std::move(from),
                   .to = std::move(to),
                   .cc = {},
                   .bcc = {},
                   .received = received,
                   .sent = received,
                   .read = false,
                   .draft = false,
                   .receipt = false,
                   .message_id = "<" + random_token(12) + "@tamrek.example>",
                   .meeting = Meeting::none,
                   .event = nullptr};
  return item;
}

std::string conversation_key(std::string_view subject) {
  std::string rest = trimmed(subject);
  while (true) {
    const size_t colon = rest.find(':');
    if (colon == std::string::npos) break;
    static const std::set<std::string> prefixes{"re",  "aw",       "wg",        "fw",
                                                "fwd", "zugesagt", "abgelehnt", "mit vorbehalt"};
    if (!prefixes.contains(lower(rest.substr(0, colon)))) break;
    rest = trimmed(std::string_view(rest).substr(colon + 1));
  }
  return lower(rest);
}

}  // namespace server
