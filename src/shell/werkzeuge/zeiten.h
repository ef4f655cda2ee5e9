#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "core/wiederholung.h"
#include "shell/rahmen/sperren.h"

namespace date {
class time_zone;
}

// Times as callers of tools write them: milliseconds since 1970, or a text such as "2027-01-15T14:00", with
// or without an offset, or "2027-01-15". Without an offset a clock in Berlin shows it.
namespace tamrek::werkzeuge {

struct Zeitangabe {
  int64_t ms = 0;          // of a mere date the beginning of that day
  int64_t tag = 0;         // the day that is meant, as midnight in UTC
  bool nur_datum = false;  // no time of day was named

  bool mit_uhrzeit() const;  // not just a day's beginning, here or in UTC
  int64_t als_ende() const;  // a mere date is over when that day is
  // Where whole days end that last until then, as midnight in UTC: after the last one.
  int64_t tag_danach() const;
};

// Refuses what can't be a time, also seconds in place of milliseconds. `name` is that of the argument.
Result<Zeitangabe> zeit_lesen(std::string_view name, const base::Json& wert);
Zeitangabe zeitpunkt(int64_t ms);

// Models know the year in which they were trained better than this one. What is to come can have begun a few
// weeks ago, and not last year.
Result<void> nicht_laengst_vorbei(int64_t ms);

// When an appointment is. Whole days lie between midnights in UTC. One that takes no time is a reminder.
struct Terminzeit {
  int64_t beginn = 0, ende = 0;
  bool ganztaegig = false;
};
// When it will be, by the arguments "beginnMs", "endeMs" and "ganztaegig". Who names a new beginning alone
// moves it as it is; a new one lasts an hour then, as in the calendar's form.
Result<Terminzeit> terminzeit(const base::Json& argumente, const std::optional<Terminzeit>& bisher);
// Of a call that would enter something for a time that is over. The user has to see that before.
inline constexpr std::string_view vorbei = "_vemraVorbei";
bool ist_vorbei(const Terminzeit& zeit);

// Providers let a series begin with the first day that its rule names. Whoever said "every Monday" and named
// a Tuesday would be told of an appointment that there isn't.
Result<void> beginnt_im_rhythmus(const tamrek_core::Wiederholung& serie, const Terminzeit& erster);

// What a clock in that zone shows, "2027-01-15T14:00". Where it shows that never or twice, nothing is
// guessed.
Result<int64_t> ortszeit_lesen(const std::string& text, const date::time_zone& zone);

}  // namespace tamrek::werkzeuge
