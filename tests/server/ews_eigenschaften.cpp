// Items as Exchange Web Services write them.
#include <algorithm>
#include <chrono>

#include "server/ews_intern.h"
#include "server/kalender.h"
#include "server/mime.h"
#include "server/text.h"

namespace server::ews {
namespace {

constexpr int64_t day_ms = 86'400'000;
// Simple text properties of a contact, before and after the lists in the schema's order.
constexpr std::string_view contact_head[] = {"FileAs",     "DisplayName", "GivenName",  "Initials",
                                             "MiddleName", "Nickname",    "CompanyName"};
constexpr std::string_view contact_tail[] = {"Birthday", "Department", "JobTitle", "OfficeLocation",
                                             "Surname"};

constexpr struct {
  std::string_view exchange, graph, otherwise;
} extras[] = {{"Sensitivity", "sensitivity", "\"normal\""},
              {"ReminderIsSet", "isReminderOn", "false"},
              {"ReminderMinutesBeforeStart", "reminderMinutesBeforeStart", "15"},
              {"LegacyFreeBusyStatus", "showAs", "\"busy\""},
              {"IsResponseRequested", "responseRequested", "true"},
              {"AllowNewTimeProposal", "allowNewTimeProposals", "true"}};

const char* yes(bool value) {
  return value ? "true" : "false";
}
std::string date(int64_t day) {
  return iso_time(day * day_ms).substr(0, 10);
}

void mailbox(Xml& out, const Address& address) {
  out.begin("t:Mailbox").text("t:Name", address.name.empty() ? address.email : address.name);
  if (!address.email.empty()) out.text("t:EmailAddress", address.email);
  out.text("t:RoutingType", "SMTP").text("t:MailboxType", "Mailbox").end();
}

void recipients(Xml& out, std::string_view name, const std::vector<Address>& list) {
  if (list.empty()) return;
  out.begin(name);
  for (const Address& address : list) mailbox(out, address);
  out.end();
}

void attendees(Xml& out, std::string_view name, const Event& event, std::string_view kind) {
  if (!std::ranges::count(event.attendees, kind, &Attendee::kind)) return;
  out.begin(name);
  for (const Attendee& attendee : event.attendees) {
    if (attendee.kind != kind) continue;
    out.begin("t:Attendee");
    mailbox(out, attendee.address);
    out.text("t:ResponseType", attendee.response).end();
  }
  out.end();
}

std::string day_list(unsigned mask) {
  std::string text;
  for (int i = 0; i < 7; ++i)
    if (mask >> i & 1) text += (text.empty() ? "" : " ") + std::string(days[i]);
  return text;
}

void recurrence(Xml& out, const Recurrence& rule) {
  using Pattern = Recurrence::Pattern;
  const std::string interval = std::to_string(rule.interval), month(months[rule.month - 1]);
  out.begin("t:Recurrence");
  switch (rule.pattern) {
    case Pattern::daily:
      out.begin("t:DailyRecurrence").text("t:Interval", interval);
      break;
    case Pattern::weekly:
      out.begin("t:WeeklyRecurrence")
          .text("t:Interval", interval)
          .text("t:DaysOfWeek", day_list(rule.weekdays))
          .text("t:FirstDayOfWeek", days[rule.first_weekday]);
      break;
    case Pattern::monthly:
      out.begin("t:AbsoluteMonthlyRecurrence")
          .text("t:Interval", interval)
          .text("t:DayOfMonth", std::to_string(rule.day));
      break;
    case Pattern::yearly:
      out.begin("t:AbsoluteYearlyRecurrence")
          .text("t:DayOfMonth", std::to_string(rule.day))
          .text("t:Month", month);
      break;
    case Pattern::relative_monthly:
      out.begin("t:RelativeMonthlyRecurrence")
          .text("t:Interval", interval)
          .text("t:DaysOfWeek", day_list(rule.weekdays));
      out.text("t:DayOfWeekIndex", weeks[rule.week - 1]);
      break;
    case Pattern::relative_yearly:
      out.begin("t:RelativeYearlyRecurrence").text("t:DaysOfWeek", day_list(rule.weekdays));
      out.text("t:DayOfWeekIndex", weeks[rule.week - 1]).text("t:Month", month);
  }
  out.end();
  out.begin(rule.count      ? "t:NumberedRecurrence"
            : rule.last_day ? "t:EndDateRecurrence"
                            : "t:NoEndRecurrence");
  out.text("t:StartDate", date(rule.first_day) + "Z");
  if (rule.count)
    out.text("t:NumberOfOccurrences", std::to_string(rule.count));
  else if (rule.last_day)
    out.text("t:EndDate", date(*rule.last_day) + "Z");
  out.end().end();
}

const char* meeting_class(Meeting meeting) {
  switch (meeting) {
    case Meeting::none:
      return "IPM.Note";
    case Meeting::request:
    case Meeting::update:
      return "IPM.Schedule.Meeting.Request";
    case Meeting::cancellation:
      return "IPM.Schedule.Meeting.Canceled";
    case Meeting::response:
      return "IPM.Schedule.Meeting.Resp.Pos";
  }
  return "";
}

std::string item_class(const Item& item) {
  if (const Mail* mail = item.as<Mail>()) return meeting_class(mail->meeting);
  return item.as<Event>()     ? "IPM.Appointment"
         : item.as<Contact>() ? "IPM.Contact"
         : item.as<Task>()    ? "IPM.Task"
                              : "IPM.StickyNote";
}

void write_attachments(Xml& out, const Mailbox& box, const Item& item, const Content& content) {
  if (content.files.empty()) return;
  out.begin("t:Attachments");
  for (size_t i = 0; i < content.files.size(); ++i) {
    const File& file = content.files[i];
    out.begin(file.is_message ? "t:ItemAttachment" : "t:FileAttachment");
    out.empty("t:AttachmentId", {{"Id", id_text(box, 'A', item.id, i + 1)}});
    out.text("t:Name", file.name);
    if (!file.is_message) out.text("t:ContentType", file.type);
    if (!file.content_id.empty()) out.text("t:ContentId", file.content_id);
    out.text("t:Size", std::to_string(file.data->size()))
        .text("t:LastModifiedTime", iso_time(item.modified_at));
    out.text("t:IsInline", yes(file.is_inline)).end();
  }
  out.end();
}

void write_event(Xml& out, const Found& found, const Event& event, const Shape& shape, bool entry) {
  const auto wants = [&](const char* name, bool normal = true) {
    return shape.wants(std::string("calendar:") + name, normal);
  };
  if (entry && wants("UID", false)) out.text("t:UID", event.uid);
  if (wants("Start")) out.text("t:Start", iso_time(event.start));
  if (wants("End")) out.text("t:End", iso_time(event.end));
  if (wants("IsAllDayEvent", false)) out.text("t:IsAllDayEvent", yes(event.all_day));
  const auto kept = [&](const char* name, bool normal) {
    if (wants(name, normal)) out.text(std::string("t:") + name, *extra(found.item, name));
  };
  kept("LegacyFreeBusyStatus", true);
  if (wants("Location") && !event.location.empty()) out.text("t:Location", event.location);
  if (wants("IsMeeting", false)) out.text("t:IsMeeting", yes(event.is_meeting()));
  if (wants("IsCancelled", false)) out.text("t:IsCancelled", yes(event.cancelled));
  if (wants("IsRecurring", false)) out.text("t:IsRecurring", yes(found.occurrence));
  const bool exception = found.occurrence && event.exceptions.contains(found.occurrence - 1);
  kept("IsResponseRequested", false);
  if (wants("CalendarItemType"))
    out.text("t:CalendarItemType", exception          ? "Exception"
                                   : found.occurrence ? "Occurrence"
                                   : event.recurrence ? "RecurringMaster"
                                                      : "Single");
  if (wants("MyResponseType", false)) out.text("t:MyResponseType", event.response);
  if (wants("Organizer")) {
    out.begin("t:Organizer");
    mailbox(out, event.organizer);
    out.end();
  }
  if (wants("RequiredAttendees", false)) attendees(out, "t:RequiredAttendees", event, "required");
  if (wants("OptionalAttendees", false)) attendees(out, "t:OptionalAttendees", event, "optional");
  if (wants("Resources", false)) attendees(out, "t:Resources", event, "resource");
  if (wants("Recurrence", false) && event.recurrence && !found.occurrence) recurrence(out, *event.recurrence);
  if (event.recurrence && !found.occurrence) {
    if (wants("ModifiedOccurrences", false) && !event.exceptions.empty()) {
      out.begin("t:ModifiedOccurrences");
      for (const auto& [number, one] : event.exceptions) {
        if (event.deleted.contains(number)) continue;
        out.begin("t:Occurrence")
            .empty("t:ItemId", {{"Id", id_text(found.box, 'O', found.item.id, number + 1)},
                                {"ChangeKey", change_key(found.item)}})
            .text("t:Start", iso_time(one->as<Event>()->start))
            .text("t:End", iso_time(one->as<Event>()->end))
            .text("t:OriginalStart", iso_time(*start_by_rule(event, number)))
            .end();
      }
      out.end();
    }
    if (wants("DeletedOccurrences", false) && !event.deleted.empty()) {
      out.begin("t:DeletedOccurrences");
      for (const uint32_t number : event.deleted)
        out.begin("t:DeletedOccurrence").text("t:Start", iso_time(*start_by_rule(event, number))).end();
      out.end();
    }
  }
  if (wants("StartTimeZone", false)) out.empty("t:StartTimeZone", {{"Id", windows_zone(event.zone)}});
  if (wants("EndTimeZone", false)) out.empty("t:EndTimeZone", {{"Id", windows_zone(event.zone)}});
  kept("AllowNewTimeProposal", false);
}

void write_mail(Xml& out, const Found& found, const Mail& mail, const Shape& shape) {
  const auto wants = [&](const char* name, bool normal = true) {
    return shape.wants(std::string("message:") + name, normal);
  };
  const bool has_from = !mail.from.email.empty() || !mail.from.name.empty();
  if (wants("Sender") && has_from) {
    out.begin("t:Sender");
    mailbox(out, mail.from);
    out.end();
  }
  if (wants("ToRecipients")) recipients(out, "t:ToRecipients", mail.to);
  if (wants("CcRecipients")) recipients(out, "t:CcRecipients", mail.cc);
  if (wants("BccRecipients", false)) recipients(out, "t:BccRecipients", mail.bcc);
  if (wants("From") && has_from) {
    out.begin("t:From");
    mailbox(out, mail.from);
    out.end();
  }
  if (wants("InternetMessageId", false) && !mail.message_id.empty())
    out.text("t:InternetMessageId", mail.message_id);
  if (wants("IsRead")) out.text("t:IsRead", yes(mail.read));
  if (mail.meeting == Meeting::none || !mail.event) return;

  if (shape.wants("meeting:AssociatedCalendarItemId") && mail.meeting != Meeting::response) {
    for (const auto& [at, id] : found.box.folder("calendar")->items) {
      Item& entry = *found.box.item(id);
      const Event* event = entry.as<Event>();
      if (event && event->uid == mail.event->uid)
        out.empty("t:AssociatedCalendarItemId",
                  {{"Id", item_id({found.box, entry})}, {"ChangeKey", change_key(entry)}});
    }
  }
  if (shape.wants("meeting:ResponseType"))
    out.text("t:ResponseType", mail.meeting == Meeting::response ? "Accept" : "NoResponseReceived");
  if (mail.meeting != Meeting::request && mail.meeting != Meeting::update) return;
  if (shape.wants("meetingRequest:MeetingRequestType"))
    out.text("t:MeetingRequestType", mail.meeting == Meeting::update ? "FullUpdate" : "NewMeetingRequest");
  Event event = *mail.event;
  event.response = "NoResponseReceived";
  write_event(out, found, event, shape, false);
}

void write_contact(Xml& out, const Contact& contact, const Shape& shape) {
  const auto simple = [&](std::string_view name) {
    const auto found = contact.fields.find(std::string(name));
    if (found != contact.fields.end() && shape.wants("contacts:" + std::string(name), true))
      out.text("t:" + std::string(name), found->second);
  };
  const auto list = [&](const char* name, const std::map<std::string, std::string>& entries) {
    if (entries.empty() || !shape.wants(std::string("contacts:") + name, true)) return;
    out.begin(std::string("t:") + name);
    for (const auto& [key, text] : entries) out.text("t:Entry", text, {{"Key", key}});
    out.end();
  };
  std::ranges::for_each(contact_head, simple);
  list("EmailAddresses", contact.emails);
  if (!contact.addresses.empty() && shape.wants("contacts:PhysicalAddresses", true)) {
    out.begin("t:PhysicalAddresses");
    for (const auto& [key, parts] : contact.addresses) {
      out.begin("t:Entry", {{"Key", key}});
      for (const char* part : {"Street", "City", "State", "CountryOrRegion", "PostalCode"})
        if (const auto found = parts.find(part); found != parts.end())
          out.text(std::string("t:") + part, found->second);
      out.end();
    }
    out.end();
  }
  list("PhoneNumbers", contact.phones);
  std::ranges::for_each(contact_tail, simple);
  if (shape.wants("contacts:HasPicture")) out.text("t:HasPicture", yes(!contact.photo.empty()));
}

void write_task(Xml& out, const Task& task, const Shape& shape) {
  const auto time = [&](const char* name, const std::optional<int64_t>& at) {
    if (at && shape.wants(std::string("task:") + name, true))
      out.text(std::string("t:") + name, iso_time(*at));
  };
  time("CompleteDate", task.completed);
  time("DueDate", task.due);
  if (shape.wants("task:IsComplete")) out.text("t:IsComplete", yes(task.status == "Completed"));
  if (shape.wants("task:IsRecurring")) out.text("t:IsRecurring", yes(task.repeats_after_days));
  if (shape.wants("task:PercentComplete", true))
    out.text("t:PercentComplete", task.status == "Completed" ? "100" : "0");
  time("StartDate", task.start);
  if (shape.wants("task:Status", true)) out.text("t:Status", task.status);
}

}  // namespace

bool belongs(std::string_view field, const Item& item) {
  const std::string_view space = field.substr(0, field.find(':'));
  const Mail* mail = item.as<Mail>();
  if (space == "item") return true;
  if (space == "message") return mail || item.as<Note>();
  if (space == "meeting") return mail && mail->meeting != Meeting::none;
  if (space == "meetingRequest")
    return mail && (mail->meeting == Meeting::request || mail->meeting == Meeting::update);
  if (space == "calendar")
    return item.as<Event>() ||
           (mail && (mail->meeting == Meeting::request || mail->meeting == Meeting::update));
  if (space == "contacts") return item.as<Contact>();
  return space == "task" && item.as<Task>();
}

std::string element_name(const Item& item) {
  if (const Mail* mail = item.as<Mail>()) {
    switch (mail->meeting) {
      case Meeting::none:
        return "t:Message";
      case Meeting::request:
      case Meeting::update:
        return "t:MeetingRequest";
      case Meeting::cancellation:
        return "t:MeetingCancellation";
      case Meeting::response:
        return "t:MeetingResponse";
    }
  }
  return item.as<Event>()     ? "t:CalendarItem"
         : item.as<Contact>() ? "t:Contact"
         : item.as<Task>()    ? "t:Task"
                              : "t:Message";
}

std::optional<std::string> extra(const Item& item, std::string_view name) {
  for (const auto& [exchange, graph, otherwise] : extras) {
    if (exchange != name) continue;
    const auto kept = item.members.find(std::string(graph));
    std::string word(kept == item.members.end() ? otherwise : kept->second);
    if (!word.starts_with('"')) return word;
    word = word.substr(1, word.size() - 2);
    if (word == "oof") return "OOF";
    word[0] -= 'a' - 'A';
    return word;
  }
  return std::nullopt;
}

bool set_extra(Item& item, std::string_view name, std::string_view value) {
  for (const auto& [exchange, graph, otherwise] : extras) {
    if (exchange != name) continue;
    const std::string word = lower(value);
    item.members[std::string(graph)] = otherwise.starts_with('"') ? '"' + word + '"' : word;
    return true;
  }
  return false;
}

std::string property(const Item& item, const std::string& key, bool* present) {
  if (present) *present = true;
  if (const auto found = item.properties.find(key); found != item.properties.end()) return found->second;
  if (key == "0x300b") return base64("search key " + std::to_string(item.search_key));
  const Mail* mail = item.as<Mail>();
  const Event* event = mail ? mail->event.get() : item.as<Event>();
  if (event && key == "Meeting/35") return base64(event->uid);
  if (event && key == "Appointment/33293") return iso_time(event->start);
  if (event && key == "Appointment/33294") return iso_time(event->end);
  if (event && key == "Appointment/33301") return yes(event->all_day);
  if (event && key == "Appointment/33288" && !event->location.empty()) return event->location;
  if (present) *present = false;
  return "";
}

void write_item_id(Xml& out, const Found& found) {
  out.empty("t:ItemId", {{"Id", item_id(found)}, {"ChangeKey", change_key(found.item)}});
}

void write_item(Xml& out, const Found& found, const Shape& shape, bool strict) {
  const Item& item = found.item;
  const Mail* mail = item.as<Mail>();
  if (strict)
    for (const std::string& field : shape.fields)
      if (!belongs(field, item))
        throw Refusal{"ErrorInvalidPropertyRequest", "Property is not valid for this object type: " + field};

  const bool needs_content = shape.mime || shape.wants("item:Body", strict) ||
                             shape.wants("item:Attachments", strict) ||
                             shape.wants("item:HasAttachments", true) || shape.wants("item:Size", true);
  const auto content = needs_content ? found.box.content(item) : std::make_shared<const Content>();
  out.begin(element_name(item));
  if (shape.mime) out.text("t:MimeContent", base64(mime_of(item, *content)), {{"CharacterSet", "UTF-8"}});
  write_item_id(out, found);
  if (shape.wants("item:ParentFolderId"))
    out.empty("t:ParentFolderId", {{"Id", id_text(found.box, 'F', item.folder)}, {"ChangeKey", "AQAAAA=="}});
  if (shape.wants("item:ItemClass")) out.text("t:ItemClass", item_class(item));
  if (shape.wants("item:Subject", true) && !item.subject.empty()) out.text("t:Subject", item.subject);
  if (shape.wants("item:Sensitivity", true)) out.text("t:Sensitivity", *extra(item, "Sensitivity"));
  if (shape.wants("item:Body", strict)) {
    const bool html = shape.body == "HTML" || (shape.body == "Best" && !content->html.empty());
    const std::string text = html && content->html.empty()
                                 ? "<html><body>" + escaped(content->text) + "</body></html>"
                             : html                  ? content->html
                             : content->text.empty() ? text_of_html(content->html)
                                                     : content->text;
    out.text("t:Body", text, {{"BodyType", html ? "HTML" : "Text"}});
  }
  if (shape.wants("item:Attachments", strict)) write_attachments(out, found.box, item, *content);
  if (shape.wants("item:DateTimeReceived"))
    out.text("t:DateTimeReceived", iso_time(mail ? mail->received : item.created_at));
  if (shape.wants("item:Size", true))
    out.text("t:Size", std::to_string(content->html.size() + content->text.size() + 1000));
  if (shape.wants("item:Categories", true) && !item.categories.empty()) {
    out.begin("t:Categories");
    for (const std::string& category : item.categories) out.text("t:String", category);
    out.end();
  }
  if (shape.wants("item:Importance")) out.text("t:Importance", item.importance);
  if (shape.wants("item:IsDraft")) out.text("t:IsDraft", yes(mail && mail->draft));
  if (shape.wants("item:DateTimeSent", true))
    out.text("t:DateTimeSent", iso_time(mail ? mail->sent : item.created_at));
  if (shape.wants("item:DateTimeCreated", true)) out.text("t:DateTimeCreated", iso_time(item.created_at));
  for (const char* reminder : {"ReminderIsSet", "ReminderMinutesBeforeStart"})
    if (shape.wants(std::string("item:") + reminder))
      out.text(std::string("t:") + reminder, *extra(item, reminder));
  if (shape.wants("item:HasAttachments", true))
    out.text("t:HasAttachments", yes(std::ranges::count(content->files, false, &File::is_inline)));
  for (const pugi::xml_node& uri : shape.extended) {
    bool present = false;
    const std::string text = property(item, extended_key(uri), &present);
    if (!present) continue;
    out.begin("t:ExtendedProperty").begin("t:ExtendedFieldURI");
    std::string attributes;
    for (const pugi::xml_attribute& attribute : uri.attributes())
      if (!std::string_view(attribute.name()).starts_with("xmlns"))
        attributes += std::string(" ") + attribute.name() + "=\"" + escaped(attribute.value()) + "\"";
    out.out.insert(out.out.size() - 1, attributes);
    out.end().text("t:Value", text).end();
  }
  if (shape.wants("item:LastModifiedTime")) out.text("t:LastModifiedTime", iso_time(item.modified_at));
  if (shape.wants("item:ConversationId") && mail) {
    const std::string hash = sha256(conversation_key(item.subject));
    out.empty("t:ConversationId", {{"Id", "AAQkAD" + base64(hash)}});
  }
  if (mail) write_mail(out, found, *mail, shape);
  if (const Event* event = item.as<Event>()) write_event(out, found, *event, shape, true);
  if (const Contact* contact = item.as<Contact>()) write_contact(out, *contact, shape);
  if (const Task* task = item.as<Task>()) write_task(out, *task, shape);
  out.end();
}

}  // namespace server::ews
