#include "server/kalender.h"

#include <date/tz.h>
#include <unicode/timezone.h>

#include <algorithm>
#include <chrono>
#include <memory>

namespace server {
namespace {

using namespace std::chrono;
constexpr int64_t day_ms = 86'400'000;

// The system's rules; those of ICU may be years older. Of an hour that comes twice, a wall clock means the
// second one, in standard time.
int64_t offset(int64_t ms, const std::string& zone, bool local) {
  const date::time_zone* found = date::locate_zone(zone);
  const milliseconds at(ms);
  if (!local) return milliseconds(found->get_info(date::sys_time<milliseconds>(at)).offset).count();
  const date::local_info info = found->get_info(date::local_time<milliseconds>(at));
  return milliseconds(info.result == date::local_info::ambiguous ? info.second.offset : info.first.offset)
      .count();
}

sys_days relative_day(const Recurrence& rule, year_month month) {
  std::vector<sys_days> fitting;
  const sys_days end = month / last;
  for (sys_days day = month / 1; day <= end; day += days(1))
    if (rule.weekdays >> weekday(day).c_encoding() & 1) fitting.push_back(day);
  if (fitting.empty()) return month / 1;
  return rule.week >= 5 ? fitting.back() : fitting[std::min<size_t>(rule.week - 1, fitting.size() - 1)];
}

// Calls `visit(number, day)` for each occurrence in order until it answers false.
template <class Visit>
void walk(const Recurrence& rule, Visit visit) {
  using Pattern = Recurrence::Pattern;
  const sys_days first{days(rule.first_day)};
  const int step = std::max(1, rule.interval);
  uint32_t number = 0;
  const auto give = [&](sys_days day) {
    if (day < first) return true;
    if (rule.last_day && day.time_since_epoch().count() > *rule.last_day) return false;
    if (rule.count && number >= static_cast<uint32_t>(rule.count)) return false;
    return visit(number++, day);
  };
  for (int round = 0; round < 20'000; ++round) {
    if (rule.pattern == Pattern::daily) {
      if (!give(first + days(round * step))) return;
    } else if (rule.pattern == Pattern::weekly) {
      const weekday begins(static_cast<unsigned>(rule.first_weekday));
      const sys_days week = first - (weekday(first) - begins) + days(7 * round * step);
      for (int i = 0; i < 7; ++i)
        if (rule.weekdays >> weekday(week + days(i)).c_encoding() & 1 && !give(week + days(i))) return;
    } else {
      const year_month_day start(first);
      const bool yearly = rule.pattern == Pattern::yearly || rule.pattern == Pattern::relative_yearly;
      year_month month = start.year() / start.month();
      if (yearly)
        month = (start.year() + years(round * step)) / std::chrono::month(rule.month);
      else
        month += months(round * step);
      const bool relative =
          rule.pattern == Pattern::relative_monthly || rule.pattern == Pattern::relative_yearly;
      const year_month_day wanted = month / std::chrono::day(rule.day);
      if (!give(relative      ? relative_day(rule, month)
                : wanted.ok() ? sys_days(wanted)
                              : sys_days(month / last)))
        return;
    }
  }
}

// The time of day that the series keeps.
int64_t clock_of(const Event& event) {
  return (to_local(event.start, event.zone) % day_ms + day_ms) % day_ms;
}

}  // namespace

int64_t to_local(int64_t ms, const std::string& zone) {
  return ms + offset(ms, zone, false);
}
int64_t from_local(int64_t ms, const std::string& zone) {
  return ms - offset(ms, zone, true);
}

std::string iana_zone(std::string_view name) {
  UErrorCode status = U_ZERO_ERROR;
  icu::UnicodeString id;
  const auto text = icu::UnicodeString::fromUTF8({name.data(), static_cast<int32_t>(name.size())});
  icu::TimeZone::getIDForWindowsID(text, nullptr, id, status);
  std::string found;
  id.toUTF8String(found);
  if (found == "Etc/UTC" || found == "Etc/GMT") return "UTC";
  if (!found.empty()) return found;
  const std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createTimeZone(text));
  return *zone == icu::TimeZone::getUnknown() ? "" : std::string(name);
}

