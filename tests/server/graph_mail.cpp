// Mail and mail folders of Microsoft Graph.
#include <algorithm>

#include "server/graph_intern.h"
#include "server/mime.h"
#include "server/text.h"

namespace server::graph {
namespace {

bool is_mail_folder(const Folder& folder) {
  return !folder.hidden && (folder.folder_class.empty() || folder.folder_class.starts_with("IPF.Note"));
}

json folder_json(const Call& call, const Folder& folder) {
  const auto children = call.box->folders_below(folder.id, false);
  return {{"id", call.box->text(folder)},
          {"displayName", folder.name},
          {"parentFolderId", call.box->text('F', folder.parent)},
          {"childFolderCount",
           std::ranges::count_if(children, [](const Folder* child) { return is_mail_folder(*child); })},
          {"unreadItemCount", call.box->unread(folder)},
          {"totalItemCount", folder.items.size()},
          {"sizeInBytes", folder.items.size() * 20'000},
          {"isHidden", folder.hidden}};
}

json folder_list(const Call& call, Id parent) {
  call.allow({"$top", "$skip", "$select", "includeHiddenFolders"});
  std::vector<Folder*> found = call.box->folders_below(parent, false);
  std::erase_if(found, [](const Folder* folder) { return !is_mail_folder(*folder); });
  return page(call, found.size(),
              [&](size_t i) { return selected(call, folder_json(call, *found[i]), "mailFolder"); });
}

json recipients(const std::vector<Address>& list) {
  json found = json::array();
  for (const Address& one : list) found.push_back(address(one));
  return found;
}

std::string conversation_id(const Item& item) {
  return "AAQkAD" + base64url(sha256(conversation_key(item.subject))) + "=";
}

const char* odata_type(Meeting meeting) {
  switch (meeting) {
    case Meeting::none:
      return nullptr;
    case Meeting::request:
    case Meeting::update:
      return "#microsoft.graph.eventMessageRequest";
    case Meeting::cancellation:
      return "#microsoft.graph.eventMessage";
    case Meeting::response:
      return "#microsoft.graph.eventMessageResponse";
  }
  return nullptr;
}

// The calendar entry that a meeting message is about; null when it is gone.
json entry_of(const Call& call, const Mail& mail) {
  for (const auto& [at, id] : call.box->folder("calendar")->items) {
    const Item& entry = *call.box->item(id);
    const Event* event = entry.as<Event>();
    if (event && mail.event && event->uid == mail.event->uid) return event_json(call, entry);
  }
  return nullptr;
}

// The parts of $expand; the commas within brackets separate something else.
std::vector<std::string> expansions(const std::string& text) {
  std::vector<std::string> parts;
  int depth = 0;
  for (const char c : text) {
    depth += c == '(' ? 1 : c == ')' ? -1 : 0;
    if (parts.empty() || (c == ',' && depth == 0)) parts.emplace_back();
    if (c != ',' || depth > 0) parts.back() += c;
  }
  return parts;
}

json message_json(const Call& call, const Item& item) {
  const auto content = call.box->content(item);
  const Mail& mail = *item.as<Mail>();
  const std::string plain = content->text.empty() ? text_of_html(content->html) : content->text;
  size_t preview = std::min<size_t>(plain.size(), 255);
  while (preview > 0 && preview < plain.size() && (plain[preview] & 0xC0) == 0x80) --preview;
  const auto flag = item.properties.find("0x1090");
  const bool flagged = flag != item.properties.end() && flag->second == "2";
  json message = {{"@odata.etag", "W/\"" + std::to_string(item.changed) + "\""},
                  {"id", call.id(item)},
                  {"createdDateTime", iso_time(item.created_at)},
                  {"lastModifiedDateTime", iso_time(item.modified_at)},
                  {"changeKey", std::to_string(item.changed)},
                  {"categories", item.categories},
                  {"receivedDateTime", iso_time(mail.received)},
                  {"sentDateTime", iso_time(mail.sent)},
                  {"hasAttachments", std::ranges::count(content->files, false, &File::is_inline) > 0},
                  {"internetMessageId", mail.message_id},
                  {"subject", item.subject},
                  {"bodyPreview", plain.substr(0, preview)},
                  {"importance", lower(item.importance)},
                  {"parentFolderId", call.box->text('F', item.folder)},
                  {"conversationId", conversation_id(item)},
                  {"isRead", mail.read},
                  {"isReadReceiptRequested", mail.receipt},
                  {"isDraft", mail.draft},
                  {"webLink", "https://outlook.example/"},
                  {"body", body_of(*call.box, item)},
                  {"sender", mail.from.email.empty() ? json() : address(mail.from)},
                  {"from", mail.from.email.empty() ? json() : address(mail.from)},
                  {"toRecipients", recipients(mail.to)},
                  {"ccRecipients", recipients(mail.cc)},
                  {"bccRecipients", recipients(mail.bcc)},
                  {"replyTo", json::array()},
                  {"flag", {{"flagStatus", flagged ? "flagged" : "notFlagged"}}}};
  if (const char* type = odata_type(mail.meeting)) {
    message["@odata.type"] = type;
    message["meetingMessageType"] = mail.meeting == Meeting::cancellation ? "meetingCancelled"
                                    : mail.meeting == Meeting::response   ? "meetingAccepted"
                                                                          : "meetingRequest";
    message["isOutOfDate"] = outdated(*call.box, mail);
    message["startDateTime"] = date_time(mail.event->start);
    message["endDateTime"] = date_time(mail.event->end);
    if (mail.meeting == Meeting::request || mail.meeting == Meeting::update)
      message["meetingRequestType"] = mail.meeting == Meeting::update ? "fullUpdate" : "newMeetingRequest";
  }
  json chosen = selected(call, message, "message");
  for (const std::string& expand : expansions(call.parameter("$expand"))) {
    if (expand_property(chosen, item, expand)) continue;
    if (expand == "microsoft.graph.eventMessage/event") {
      if (mail.meeting != Meeting::none) chosen["event"] = entry_of(call, mail);
    } else if (expand == "attachments" ||
               (expand.starts_with("attachments($select=") && expand.ends_with(')'))) {
      Call inner = call;
      inner.query.clear();
      if (const size_t at = expand.find('='); at != std::string::npos)
        inner.query.emplace_back("$select", expand.substr(at + 1, expand.size() - at - 2));
      chosen["attachments"] = json::array();
      for (size_t i = 0; i < content->files.size(); ++i)
        chosen["attachments"].push_back(
            selected(inner, attachment_json(call, item, i, inner.query.empty()), "attachment"));
    } else {
      bad_request("The simulated server cannot expand '" + expand + "'.");
    }
  }
  return chosen;
}

Item& message_at(const Call& call, std::string_view id) {
  Item& found = item(call, id);
  if (!found.as<Mail>()) not_found();
  return found;
}

json message_list(const Call& call, const std::vector<Id>& ids) {
  call.allow({"$top", "$skip", "$select", "$orderby", "$filter"});
  const std::string order = lower(call.parameter("$orderby"));
  const bool by_change = order == "lastmodifieddatetime desc";
  if (!order.empty() && !by_change && order != "receiveddatetime desc")
    bad_request("The simulated server cannot sort by '" + order + "'.");
  std::vector<const Item*> found;
  for (const Id id : ids)
    if (const Item* one = call.box->item(id); one->as<Mail>()) found.push_back(one);
  if (const std::string filter = call.parameter("$filter"); !filter.empty()) {
    const std::string name = filter.substr(0, filter.find(' ')), known = name + " eq '";
    if ((name != "internetMessageId" && name != "conversationId") || !filter.starts_with(known) ||
        !filter.ends_with('\'') || filter.size() == known.size())
      bad_request("The simulated server cannot filter by '" + filter + "'.");
    const std::string wanted = filter.substr(known.size(), filter.size() - known.size() - 1);
    std::erase_if(found, [&](const Item* one) {
      return (name == "conversationId" ? conversation_id(*one) : one->as<Mail>()->message_id) != wanted;
    });
  }
  std::ranges::stable_sort(found, std::greater(), [&](const Item* one) {
    return by_change ? one->modified_at : one->as<Mail>()->received;
  });
  return page(call, found.size(), [&](size_t i) { return message_json(call, *found[i]); });
}

json delta(Call call, const Folder& folder) {
  call.allow({"$select", "$skiptoken", "$deltatoken", "$top"});
  uint64_t since = 0;
  std::string token = call.parameter("$skiptoken") + call.parameter("$deltatoken");
  if (!token.empty()) {
    while (token.size() % 4) token += '=';
    std::ranges::replace(token, '-', '+');
    std::ranges::replace(token, '_', '/');
    const auto parts = split(base64_decoded(token).value_or(""), ':');
    if (parts.size() < 4 || parts[0] != "delta") throw Refusal{400, "BadRequest", "Badly formed token."};
    if (parts[2] != std::to_string(call.box->epoch))
      throw Refusal{410, "SyncStateNotFound",
                    "The sync state generation is not found; continuing is impossible."};
    since = std::stoull(parts[1]);
    call.query.clear();  // the first request's choice of members lives on in the token
    if (parts.size() > 4) call.query.emplace_back("$select", parts[4]);
  }
  // As the real service has it: ten, unless the client wishes for more.
  constexpr std::string_view wish = "odata.maxpagesize=";
  const size_t at = call.prefer.find(wish);
  const size_t page_size =
      at == std::string::npos
          ? 10
          : std::clamp<size_t>(std::strtoul(call.prefer.c_str() + at + wish.size(), nullptr, 10), 1, 1000);
  const auto found = call.box->changes(folder, since, page_size);
  json list = json::array();
  // Only changes of the chosen members count.
  const auto chosen = split(call.parameter("$select"), ',');
  const auto tracked = [&](Mailbox::Change::Kind kind) {
    using Kind = Mailbox::Change::Kind;
    if (chosen.empty() || kind == Kind::created || std::ranges::count(chosen, "lastModifiedDateTime"))
      return true;
    if (kind == Kind::read_flag) return std::ranges::count(chosen, "isRead") > 0;
    return std::ranges::any_of(chosen, [](const std::string& name) {
      return name != "id" && name != "receivedDateTime" && name != "isRead";
    });
  };
  // What has left comes last. So a message that left and came back is named twice, and first as there.
  json gone = json::array();
  for (const Mailbox::Change& change : found.changes) {
    const Item* one = call.box->item(change.item);
    if (change.kind == Mailbox::Change::Kind::deleted)
      gone.push_back({{"@removed", {{"reason", "deleted"}}},
                      {"id", call.box->text('I', call.immutable() ? change.first_id : change.item)}});
    else if (one->as<Mail>() && tracked(change.kind))
      list.push_back(message_json(call, *one));
  }
  for (json& one : gone) list.push_back(std::move(one));
  const std::string state = "delta:" + std::to_string(found.reached) + ":" + std::to_string(call.box->epoch) +
                            ":x:" + call.parameter("$select");
  const std::string link = call.root + "/mailFolders/" + percent_encoded(call.box->text(folder)) +
                           "/messages/delta?" + (found.complete ? "$deltatoken=" : "$skiptoken=") +
                           base64url(state);
  return {{"@odata.context", call.root},
          {found.complete ? "@odata.deltaLink" : "@odata.nextLink", link},
          {"value", std::move(list)}};
}

void patch(const Call& call, Item& item) {
  const json body = call.body();
  Mail& mail = *item.as<Mail>();
  const Item before = item;
  try {
    for (const auto& [key, value] : body.items()) {
      if (key == "isRead" && value.is_boolean())
        mail.read = value;
      else if (key == "isReadReceiptRequested" && value.is_boolean())
        mail.receipt = value;
      else if (key == "flag")
        item.properties["0x1090"] = text(value, "flagStatus") == "flagged" ? "2" : "0";
      else if (key == "categories" && value.is_array())
        item.categories = value.get<std::vector<std::string>>();
      else if (key == "importance")
        set_importance(item, text(body, key));
      else if (key == "singleValueExtendedProperties")
        set_properties(item, value);
      else if (mail.draft && key == "subject")
        item.subject = text(body, key);
      else if (mail.draft && key == "body")
        set_body(*call.box, item, value);
      else if (mail.draft && key == "toRecipients")
        mail.to = read_addresses(value);
      else if (mail.draft && key == "ccRecipients")
        mail.cc = read_addresses(value);
      else if (mail.draft && key == "bccRecipients")
        mail.bcc = read_addresses(value);
      else
        throw Refusal{400, "ErrorInvalidPropertySet", "The property '" + key + "' cannot be set."};
    }
  } catch (const std::exception& error) {
    item = before;
    bad_request(error.what());
  } catch (const Refusal&) {
    item = before;
    throw;
  }
  call.box->touched(item, body.size() == 1 && body.contains("isRead"));
  if (mail.read && before.as<Mail>()->receipt) call.site.send_receipt(*call.box, item);
}

// A message as base64 MIME text.
Item upload(const Call& call) {
  const auto mime = call.content_type.starts_with("text/plain") ? base64_decoded(call.raw) : std::nullopt;
  if (!mime)
    throw Refusal{400, "ErrorMimeContentInvalidBase64String", "Invalid base64 string for MIME content."};
  if (call.box->full)
    throw Refusal{507, "ErrorQuotaExceeded", "The mailbox quota has been exceeded for this account."};
  auto made = read_mime(*mime);
  if (!made) throw Refusal{400, "ErrorMimeContentInvalid", "The MIME content is invalid: " + made.error()};
  Mail& mail = *made->as<Mail>();
  if (mail.from.email.empty()) mail.from = {call.box->address, call.box->name};
  mail.draft = mail.read = true;
  mail.received = mail.sent = now_ms();
  return std::move(*made);
}

void submit(const Call& call, const Item& made) {
  const Mail& mail = *made.as<Mail>();
  if (mail.to.empty() && mail.cc.empty() && mail.bcc.empty())
    throw Refusal{400, "ErrorInvalidRecipients", "At least one recipient is not valid."};
  const Mailbox* from = call.site.mailbox(mail.from.email);
  if (!from || !call.site.may_open(call.user, *from))
    throw Refusal{403, "ErrorSendAsDenied",
                  "The user account which was used to submit this request does not have the right to "
                  "send mail on behalf of the specified sending account."};
  call.site.send(*call.box, made);
}

std::optional<Answer> mail_folders(const Call& call) {
  const Id top = call.box->folder("msgfolderroot")->id;
  if (call.is("GET", {"mailFolders"})) return Answer{200, folder_list(call, top)};
  if (call.is("GET", {"mailFolders", "*", "childFolders"}))
    return Answer{200, folder_list(call, folder(call, call.path[1]).id)};
  if (call.is("POST", {"mailFolders"}) || call.is("POST", {"mailFolders", "*", "childFolders"})) {
    const Id parent = call.path.size() == 1 ? top : folder(call, call.path[1]).id;
    const std::string name = text(call.body(), "displayName");
    if (trimmed(name).empty()) throw Refusal{400, "ErrorInvalidFolderName", "The folder needs a name."};
    for (const Folder* sibling : call.box->folders_below(parent, false))
      if (lower(sibling->name) == lower(name))
        throw Refusal{409, "ErrorFolderExists", "A folder with the specified name already exists."};
    return Answer{201, folder_json(call, call.box->add_folder(name, parent, "IPF.Note"))};
  }
  if (call.path.size() == 2) {
    Folder& found = folder(call, call.path[1]);
    if (call.method == "GET") return Answer{200, selected(call, folder_json(call, found), "mailFolder")};
    if (!found.known_as.empty())
      throw Refusal{403, "ErrorDeleteDistinguishedFolder", "Distinguished folders cannot be changed."};
    if (call.method == "DELETE") {
      call.box->remove_folder(found.id);
      return Answer{204, {}};
    }
    if (call.method == "PATCH") {
      found.name = text(call.body(), "displayName");
      return Answer{200, folder_json(call, found)};
    }
  }
  if (call.is("GET", {"mailFolders", "*", "messages"})) {
    std::vector<Id> ids;
    for (const auto& [at, id] : folder(call, call.path[1]).items) ids.push_back(id);
    return Answer{200, message_list(call, ids)};
  }
  if (call.is("GET", {"mailFolders", "*", "messages", "delta"}))
    return Answer{200, delta(call, folder(call, call.path[1]))};
  if (call.path.size() >= 4 && call.path[2] == "messages") {  // only while it lies there
    if (message_at(call, call.path[3]).folder != folder(call, call.path[1]).id) not_found();
    Call plain = call;
    plain.path.erase(plain.path.begin(), plain.path.begin() + 2);
    return mail(plain);
  }
  return std::nullopt;
}

}  // namespace

std::optional<Answer> mail(const Call& call) {
  if (call.path.empty()) return std::nullopt;
  if (call.path[0] == "mailFolders") return mail_folders(call);
  if (call.is("POST", {"sendMail"})) {
    Item made = upload(call);
    made.as<Mail>()->draft = false;
    submit(call, made);
    call.site.keep_sent(*call.box, std::move(made), call.box->folder("sentitems")->id);
    return Answer{202, {}};
  }
  if (call.path[0] != "messages") return std::nullopt;
  if (call.is("GET", {"messages"})) {
    std::vector<Id> ids;
    for (const Folder* folder : call.box->folders_below(call.box->folder("msgfolderroot")->id, true))
      if (is_mail_folder(*folder))
        for (const auto& [at, id] : folder->items) ids.push_back(id);
    return Answer{200, message_list(call, ids)};
  }
  if (call.is("POST", {"messages"}))
    return Answer{201, message_json(call, call.box->add(upload(call), call.box->folder("drafts")->id))};
  if (call.path.size() < 2) return std::nullopt;
  Item& found = message_at(call, call.path[1]);
  if (call.is("GET", {"messages", "*"})) {
    call.allow({"$select", "$expand"});
    return Answer{200, message_json(call, found)};
  }
  if (call.is("GET", {"messages", "*", "$value"}))
    return Answer{.status = 200, .body = {}, .raw = mime_of(found, *call.box->content(found))};
  if (call.is("PATCH", {"messages", "*"})) {
    patch(call, found);
    return Answer{200, message_json(call, found)};
  }
  if (call.is("DELETE", {"messages", "*"})) {
    call.box->discard(found);
    return Answer{204, {}};
  }
  if (call.is("POST", {"messages", "*", "permanentDelete"})) {
    call.box->remove(found.id);
    return Answer{204, {}};
  }
  if (call.is("POST", {"messages", "*", "move"})) {
    const Id target = folder(call, text(call.body(), "destinationId")).id;
    return Answer{201, message_json(call, call.box->move(found.id, target))};
  }
  if (call.is("POST", {"messages", "*", "send"})) {
    if (!found.as<Mail>()->draft) throw Refusal{403, "ErrorAccessDenied", "The message was sent already."};
    submit(call, found);
    found.as<Mail>()->draft = false;
    Item letter = found;
    call.box->remove(letter.id);
    call.site.keep_sent(*call.box, std::move(letter), call.box->folder("sentitems")->id);
    return Answer{202, {}};
  }
  if (call.path.size() > 2 && call.path[2] == "attachments") return attachments(call, found);
  return std::nullopt;
}

}  // namespace server::graph
