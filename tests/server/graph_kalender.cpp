// The calendar of Microsoft Graph.
#include <algorithm>

#include "server/graph_intern.h"
#include "server/kalender.h"
#include "server/text.h"

namespace server::graph {
namespace {

constexpr int64_t day_ms = 86'400'000;
constexpr std::string_view days[] = {"sunday",   "monday", "tuesday", "wednesday",
                                     "thursday", "friday", "saturday"};
constexpr std::string_view weeks[] = {"first", "second", "third", "fourth", "last"};
constexpr std::pair<Recurrence::Pattern, std::string_view> patterns[] = {
    {Recurrence::Pattern::daily, "daily"},
    {Recurrence::Pattern::weekly, "weekly"},
    {Recurrence::Pattern::monthly, "absoluteMonthly"},
    {Recurrence::Pattern::yearly, "absoluteYearly"},
    {Recurrence::Pattern::relative_monthly, "relativeMonthly"},
    {Recurrence::Pattern::relative_yearly, "relativeYearly"}};

std::string date(int64_t day) {
  return iso_time(day * day_ms).substr(0, 10);
}

// The zone of "Prefer: outlook.timezone=…"; UTC without one.
std::string wanted_zone(const Call& call) {
  const size_t at = call.prefer.find("outlook.timezone=\"");
  if (at == std::string::npos) return "UTC";
  const size_t start = at + 18;
  const std::string zone = iana_zone(call.prefer.substr(start, call.prefer.find('"', start) - start));
  if (zone.empty())
    throw Refusal{400, "TimeZoneNotSupportedException", "A valid TimeZone value must be specified."};
  return zone;
}

json recurrence_json(const Recurrence& rule, const std::string& zone) {
  json list = json::array();
  for (int i = 0; i < 7; ++i)
    if (rule.weekdays >> i & 1) list.push_back(days[i]);
  const auto* type =
      std::ranges::find(patterns, rule.pattern, &std::pair<Recurrence::Pattern, std::string_view>::first);
  return {{"pattern",
           {{"type", type->second},
            {"interval", rule.interval},
            {"month", rule.month},
            {"dayOfMonth", rule.day},
            {"daysOfWeek", std::move(list)},
            {"firstDayOfWeek", days[rule.first_weekday]},
            {"index", weeks[rule.week - 1]}}},
          {"range",
           {{"type", rule.count      ? "numbered"
                     : rule.last_day ? "endDate"
                                     : "noEnd"},
            {"startDate", date(rule.first_day)},
            {"endDate", rule.last_day ? date(*rule.last_day) : "0001-01-01"},
            {"recurrenceTimeZone", windows_zone(zone)},
            {"numberOfOccurrences", rule.count}}}};
}

[[noreturn]] void invalid(const std::string& text) {
  throw Refusal{400, "ErrorPropertyValidationFailure", text};
}

Recurrence read_recurrence(const json& value, const Event& event) {
  if (!value.is_object() || !value.contains("pattern") || !value.contains("range"))
    invalid("A recurrence needs pattern and range.");
  const json &pattern = value["pattern"], &range = value["range"];
  const std::string type = text(pattern, "type");
  const auto* found =
      std::ranges::find(patterns, type, &std::pair<Recurrence::Pattern, std::string_view>::second);
  if (found == std::end(patterns)) invalid("The recurrence pattern type '" + type + "' is unknown.");
  Recurrence rule;
  rule.pattern = found->first;
  const auto number = [](const json& from, const char* name, bool required) {
    if (!from.contains(name)) return required ? (invalid(std::string(name) + " is missing."), 0) : 0;
    if (!from[name].is_number_integer()) invalid(std::string(name) + " must be a whole number.");
    return from[name].get<int>();
  };
  rule.interval = number(pattern, "interval", true);
  if (rule.interval < 1) invalid("The interval must be positive.");
  using Pattern = Recurrence::Pattern;
  const bool relative = rule.pattern == Pattern::relative_monthly || rule.pattern == Pattern::relative_yearly;
  if (rule.pattern == Pattern::monthly || rule.pattern == Pattern::yearly)
    rule.day = number(pattern, "dayOfMonth", true);
  if (rule.pattern == Pattern::yearly || rule.pattern == Pattern::relative_yearly)
    rule.month = number(pattern, "month", true);
  if (rule.day < 1 || rule.day > 31 || rule.month < 1 || rule.month > 12)
    invalid("The day or month is out of range.");
  for (const json& day : pattern.value("daysOfWeek", json::array())) {
    const auto* at = std::ranges::find(days, day.is_string() ? lower(day.get<std::string>()) : "");
    if (at == std::end(days)) invalid("daysOfWeek holds an unknown day.");
    rule.weekdays |= 1u << (at - days);
  }
  if ((rule.pattern == Pattern::weekly || relative) && !rule.weekdays) invalid("daysOfWeek is missing.");
  const auto* begins = std::ranges::find(days, lower(pattern.value("firstDayOfWeek", "sunday")));
  if (begins == std::end(days)) invalid("firstDayOfWeek is unknown.");
  rule.first_weekday = static_cast<int>(begins - days);
  if (relative) rule.week = std::ranges::find(weeks, pattern.value("index", "first")) - weeks + 1;

  const auto day = [&](const char* name) {
    const auto at = read_time(text(range, name));
    if (!at || text(range, name).size() != 10) invalid(std::string(name) + " is no date.");
    return *at / day_ms;
  };
  rule.first_day = day("startDate");
  if (date(rule.first_day) != iso_time(to_local(event.start, event.zone)).substr(0, 10))
    invalid("The recurrence must start on the day of the event.");
  const std::string end = text(range, "type");
  if (end == "numbered")
    rule.count = number(range, "numberOfOccurrences", true);
  else if (end == "endDate")
    rule.last_day = day("endDate");
  else if (end != "noEnd")
    invalid("The recurrence range type '" + end + "' is unknown.");
  if ((end == "numbered" && rule.count < 1) || (rule.last_day && *rule.last_day < rule.first_day))
    invalid("The recurrence never happens.");
  return rule;
}

void apply(const Call& call, Item& item, const json& body, bool fresh) {
  Event& event = *item.as<Event>();
  if (body.contains("isAllDay"))
    event.all_day = body["isAllDay"].is_boolean() && body["isAllDay"].get<bool>();
  std::string zone = event.zone;
  if (body.contains("start")) event.start = read_date_time(body["start"], &zone);
  if (body.contains("end")) event.end = read_date_time(body["end"]);
  event.zone = zone;
  for (const auto& [key, value] : body.items()) {
    if (key == "subject")
      item.subject = text(body, key);
    else if (key == "location")
      event.location = value.is_null() ? "" : text(value, "displayName");
    else if (key == "body")
      set_body(*call.box, item, value);
    else if (key == "categories")
      item.categories = value.get<std::vector<std::string>>();
    else if (key == "importance")
      set_importance(item, text(body, key));
    else if (key == "recurrence")
      event.recurrence = value.is_null() ? std::nullopt : std::optional(read_recurrence(value, event));
    else if (key == "attendees") {
      event.attendees.clear();
      for (const json& one : value)
        event.attendees.push_back({read_address(one), one.value("type", "required"), "Unknown"});
    } else if (key == "singleValueExtendedProperties") {
      set_properties(item, value);
    } else if (key == "transactionId" && fresh) {
      item.properties[key] = text(body, key);
    } else if (key == "showAs" || key == "isReminderOn" || key == "reminderMinutesBeforeStart" ||
               key == "sensitivity" || key == "responseRequested" || key == "allowNewTimeProposals" ||
               key == "hideAttendees") {
      item.members[key] = value.dump();
    } else if (key != "isAllDay" && key != "start" && key != "end") {
      bad_request("The property '" + key + "' does not exist on type 'microsoft.graph.event'.");
    }
  }
  if (fresh && (!body.contains("start") || !body.contains("end"))) invalid("An event needs start and end.");
  if (event.end < event.start)
    throw Refusal{400, "ErrorInvalidRequest",
                  "Your request can't be completed. The end date is earlier than the start date."};
  if (event.all_day && (to_local(event.start, event.zone) % day_ms ||
                        to_local(event.end, event.zone) % day_ms || event.end == event.start))
    throw Refusal{400, "ErrorInvalidRequest",
                  "The Event.Start property for an all-day event needs to be set to midnight."};
}

// The entry behind an event id; for an occurrence a copy with its own times, and its number from 1.
struct Entry {
  Item* item;
  std::shared_ptr<Item> copy;
  uint32_t occurrence = 0;
  const Item& shown() const { return copy ? *copy : *item; }
};

std::shared_ptr<Item> occurrence_copy(const Item& series, const Occurrence& one) {
  const Event& event = *series.as<Event>();
  const auto exception = event.exceptions.find(one.number);
  auto copy = std::make_shared<Item>(exception == event.exceptions.end() ? series : *exception->second);
  copy->as<Event>()->start = one.start;
  copy->as<Event>()->end = one.end;
  copy->as<Event>()->exceptions = event.exceptions;
  copy->id = series.id;
  copy->changed = series.changed;
  return copy;
}

Entry entry_at(const Call& call, const std::string& id) {
  const auto key = read_key(id);
  if (!key) throw Refusal{400, "ErrorInvalidIdMalformed", "Id is malformed."};
  Item* found = key->mailbox == call.box->number ? call.find(key->id) : nullptr;
  const Event* event = found ? found->as<Event>() : nullptr;
  if (!event || (key->type != 'I' && key->type != 'O')) not_found();
  if (key->type == 'I') return {found, nullptr};
  const auto start = occurrence_start(*event, key->part - 1);
  if (!start) not_found();
  Occurrence one{key->part - 1, *start, *start + event->end - event->start};
  if (const auto exception = event->exceptions.find(one.number); exception != event->exceptions.end()) {
    one.start = exception->second->as<Event>()->start;
    one.end = exception->second->as<Event>()->end;
  }
  return {found, occurrence_copy(*found, one), key->part};
}

// That of a series changes with each of its dates.
std::string etag(const Item& item) {
  return "W/\"" + std::to_string(item.changed) + "\"";
}

json calendar_json(const Call& call, const Folder& folder) {
  return {{"id", call.box->text(folder)},
          {"name", folder.name},
          {"isDefaultCalendar", folder.known_as == "calendar"},
          {"canEdit", true},
          {"owner", {{"name", call.box->name}, {"address", call.box->address}}}};
}

json shown(const Call& call, const Entry& entry) {
  json found = selected(call, event_json(call, entry.shown(), entry.occurrence), "event");
  if (const std::string expand = call.parameter("$expand");
      !expand.empty() && !expand_property(found, entry.shown(), expand))
    bad_request("The simulated server cannot expand '" + expand + "'.");
  return found;
}

// The dates of these entries within the window that the request names.
json view(const Call& call, const std::vector<Item*>& items) {
  call.allow({"startDateTime", "endDateTime", "$select", "$expand", "$top", "$skip"});
  const auto from = read_time(call.parameter("startDateTime")), to = read_time(call.parameter("endDateTime"));
  if (!from || !to)
    throw Refusal{400, "ErrorInvalidParameter",
                  "This request requires a time window specified by the query string parameters "
                  "StartDateTime and EndDateTime."};
  std::vector<Entry> found;
  for (Item* item : items) {
    const Event* event = item->as<Event>();
    if (!event) continue;
    if (!event->recurrence) {
      if (event->start < *to && event->end > *from) found.push_back({item, nullptr});
    } else {
      for (const Occurrence& one : occurrences(*event, *from, *to))
        found.push_back({item, occurrence_copy(*item, one), one.number + 1});
    }
  }
  std::ranges::stable_sort(found, {}, [](const Entry& entry) { return entry.shown().as<Event>()->start; });
  return page(call, found.size(), [&](size_t i) { return shown(call, found[i]); });
}

json view(const Call& call, const Folder& folder) {
  std::vector<Item*> items;
  for (const auto& [at, id] : folder.items) items.push_back(call.box->item(id));
  return view(call, items);
}

}  // namespace

json event_json(const Call& call, const Item& item, uint32_t occurrence) {
  const Event& event = *item.as<Event>();
  const std::string zone = wanted_zone(call);
  json attendees = json::array();
  for (const Attendee& one : event.attendees) {
    json attendee = address(one.address);
    attendee["type"] = one.kind;
    const char* response = one.response == "Accept"      ? "accepted"
                           : one.response == "Decline"   ? "declined"
                           : one.response == "Tentative" ? "tentativelyAccepted"
                                                         : "none";
    attendee["status"] = {{"response", response}, {"time", "0001-01-01T00:00:00Z"}};
    attendees.push_back(std::move(attendee));
  }
  // A whole day is a date, not an instant: midnight in whatever zone was asked for.
  const auto time = [&](int64_t ms) {
    json made = date_time(event.all_day ? to_local(ms, event.zone) : ms, event.all_day ? "UTC" : zone);
    made["timeZone"] = windows_zone(zone);
    return made;
  };
  const bool exception = occurrence && event.exceptions.contains(occurrence - 1);
  const char* response = event.response == "Organizer"   ? "organizer"
                         : event.response == "Accept"    ? "accepted"
                         : event.response == "Decline"   ? "declined"
                         : event.response == "Tentative" ? "tentativelyAccepted"
                                                         : "notResponded";
  const json body = body_of(*call.box, item);
  const auto kept = [&](const char* name, const json& otherwise) {
    const auto found = item.members.find(name);
    return found == item.members.end() ? otherwise : json::parse(found->second);
  };
  return {{"@odata.etag", etag(item)},
          {"id", occurrence ? call.id(item, 'O', occurrence) : call.id(item)},
          {"createdDateTime", iso_time(item.created_at)},
          {"lastModifiedDateTime", iso_time(item.modified_at)},
          {"categories", item.categories},
          {"iCalUId", event.uid},
          {"transactionId",
           item.properties.contains("transactionId") ? json(item.properties.at("transactionId")) : json()},
          {"subject", item.subject},
          {"hasAttachments", std::ranges::count(call.box->content(item)->files, false, &File::is_inline) > 0},
          {"bodyPreview", text_of_html(body["content"].get<std::string>()).substr(0, 100)},
          {"body", body},
          {"isAllDay", event.all_day},
          {"isCancelled", event.cancelled},
          {"isOrganizer", event.response == "Organizer"},
          {"responseRequested", kept("responseRequested", true)},
          {"allowNewTimeProposals", kept("allowNewTimeProposals", true)},
          {"hideAttendees", kept("hideAttendees", false)},
          {"importance", lower(item.importance)},
          {"seriesMasterId", occurrence ? json(call.id(item)) : json()},
          {"showAs", kept("showAs", "busy")},
          {"sensitivity", kept("sensitivity", "normal")},
          {"isReminderOn", kept("isReminderOn", false)},
          {"reminderMinutesBeforeStart", kept("reminderMinutesBeforeStart", 15)},
          {"type", exception          ? "exception"
                   : occurrence       ? "occurrence"
                   : event.recurrence ? "seriesMaster"
                                      : "singleInstance"},
          {"originalStart",
           occurrence ? json(iso_time(*start_by_rule(*call.box->item(item.id)->as<Event>(), occurrence - 1)))
                      : json()},
          {"originalStartTimeZone", windows_zone(event.zone)},
          {"start", time(event.start)},
          {"end", time(event.end)},
          {"location", {{"displayName", event.location}}},
          {"recurrence",
           event.recurrence && !occurrence ? recurrence_json(*event.recurrence, event.zone) : json()},
          {"responseStatus", {{"response", response}, {"time", "0001-01-01T00:00:00Z"}}},
          {"organizer", address(event.organizer)},
          {"attendees", std::move(attendees)}};
}

std::optional<Answer> calendar(const Call& call) {
  const auto calendars = [&] {
    std::vector<Folder*> found = call.box->folders_below(call.box->folder("msgfolderroot")->id, true);
    std::erase_if(found, [](const Folder* folder) { return folder->folder_class != "IPF.Appointment"; });
    return found;
  };
  if (call.is("GET", {"calendars"})) {
    const auto found = calendars();
    return Answer{200, page(call, found.size(), [&](size_t i) { return calendar_json(call, *found[i]); })};
  }
  if (call.is("GET", {"calendars", "*", "calendarView"}))
    return Answer{200, view(call, folder(call, call.path[1]))};
  if (call.is("GET", {"calendarView"}) || call.is("GET", {"calendar", "calendarView"}))
    return Answer{200, view(call, *call.box->folder("calendar"))};
  if (call.path.empty() || call.path[0] != "events") return std::nullopt;
  if (call.is("GET", {"events"})) {
    call.allow({"$select", "$orderby", "$top", "$skip", "$filter"});
    std::vector<Item> found = call.box->items("calendar");
    if (const std::string filter = call.parameter("$filter"); !filter.empty())
      std::erase_if(found, [has = with_property(filter)](const Item& one) { return !has(one); });
    else if (call.parameter("$orderby") != "createdDateTime desc")
      bad_request("The simulated service lists events by their creation only.");
    std::ranges::stable_sort(found, std::greater(), &Item::created_at);
    return Answer{200, page(call, found.size(),
                            [&](size_t i) { return selected(call, event_json(call, found[i]), "event"); })};
  }
  if (call.is("POST", {"events"})) {
    Item made;
    Event event;
    event.uid = base64(random_token(18));
    event.organizer = {call.box->address, call.box->name};
    made.data = event;
    apply(call, made, call.body(), true);
    // A transaction stays used after its event was deleted.
    const auto transaction = made.properties.find("transactionId");
    if (transaction != made.properties.end() && !call.box->transactions.insert(transaction->second).second)
      throw Refusal{409, "ErrorDuplicateTransactionId",
                    "Your request can't be completed because the transaction ID was already used."};
    Item& stored = call.box->add(std::move(made), call.box->folder("calendar")->id);
    if (stored.as<Event>()->is_meeting()) call.site.invite(*call.box, stored, Meeting::request);
    return Answer{201, event_json(call, stored)};
  }
  if (call.path.size() < 2) return std::nullopt;
  const Entry entry = entry_at(call, call.path[1]);
  Event& event = *entry.item->as<Event>();
  const bool organizes = event.response == "Organizer" && event.is_meeting();
  if (call.path.size() > 2 && call.path[2] == "attachments") return attachments(call, *entry.item);
  if (call.is("GET", {"events", "*"})) {
    call.allow({"$select", "$expand"});
    return Answer{200, shown(call, entry)};
  }
  if (call.is("GET", {"events", "*", "instances"})) return Answer{200, view(call, std::vector{entry.item})};
  if (call.is("GET", {"events", "*", "calendar"})) {
    // An event keeps its id in the deleted elements, too, and is still found there.
    const Folder& in = *call.box->folder(entry.item->folder);
    if (in.folder_class != "IPF.Appointment") not_found();
    return Answer{200, calendar_json(call, in)};
  }
  if (!call.if_match.empty() && call.if_match != "*" && call.if_match != etag(*entry.item))
    throw Refusal{412, "ErrorIrresolvableConflict",
                  "The send or update operation could not be performed because the change key passed in the "
                  "request does not match the current change key for the item."};
  if (call.is("PATCH", {"events", "*"})) {
    Item changed = entry.shown(), before = changed;
    apply(call, changed, call.body(), false);
    if (entry.occurrence) {
      if (call.body().contains("recurrence") && !call.body()["recurrence"].is_null())
        throw Refusal{400, "ErrorInvalidRecurrence", "An occurrence cannot have a recurrence of its own."};
      const int64_t start = changed.as<Event>()->start;
      if (start != entry.shown().as<Event>()->start && crosses_neighbour(event, entry.occurrence - 1, start))
        throw Refusal{400, "ErrorOccurrenceCrossingBoundary",
                      "Modified occurrence is crossing or overlapping adjacent occurrence."};
      changed.as<Event>()->exceptions.clear();
      event.exceptions[entry.occurrence - 1] = std::make_shared<Item>(changed);
    } else {
      adapt_single_dates(*entry.item, changed, call.site.keeps_single_dates);
      *entry.item = changed;
    }
    call.box->touched(*entry.item);
    // Who isn't invited any more hears of it, and the others of each change.
    std::erase_if(before.as<Event>()->attendees,
                  [&](const Attendee& guest) { return invited(*changed.as<Event>(), guest); });
    if (organizes && before.as<Event>()->is_meeting())
      call.site.invite(*call.box, before, Meeting::cancellation, entry.occurrence);
    if (organizes || (event.response == "Organizer" && changed.as<Event>()->is_meeting()))
      call.site.invite(*call.box, changed, organizes ? Meeting::update : Meeting::request, entry.occurrence);
    return Answer{200, event_json(call, entry.occurrence ? changed : *entry.item, entry.occurrence)};
  }
  if (call.is("DELETE", {"events", "*"})) {
    if (organizes) call.site.invite(*call.box, entry.shown(), Meeting::cancellation, entry.occurrence);
    if (entry.occurrence) {
      event.deleted.insert(entry.occurrence - 1);
      call.box->touched(*entry.item);
    } else {
      call.box->discard(*entry.item);
    }
    return Answer{204, {}};
  }
  for (const auto& [action, response] :
       {std::pair{"accept", "Accept"}, {"decline", "Decline"}, {"tentativelyAccept", "Tentative"}}) {
    if (!call.is("POST", {"events", "*", action})) continue;
    if (event.response == "Organizer")
      throw Refusal{400, "ErrorInvalidRequest",
                    "Your request can't be completed. You can't respond to this meeting because you're the "
                    "meeting organizer."};
    const json body = call.body();
    const Event about = event;
    const std::string subject = entry.item->subject;
    call.site.respond(*call.box, about, subject, response, text(body, "comment"),
                      body.value("sendResponse", true));
    return Answer{202, {}};
  }
  return std::nullopt;
}

}  // namespace server::graph