std::string windows_zone(std::string_view name) {
  UErrorCode status = U_ZERO_ERROR;
  icu::UnicodeString id;
  icu::TimeZone::getWindowsID(icu::UnicodeString::fromUTF8({name.data(), static_cast<int32_t>(name.size())}),
                              id, status);
  std::string found;
  id.toUTF8String(found);
  return found.empty() ? "UTC" : found;
}

std::optional<int64_t> occurrence_start(const Event& event, uint32_t wanted) {
  return event.deleted.contains(wanted) ? std::nullopt : start_by_rule(event, wanted);
}

std::optional<int64_t> start_by_rule(const Event& event, uint32_t wanted) {
  std::optional<int64_t> start;
  if (!event.recurrence) return start;
  walk(*event.recurrence, [&](uint32_t number, sys_days day) {
    if (number == wanted)
      start = from_local(day.time_since_epoch().count() * day_ms + clock_of(event), event.zone);
    return number < wanted;
  });
  return start;
}

void adapt_single_dates(const Item& before, Item& series, bool keeps) {
  const Event& old = *before.as<Event>();
  Event& now = *series.as<Event>();
  if (!old.recurrence || !now.recurrence) return;
  const auto days = [](Recurrence rule) {
    rule.count = 0;
    rule.last_day.reset();
    return rule;
  };
  const bool same_hours =
      old.start == now.start && old.end == now.end && old.all_day == now.all_day && old.zone == now.zone;
  if (days(*old.recurrence) != days(*now.recurrence) || (!same_hours && !keeps)) {
    now.exceptions.clear();
    now.deleted.clear();
    return;
  }
  std::erase_if(now.exceptions, [&](const auto& one) { return !start_by_rule(now, one.first); });
  std::erase_if(now.deleted, [&](uint32_t one) { return !start_by_rule(now, one); });
  const auto follow = [](auto& value, const auto& was, const auto& is) {
    if (value == was) value = is;
  };
  for (auto& [number, exception] : now.exceptions) {
    exception = std::make_shared<Item>(*exception);
    Event& one = *exception->as<Event>();
    // Who is invited to one date alone stays so.
    std::vector<Attendee> guests = now.attendees;
    for (const Attendee& guest : one.attendees)
      if (!invited(old, guest) && !invited(now, guest)) guests.push_back(guest);
    one.attendees = std::move(guests);
    if (keeps) continue;
    follow(exception->subject, before.subject, series.subject);
    follow(exception->content, before.content, series.content);
    follow(one.location, old.location, now.location);
  }
}

bool invited(const Event& event, const Attendee& guest) {
  return std::ranges::any_of(event.attendees,
                             [&](const Attendee& one) { return one.address.email == guest.address.email; });
}

std::vector<Occurrence> occurrences(const Event& event, int64_t from, int64_t to) {
  std::vector<Occurrence> found;
  const int64_t clock = clock_of(event);
  // The wall clock decides both ends, so that a day with a clock change keeps its length in hours on the
  // clock.
  const int64_t length = to_local(event.end, event.zone) - to_local(event.start, event.zone);
  walk(*event.recurrence, [&](uint32_t number, sys_days day) {
    const int64_t local = day.time_since_epoch().count() * day_ms + clock;
    Occurrence made{number, from_local(local, event.zone), from_local(local + length, event.zone)};
    const bool beyond = made.start >= to;
    if (const auto exception = event.exceptions.find(number); exception != event.exceptions.end()) {
      made.start = exception->second->as<Event>()->start;
      made.end = exception->second->as<Event>()->end;
    }
    if (!event.deleted.contains(number) && made.start < to && made.end > from) found.push_back(made);
    return !beyond;
  });
  return found;
}

bool crosses_neighbour(const Event& series, uint32_t number, int64_t start) {
  const auto day_of = [&](int64_t ms) { return to_local(ms, series.zone) / day_ms; };
  const std::vector<Occurrence> near = occurrences(series, start - 400 * day_ms, start + 400 * day_ms);
  return std::ranges::any_of(near, [&](const Occurrence& other) {
    return other.number < number   ? day_of(other.start) >= day_of(start)
           : other.number > number ? day_of(other.start) <= day_of(start)
                                   : false;
  });
}

}  // namespace server
