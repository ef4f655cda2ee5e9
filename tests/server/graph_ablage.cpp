// Contacts, tasks, notes, inbox rules and automatic replies of Microsoft Graph.
#include <algorithm>

#include "server/graph_intern.h"
#include "server/text.h"

namespace server::graph {
namespace {

using Names = std::pair<const char*, const char*>;
constexpr Names contact_fields[] = {{"displayName", "DisplayName"},
                                    {"givenName", "GivenName"},
                                    {"surname", "Surname"},
                                    {"companyName", "CompanyName"},
                                    {"fileAs", "FileAs"},
                                    {"initials", "Initials"},
                                    {"middleName", "MiddleName"},
                                    {"nickName", "Nickname"},
                                    {"jobTitle", "JobTitle"},
                                    {"department", "Department"},
                                    {"officeLocation", "OfficeLocation"}};
constexpr Names contact_places[] = {
    {"businessAddress", "Business"}, {"homeAddress", "Home"}, {"otherAddress", "Other"}};
constexpr Names place_parts[] = {{"street", "Street"},
                                 {"city", "City"},
                                 {"state", "State"},
                                 {"countryOrRegion", "CountryOrRegion"},
                                 {"postalCode", "PostalCode"}};
constexpr const char* more_contact_members[] = {
    "title",       "yomiGivenName", "yomiSurname",      "yomiCompanyName", "generation",
    "imAddresses", "profession",    "businessHomePage", "assistantName",   "manager",
    "spouseName",  "personalNotes", "children",         "birthday",        "categories"};
constexpr const char* more_task_members[] = {"importance",       "isReminderOn",  "body",      "recurrence",
                                             "reminderDateTime", "startDateTime", "categories"};

json stamps(const Call& call, const Item& item) {
  return {{"@odata.etag", "W/\"" + std::to_string(item.changed) + "\""},
          {"id", call.id(item)},
          {"createdDateTime", iso_time(item.created_at)},
          {"lastModifiedDateTime", iso_time(item.modified_at)}};
}

// Members that this server only keeps. False when the type has no such member.
template <size_t N>
bool keep(Item& item, const char* const (&known)[N], const std::string& key, const json& value) {
  if (std::ranges::find(known, std::string_view(key)) == std::end(known)) return false;
  item.members[key] = value.dump();
  return true;
}

json contact_json(const Call& call, const Item& item) {
  const Contact& contact = *item.as<Contact>();
  json found = stamps(call, item);
  found["changeKey"] = std::to_string(item.changed);
  found["parentFolderId"] = call.box->text('F', item.folder);
  for (const char* name : more_contact_members) found[name] = nullptr;
  for (const auto& [member, name] : contact_fields) {
    const auto field = contact.fields.find(name);
    found[member] = field == contact.fields.end() ? json() : json(field->second);
  }
  found["emailAddresses"] = json::array();
  for (const auto& [key, email] : contact.emails)
    found["emailAddresses"].push_back({{"name", found["displayName"]}, {"address", email}});
  const auto phones = [&](std::initializer_list<const char*> keys) {
    json list = json::array();
    for (const char* key : keys)
      if (const auto phone = contact.phones.find(key); phone != contact.phones.end())
        list.push_back(phone->second);
    return list;
  };
  found["businessPhones"] = phones({"BusinessPhone", "BusinessPhone2"});
  found["homePhones"] = phones({"HomePhone", "HomePhone2"});
  const json mobile = phones({"MobilePhone"});
  found["mobilePhone"] = mobile.empty() ? json() : mobile[0];
  for (const auto& [member, name] : contact_places) {
    found[member] = json::object();
    if (const auto place = contact.addresses.find(name); place != contact.addresses.end())
      for (const auto& [part, key] : place_parts)
        if (const auto value = place->second.find(key); value != place->second.end())
          found[member][part] = value->second;
  }
  for (const auto& [key, value] : item.members) found[key] = json::parse(value);
  return found;
}

void apply_contact(Item& item, const json& body) {
  Contact& contact = *item.as<Contact>();
  const auto numbers = [&](const std::string& member, std::initializer_list<const char*> keys, auto& into,
                           auto read) {
    const json& list = body[member];
    if (!list.is_array() || list.size() > keys.size())
      throw Refusal{
          400, "ErrorInvalidProperty",
          "The property '" + member + "' holds at most " + std::to_string(keys.size()) + " values."};
    for (const char* key : keys) into.erase(key);
    for (size_t i = 0; i < list.size(); ++i) into[keys.begin()[i]] = read(list[i]);
  };
  const auto plain = [](const json& value) { return value.get<std::string>(); };
  for (const auto& [key, value] : body.items()) {
    const auto* field = std::ranges::find(contact_fields, std::string_view(key),
                                          [](const Names& names) { return std::string_view(names.first); });
    const auto* place = std::ranges::find(contact_places, std::string_view(key),
                                          [](const Names& names) { return std::string_view(names.first); });
    if (field != std::end(contact_fields)) {
      if (value.is_null())
        contact.fields.erase(field->second);
      else
        contact.fields[field->second] = text(body, key);
    } else if (place != std::end(contact_places)) {
      if (value.is_null()) continue;  // an address is no single value; its parts are emptied one by one
      contact.addresses.erase(place->second);
      for (const auto& [part, name] : place_parts)
        if (!text(value, part).empty()) contact.addresses[place->second][name] = text(value, part);
    } else if (key == "emailAddresses") {
      numbers(key, {"EmailAddress1", "EmailAddress2", "EmailAddress3"}, contact.emails,
              [](const json& one) { return text(one, "address"); });
    } else if (key == "businessPhones") {
      numbers(key, {"BusinessPhone", "BusinessPhone2"}, contact.phones, plain);
    } else if (key == "homePhones") {
      numbers(key, {"HomePhone", "HomePhone2"}, contact.phones, plain);
    } else if (key == "mobilePhone") {
      if (value.is_null())
        contact.phones.erase("MobilePhone");
      else
        contact.phones["MobilePhone"] = text(body, key);
    } else if (key == "singleValueExtendedProperties") {
      set_properties(item, value);
    } else if (!keep(item, more_contact_members, key, value)) {
      bad_request("The property '" + key + "' does not exist on type 'microsoft.graph.contact'.");
    }
  }
  auto& fields = contact.fields;
  if (!fields.contains("DisplayName") && (fields.contains("GivenName") || fields.contains("Surname")))
    fields["DisplayName"] = trimmed(fields["GivenName"] + " " + fields["Surname"]);
}

// Steps and links of a task are collections of their own, which no task brings along.
constexpr std::string_view own_list = "/";

std::optional<Answer> task_parts(const Call& call) {
  const std::string& name = call.path[5];
  if (call.is("GET", {"todo", "lists", "*", "tasks", "*", "extensions", "*"})) {
    const auto& members = item(call, call.path[4]).members;
    const auto kept = members.find(std::string(own_list) + "extensions");
    for (const json& one : kept == members.end() ? json::array() : json::parse(kept->second))
      if (text(one, "extensionName") == call.path[6]) return Answer{200, one};
    not_found();
  }
  if (call.path.size() < 6 || (name != "checklistItems" && name != "linkedResources")) return std::nullopt;
  Item& task = item(call, call.path[4]);
  std::string& kept = task.members[std::string(own_list) + name];
  json list = kept.empty() ? json::array() : json::parse(kept);
  if (call.is("PATCH", {"todo", "lists", "*", "tasks", "*", "checklistItems", "*"})) {
    for (json& one : list)
      if (text(one, "id") == call.path[6]) {
        one.update(call.body());
        kept = list.dump();
        return Answer{200, one};
      }
    not_found();
  }
  if (call.path.size() != 6) return std::nullopt;
  if (call.method == "GET") return Answer{200, page(call, list.size(), [&](size_t i) { return list[i]; })};
  if (call.method != "POST") return std::nullopt;
  json made = call.body();
  static constexpr const char* members[][5] = {
      {"id", "displayName", "isChecked", "createdDateTime", "checkedDateTime"},
      {"id", "displayName", "webUrl", "applicationName", "externalId"}};
  const auto& known = members[name == "linkedResources"];
  for (const auto& [key, value] : made.items())
    if (std::ranges::find(known, std::string_view(key)) == std::end(known))
      bad_request("The property '" + key + "' does not exist.");
  made["id"] = base64url(random_token(9));
  list.push_back(made);
  kept = list.dump();
  return Answer{201, made};
}

json task_json(const Call& call, const Item& item) {
  const Task& task = *item.as<Task>();
  json found = stamps(call, item);
  std::string status = task.status;
  status[0] += 'a' - 'A';
  found.update({{"title", item.subject},
                {"status", status},
                {"importance", "normal"},
                {"isReminderOn", false},
                {"hasAttachments", false},
                {"categories", item.categories},
                {"body", body_of(*call.box, item)}});
  if (task.due) found["dueDateTime"] = date_time(*task.due);
  if (item.damaged) found["dueDateTime"] = {{"dateTime", "?"}, {"timeZone", "UTC"}};
  if (task.completed) found["completedDateTime"] = date_time(*task.completed);
  for (const auto& [key, value] : item.members)
    if (!key.starts_with(own_list)) found[key] = json::parse(value);
  return found;
}

void apply_task(Item& item, const json& body) {
  Task& task = *item.as<Task>();
  for (const auto& [key, value] : body.items()) {
    if (key == "title")
      item.subject = text(body, key);
    else if (key == "dueDateTime")
      task.due = value.is_null() ? std::nullopt : std::optional(read_date_time(value));
    else if (key == "completedDateTime")
      task.completed = value.is_null() ? std::nullopt : std::optional(read_date_time(value));
    else if (key == "status") {
      std::string status = text(body, key);
      if (status != "notStarted" && status != "inProgress" && status != "completed" &&
          status != "waitingOnOthers" && status != "deferred")
        bad_request("Requested value '" + status + "' was not found.");
      status[0] -= 'a' - 'A';
      task.status = status;
      task.completed = status == "Completed" ? std::optional(now_ms()) : std::nullopt;
    } else if (key == "extensions") {
      for (const json& one : value)
        if (text(one, "@odata.type") != "microsoft.graph.openTypeExtension" ||
            text(one, "extensionName").empty())
          bad_request("An open extension needs its type and a name.");
      item.members[std::string(own_list) + key] = value.dump();
    } else if (!keep(item, more_task_members, key, value)) {
      bad_request("The property '" + key + "' does not exist on type 'microsoft.graph.todoTask'.");
    }
  }
}

json note_json(const Call& call, const Item& item) {
  json found = stamps(call, item);
  found.update({{"subject", item.subject}, {"body", body_of(*call.box, item)}});
  return found;
}

// GET, POST, PATCH and DELETE on the items of one folder, which differ only in their mapping.
struct Kind {
  const char* type;
  json (*write)(const Call&, const Item&);
  std::function<void(Item&, const json&)> read;
  std::function<Item()> make;
};

std::optional<Answer> collection(const Call& call, const Folder& folder, size_t depth, const Kind& kind) {
  if (call.path.size() == depth) {
    if (call.method == "POST") {
      Item made = kind.make();
      kind.read(made, call.body());
      return Answer{201, kind.write(call, call.box->add(std::move(made), folder.id))};
    }
    if (call.method != "GET") return std::nullopt;
    call.allow({"$top", "$skip", "$select", "$filter"});
    const size_t index = kind.make().data.index();
    std::vector<const Item*> found;
    for (const auto& [at, id] : folder.items)
      if (const Item* one = call.box->item(id); one->data.index() == index) found.push_back(one);
    if (const std::string filter = call.parameter("$filter"); !filter.empty()) {
      std::erase_if(found, [has = with_property(filter)](const Item* one) { return !has(*one); });
    }
    return Answer{200, page(call, found.size(), [&](size_t i) {
                    return selected(call, kind.write(call, *found[i]), kind.type);
                  })};
  }
  if (call.path.size() != depth + 1) return std::nullopt;
  Item& one = item(call, call.path[depth]);
  // Without a folder in its address it is found wherever it lies, also among the deleted elements.
  if (one.data.index() != kind.make().data.index() || (depth > 1 && one.folder != folder.id)) not_found();
  if (call.method == "PATCH") {
    Item changed = one;
    kind.read(changed, call.body());
    one = std::move(changed);
    call.box->touched(one);
  } else if (call.method == "DELETE") {
    call.box->discard(one);
    return Answer{204, {}};
  } else if (call.method != "GET") {
    return std::nullopt;
  }
  json found = selected(call, kind.write(call, one), kind.type);
  if (const std::string expand = call.parameter("$expand");
      !expand.empty() && !expand_property(found, one, expand))
    bad_request("The simulated server cannot expand '" + expand + "'.");
  return Answer{200, std::move(found)};
}

std::vector<Folder*> folders_of_class(const Call& call, Id parent, std::string_view folder_class, bool deep) {
  std::vector<Folder*> found = call.box->folders_below(parent, deep);
  const Id trash = call.box->folder("deleteditems")->id;
  std::erase_if(found, [&](const Folder* folder) {
    return folder->folder_class != folder_class || call.box->is_below(folder->id, trash);
  });
  return found;
}

}  // namespace

std::optional<Answer> contacts(const Call& call) {
  if (call.path.empty()) return std::nullopt;
  const Kind kind{"contact", contact_json, apply_contact, [] {
                    Item made;
                    made.data = Contact{};
                    return made;
                  }};
  const Folder& standard = *call.box->folder("contacts");
  const bool in_folder = call.path[0] == "contactFolders";
  if (!in_folder && call.path[0] != "contacts") return std::nullopt;

  const size_t depth = in_folder ? 3 : 1;
  if (call.path.size() == depth + 2 && call.path.back() == "photo" && call.method == "GET") {
    const Contact* contact = item(call, call.path[depth]).as<Contact>();
    if (!contact || contact->photo.empty()) throw Refusal{404, "ImageNotFound", "The photo wasn't found."};
    return Answer{
        200, {{"@odata.mediaContentType", "image/jpeg"}, {"id", "48x48"}, {"width", 48}, {"height", 48}}};
  }
  if (!in_folder) return collection(call, standard, 1, kind);
  if (call.is("GET", {"contactFolders"}) || call.is("GET", {"contactFolders", "*", "childFolders"})) {
    // Folders beside the default address book and in it both stand at the top; the book itself is not listed.
    std::vector<Folder*> found;
    if (call.path.size() == 1) {
      found = folders_of_class(call, standard.parent, "IPF.Contact", false);
      std::erase(found, &standard);
      std::ranges::copy(folders_of_class(call, standard.id, "IPF.Contact", false), std::back_inserter(found));
    } else {
      found = folders_of_class(call, folder(call, call.path[1]).id, "IPF.Contact", false);
    }
    return Answer{200, page(call, found.size(), [&](size_t i) {
                    return json{{"id", call.box->text(*found[i])},
                                {"displayName", found[i]->name},
                                {"parentFolderId", call.box->text('F', found[i]->parent)}};
                  })};
  }
  if (call.path.size() < 3 || call.path[2] != "contacts") return std::nullopt;
  return collection(call, folder(call, call.path[1]), 3, kind);
}

std::optional<Answer> tasks_and_notes(const Call& call) {
  if (call.path.empty()) return std::nullopt;
  if (call.path[0] == "notes" && call.beta) {
    const Kind kind{
        "note", note_json,
        [&](Item& item, const json& body) {
          for (const auto& [key, value] : body.items()) {
            if (key == "subject")
              item.subject = text(body, key);
            else if (key == "body")
              set_body(*call.box, item, value);
            else if (key == "singleValueExtendedProperties")
              set_properties(item, value);
            else
              bad_request("The property '" + key + "' does not exist on type 'microsoft.graph.note'.");
          }
        },
        [] {
          Item made;
          made.data = Note{};
          return made;
        }};
    return collection(call, *call.box->folder("notes"), 1, kind);
  }
  if (call.path.size() < 2 || call.path[0] != "todo" || call.path[1] != "lists") return std::nullopt;
  const Id standard = call.box->folder("tasks")->id;
  // The list of flagged mails is no folder; it has an id of its own kind.
  const std::string flagged = call.box->text('L', 1);
  const auto list_json = [&](const Folder& folder) {
    return json{{"id", call.box->text(folder)},
                {"displayName", folder.name},
                {"isOwner", true},
                {"isShared", folder.shared},
                {"wellknownListName", folder.id == standard ? "defaultList" : "none"}};
  };
  if (call.is("GET", {"todo", "lists"})) {
    std::vector<Folder*> found =
        folders_of_class(call, call.box->folder("msgfolderroot")->id, "IPF.Task", true);
    return Answer{200, page(call, found.size() + 1, [&](size_t i) {
                    if (i < found.size()) return list_json(*found[i]);
                    return json{{"id", flagged},
                                {"displayName", "Gekennzeichnete E-Mails"},
                                {"isOwner", true},
                                {"isShared", false},
                                {"wellknownListName", "flaggedEmails"}};
                  })};
  }
  if (call.is("POST", {"todo", "lists"})) {
    const std::string name = text(call.body(), "displayName");
    if (trimmed(name).empty()) bad_request("displayName is missing.");
    return Answer{201, list_json(call.box->add_folder(name, standard, "IPF.Task"))};
  }
  if (call.path.size() < 3) return std::nullopt;
  if (call.path[2] == flagged) {
    if (call.method == "GET" && call.path.size() == 4) return Answer{200, {{"value", json::array()}}};
    bad_request("The list of flagged emails cannot be changed.");
  }
  Folder& list = folder(call, call.path[2]);
  if (call.path.size() == 3 && call.method == "GET") return Answer{200, list_json(list)};
  if (call.path.size() == 3 && call.method == "DELETE") {
    if (list.id == standard) bad_request("The default list cannot be deleted.");
    call.box->remove_folder(list.id);
    return Answer{204, {}};
  }
  if (call.path.size() < 4 || call.path[3] != "tasks") return std::nullopt;
  if (call.path.size() > 5) return task_parts(call);
  return collection(call, list, 4, {"todoTask", task_json, apply_task, [] {
                                      Item made;
                                      made.data = Task{};
                                      return made;
                                    }});
}

std::optional<Answer> settings(const Call& call) {
  if (call.path.empty()) return std::nullopt;
  if (call.path.size() >= 3 && call.path[0] == "mailFolders" && call.path[2] == "messageRules") {
    auto& rules = call.box->rules;
    const auto rule_json = [&](const Rule& rule) {
      json from = json::array();
      for (const std::string& one : rule.from) from.push_back(address({one, ""}));
      json conditions = {{"fromAddresses", std::move(from)}}, exceptions;
      if (!rule.about.empty()) conditions["subjectContains"] = {rule.about};
      if (!rule.but_not_about.empty()) exceptions["subjectContains"] = {rule.but_not_about};
      return json{
          {"id", rule.id},
          {"displayName", rule.name},
          {"sequence", rule.priority},
          {"isEnabled", rule.enabled},
          {"hasError", false},
          {"isReadOnly", false},
          {"conditions", std::move(conditions)},
          {"exceptions", std::move(exceptions)},
          {"actions", {{"moveToFolder", rule.move_to ? json(call.box->text('F', rule.move_to)) : json()}}}};
    };
    if (call.method == "GET" && call.path.size() == 3)
      return Answer{200, page(call, rules.size(), [&](size_t i) { return rule_json(rules[i]); })};
    const auto senders = [](const json& body) {
      std::vector<std::string> all;
      for (const Address& one : read_addresses(body["conditions"].value("fromAddresses", json::array())))
        all.push_back(one.email);
      return all;
    };
    if (call.method == "POST" && call.path.size() == 3) {
      const json body = call.body();
      Rule rule{.id = base64url(random_token(6)) + "=",
                .name = text(body, "displayName"),
                .enabled = body.value("isEnabled", true),
                .from = {},
                .move_to = 0,
                .priority = body.value("sequence", 1)};
      const json& actions = body.value("actions", json::object());
      if (rule.name.empty() || actions.empty())
        throw Refusal{400, "ErrorInvalidArgument", "A rule needs a name and an action."};
      if (body.contains("conditions")) rule.from = senders(body);
      if (actions.contains("moveToFolder")) rule.move_to = folder(call, text(actions, "moveToFolder")).id;
      rules.push_back(rule);
      return Answer{201, rule_json(rule)};
    }
    if (call.method == "PATCH" && call.path.size() == 4) {
      const auto rule = std::ranges::find(rules, call.path[3], &Rule::id);
      if (rule == rules.end()) not_found();
      const json body = call.body();
      if (body.size() != 1 || !body.contains("conditions"))
        bad_request("The simulated service changes the conditions of a rule only.");
      rule->from = senders(body);
      rule->about = "";
      return Answer{200, rule_json(*rule)};
    }
    if (call.method == "DELETE" && call.path.size() == 4) {
      if (!std::erase_if(rules, [&](const Rule& rule) { return rule.id == call.path[3]; })) not_found();
      return Answer{204, {}};
    }
    return std::nullopt;
  }
  if (call.path[0] != "mailboxSettings") return std::nullopt;
  constexpr Names states[] = {
      {"disabled", "Disabled"}, {"alwaysEnabled", "Enabled"}, {"scheduled", "Scheduled"}};
  constexpr Names audiences[] = {{"none", "None"}, {"contactsOnly", "Known"}, {"all", "All"}};
  OutOfOffice& office = call.box->out_of_office;
  const auto setting = [&] {
    const auto outside = [](const auto& names, const std::string& value) {
      for (const auto& [member, name] : names)
        if (value == name) return member;
      return names[0].first;
    };
    const int64_t start = office.start ? office.start : now_ms();
    return json{{"status", outside(states, office.state)},
                {"externalAudience", outside(audiences, office.audience)},
                {"internalReplyMessage", office.internal},
                {"externalReplyMessage", office.external},
                {"scheduledStartDateTime", date_time(start)},
                {"scheduledEndDateTime", date_time(office.end ? office.end : start + 86'400'000)}};
  };
  if (call.is("GET", {"mailboxSettings", "automaticRepliesSetting"})) return Answer{200, setting()};
  if (call.is("GET", {"mailboxSettings"}))
    return Answer{200, {{"automaticRepliesSetting", setting()}, {"timeZone", "W. Europe Standard Time"}}};
  if (!call.is("PATCH", {"mailboxSettings"})) return std::nullopt;
  const json body = call.body(), from = body.value("automaticRepliesSetting", json::object());
  OutOfOffice made = office;
  const auto inside = [&](const auto& names, const char* member, std::string& into) {
    if (!from.contains(member)) return;
    for (const auto& [name, value] : names)
      if (text(from, member) == name) {
        into = value;
        return;
      }
    bad_request("Requested value '" + text(from, member) + "' was not found.");
  };
  inside(states, "status", made.state);
  inside(audiences, "externalAudience", made.audience);
  if (from.contains("internalReplyMessage")) made.internal = text(from, "internalReplyMessage");
  if (from.contains("externalReplyMessage")) made.external = text(from, "externalReplyMessage");
  if (from.contains("scheduledStartDateTime")) made.start = read_date_time(from["scheduledStartDateTime"]);
  if (from.contains("scheduledEndDateTime")) made.end = read_date_time(from["scheduledEndDateTime"]);
  if (made.state == "Scheduled" && made.end <= made.start)
    throw Refusal{400, "ErrorInvalidScheduledOofDuration", "The specified OOF duration is invalid."};
  office = std::move(made);
  return Answer{200, {{"automaticRepliesSetting", setting()}}};
}

}  // namespace server::graph
