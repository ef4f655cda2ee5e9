// Item properties that a request to Exchange Web Services sets or clears.
#include <algorithm>

#include "server/ews_intern.h"
#include "server/kalender.h"
#include "server/text.h"

namespace server::ews {
namespace {

constexpr int64_t day_ms = 86'400'000;

template <size_t N>
int index_of(const std::string_view (&names)[N], std::string_view name) {
  return static_cast<int>(std::ranges::find(names, name) - names);
}

Recurrence read_recurrence(const pugi::xml_node& node) {
  using Pattern = Recurrence::Pattern;
  const auto parts = elements(node);
  const std::string kind = qualified(parts[0]);
  Recurrence rule;
  rule.pattern = kind == "t:DailyRecurrence"             ? Pattern::daily
                 : kind == "t:WeeklyRecurrence"          ? Pattern::weekly
                 : kind == "t:AbsoluteMonthlyRecurrence" ? Pattern::monthly
                 : kind == "t:AbsoluteYearlyRecurrence"  ? Pattern::yearly
                 : kind == "t:RelativeMonthlyRecurrence" ? Pattern::relative_monthly
                                                         : Pattern::relative_yearly;
  if (const std::string text = value(parts[0], "t:Interval"); !text.empty()) rule.interval = std::stoi(text);
  if (rule.interval > (rule.pattern == Pattern::daily ? 999 : 99))
    throw Refusal{"ErrorCorruptData", "The recurrence interval is out of range."};
  for (const std::string& day : split(value(parts[0], "t:DaysOfWeek"), ' ')) {
    if (day == "Day")
      rule.weekdays |= 127;
    else if (day == "Weekday")
      rule.weekdays |= 62;
    else if (day == "WeekendDay")
      rule.weekdays |= 65;
    else
      rule.weekdays |= 1u << index_of(days, day);
  }
  if (const std::string text = value(parts[0], "t:FirstDayOfWeek"); !text.empty())
    rule.first_weekday = index_of(days, text);
  if (const std::string text = value(parts[0], "t:DayOfMonth"); !text.empty()) rule.day = std::stoi(text);
  if (const std::string text = value(parts[0], "t:Month"); !text.empty())
    rule.month = index_of(months, text) + 1;
  if (const std::string text = value(parts[0], "t:DayOfWeekIndex"); !text.empty())
    rule.week = index_of(weeks, text) + 1;
  if (rule.day > 31) throw Refusal{"ErrorCorruptData", "The day of the month is out of range."};
  rule.first_day = *read_time(value(parts[1], "t:StartDate").substr(0, 10)) / day_ms;
  if (const std::string text = value(parts[1], "t:NumberOfOccurrences"); !text.empty())
    rule.count = std::stoi(text);
  if (const std::string text = value(parts[1], "t:EndDate"); !text.empty())
    rule.last_day = *read_time(text.substr(0, 10)) / day_ms;
  if (rule.last_day && *rule.last_day < rule.first_day)
    throw Refusal{"ErrorRecurrenceEndDateTooBig", "The recurrence ends before it starts."};
  return rule;
}

std::vector<Address> read_addresses(const pugi::xml_node& node) {
  std::vector<Address> found;
  for (const pugi::xml_node& box : elements(node)) {
    found.push_back({value(box, "t:EmailAddress"), value(box, "t:Name")});
    if (found.back().email.find('@') == std::string::npos)
      throw Refusal{"ErrorInvalidRecipients", "At least one recipient is not valid."};
  }
  return found;
}

int64_t wire_time(const pugi::xml_node& node, const std::string& zone) {
  bool local = false;
  const int64_t ms = *read_time(node.text().get(), &local);
  return local ? from_local(ms, zone) : ms;
}

}  // namespace

void set_property(Mailbox& box, Item& item, const pugi::xml_node& element) {
  const std::string name = qualified(element).substr(2), text = element.text().get();
  const auto wrong = [&] {
    return Refusal{"ErrorInvalidPropertySet", "Set action is invalid for property " + name + "."};
  };
  if (name == "Subject")
    item.subject = text;
  else if (name == "Importance")
    item.importance = text;
  else if (name == "Body") {
    const bool html = element.attribute("BodyType").value() == std::string_view("HTML");
    box.set_content(item, [&](Content& content) {
      content.html = html ? text : "";
      content.text = html ? "" : text;
    });
  } else if (name == "Categories") {
    item.categories.clear();
    for (const pugi::xml_node& category : elements(element))
      item.categories.emplace_back(category.text().get());
  } else if (name == "ExtendedProperty") {
    item.properties[extended_key(child(element, "t:ExtendedFieldURI"))] = value(element, "t:Value");
  } else if (item.as<Event>() && set_extra(item, name, text)) {
    // It stands there now.
  } else if (name == "MimeContent" || name == "ItemClass" || name == "Sensitivity" || name == "Culture" ||
             name.starts_with("Reminder")) {
    // MIME text and class are read when the item is made; the others have no effect here.
  } else if (Mail* mail = item.as<Mail>()) {
    if (name == "IsRead")
      mail->read = text == "true" || text == "1";
    else if (name == "ToRecipients")
      mail->to = read_addresses(element);
    else if (name == "CcRecipients")
      mail->cc = read_addresses(element);
    else if (name == "BccRecipients")
      mail->bcc = read_addresses(element);
    else if (name == "From")
      mail->from = read_addresses(element).front();
    else if (!name.starts_with("Is") && name != "Sender" && name != "References" && name != "ReplyTo")
      throw wrong();
  } else if (Event* event = item.as<Event>()) {
    if (name == "Start")
      event->start = wire_time(element, event->zone);
    else if (name == "End")
      event->end = wire_time(element, event->zone);
    else if (name == "IsAllDayEvent")
      event->all_day = text == "true" || text == "1";
    else if (name == "Location")
      event->location = text;
    else if (name == "UID")
      event->uid = text;
    else if (name == "Recurrence")
      event->recurrence = read_recurrence(element);
    else if (name == "StartTimeZone" || name == "EndTimeZone") {
      const std::string zone = iana_zone(element.attribute("Id").value());
      if (zone.empty()) throw Refusal{"ErrorInvalidTimeZone", "The time zone is not known."};
      event->zone = zone;
    } else if (name == "RequiredAttendees" || name == "OptionalAttendees" || name == "Resources") {
      const std::string kind = name[0] == 'O' ? "optional" : name == "Resources" ? "resource" : "required";
      std::erase_if(event->attendees, [&](const Attendee& old) { return old.kind == kind; });
      for (const pugi::xml_node& guest : elements(element)) {
        const pugi::xml_node who = child(guest, "t:Mailbox");
        event->attendees.push_back({{value(who, "t:EmailAddress"), value(who, "t:Name")}, kind, "Unknown"});
      }
    } else {
      throw wrong();
    }
  } else if (Contact* contact = item.as<Contact>()) {
    if (name == "EmailAddresses" || name == "PhoneNumbers") {
      for (const pugi::xml_node& entry : elements(element))
        (name[0] == 'E' ? contact->emails : contact->phones)[entry.attribute("Key").value()] =
            entry.text().get();
    } else if (name == "PhysicalAddresses") {
      for (const pugi::xml_node& entry : elements(element))
        for (const pugi::xml_node& part : elements(entry))
          contact->addresses[entry.attribute("Key").value()][qualified(part).substr(2)] = part.text().get();
    } else {
      contact->fields[name] = text;
    }
  } else if (Task* task = item.as<Task>()) {
    if (name == "DueDate")
      task->due = *read_time(text);
    else if (name == "StartDate")
      task->start = *read_time(text);
    else if (name == "Status") {
      task->status = text;
      task->completed = text == "Completed" ? std::optional(now_ms()) : std::nullopt;
      if (task->completed && task->due &&
          task->repeats_after_days) {  // it stands for the next time from now on
        *task->due += task->repeats_after_days * int64_t{86'400'000};
        task->status = "NotStarted";
        task->completed.reset();
      }
    }
  } else if (name != "IsRead") {
    throw wrong();
  }
}

void clear_property(Mailbox& box, Item& item, const pugi::xml_node& field) {
  const std::string kind = qualified(field), uri = field.attribute("FieldURI").value();
  Contact* contact = item.as<Contact>();
  if (kind == "t:ExtendedFieldURI") {
    item.properties.erase(extended_key(field));
    return;
  }
  if (!belongs(kind == "t:FieldURI" ? uri : "contacts:", item))
    throw Refusal{"ErrorInvalidPropertyDelete", "Delete action is not supported for " + uri + "."};
  const std::string name = uri.substr(uri.find(':') + 1);
  if (kind == "t:IndexedFieldURI") {
    const std::string index = field.attribute("FieldIndex").value();
    if (name == "EmailAddress")
      contact->emails.erase(index);
    else if (name == "PhoneNumber")
      contact->phones.erase(index);
    else if (name.starts_with("PhysicalAddress:")) {
      contact->addresses[index].erase(name.substr(name.find(':') + 1));
      if (contact->addresses[index].empty()) contact->addresses.erase(index);
    }
    return;
  }
  Event* event = item.as<Event>();
  Task* task = item.as<Task>();
  if (name == "Subject")
    item.subject.clear();
  else if (name == "Categories")
    item.categories.clear();
  else if (name == "Body")
    box.set_content(item, [](Content& content) { content.html = content.text = ""; });
  else if (event && name == "Location")
    event->location.clear();
  else if (event && name == "Recurrence")
    event->recurrence.reset();
  else if (event && name.ends_with("Attendees"))
    std::erase_if(event->attendees, [&](const Attendee& one) {
      return one.kind == (name[0] == 'O' ? "optional" : "required");
    });
  else if (contact && contact->fields.contains(name))
    contact->fields.erase(name);
  else if (contact)
    return;
  else if (task && name == "DueDate")
    task->due.reset();
  else if (task && name == "StartDate")
    task->start.reset();
  else
    throw Refusal{"ErrorInvalidPropertyDelete", "Delete action is not supported for " + uri + "."};
}

}  // namespace server::ews
