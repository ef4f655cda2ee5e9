#pragma once

#include <string_view>

#include "core/modell.h"
#include "core/zeitzone.h"

// A series stays in the time zone that it was made in. Whoever changes it on a journey would otherwise move
// it to other days for everybody: what is Monday morning in Berlin is Sunday evening in Los Angeles.
namespace tamrek_core {

// By its Windows name; `hier`, the user's own, for UTC, which no clocks on a wall show, and for one nobody
// knows.
Zeitzone serienzone(std::string_view windows, const Zeitzone& hier);

// The same appointment, with the rule of its series in the days of another zone.
CalendarEvent umgerechnet(CalendarEvent termin, const Zeitzone& von, const Zeitzone& nach);

// The rule of a series that began with `bisher` and is to begin with `neu`. Providers keep its weekdays apart
// from the beginning: one on Wednesdays that begins on a Thursday would go on on Wednesdays.
std::optional<std::string> mitgewanderte_serie(const CalendarEvent& bisher, const CalendarEvent& neu);

}  // namespace tamrek_core
