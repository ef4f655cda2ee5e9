#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "server/inhalt.h"

namespace server {

struct Occurrence {
  uint32_t number;
  int64_t start, end;
};

// The occurrences of a series that touch [from, to), deleted ones left out, changed ones at their new time.
std::vector<Occurrence> occurrences(const Event& event, int64_t from, int64_t to);
// When one was set for, before it was moved; nothing when it was deleted, or the series ends before it.
std::optional<int64_t> occurrence_start(const Event& event, uint32_t number);
// … whether or not it was deleted.
std::optional<int64_t> start_by_rule(const Event& event, uint32_t number);
bool invited(const Event& event, const Attendee& guest);
// To be called after a series has changed. What was different about its single dates is gone when their days
// or hours are others now, as with Exchange. A server that `keeps` it does so where the days are still the
// same, but then each keeps all that it said.
void adapt_single_dates(const Item& before, Item& series, bool keeps);
// Whether an occurrence that starts then would lie on the day of another one, or past it.
bool crosses_neighbour(const Event& series, uint32_t number, int64_t start);

int64_t to_local(int64_t utc_ms, const std::string& zone);  // the wall clock, as if it were UTC
int64_t from_local(int64_t local_ms, const std::string& zone);
std::string iana_zone(std::string_view windows);  // "" when unknown; takes IANA names too
std::string windows_zone(std::string_view iana);

}  // namespace server
