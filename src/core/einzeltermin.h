#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "core/modell.h"
#include "core/zeitzone.h"

// A single date of a series is the series' date and whatever somebody has made different about it. Whatever
// becomes of the series, each date keeps just that, and follows in all else.
namespace tamrek_core {

struct Einzeltermin {
  int64_t tag = 0;  // on which the series has it, by its rule as this computer tells it; counted from 1970
  int64_t eigentlich = 0;               // when it would begin
  std::optional<CalendarEvent> termin;  // as it is; none: it was called off
  // Somebody has chosen its day, its hour, although the series has come to the same by now.
  bool eigener_tag = false, eigene_stunde = false;
  FIELDS(tag, eigentlich, termin, eigener_tag, eigene_stunde)
  DEFAULTED(eigener_tag, eigene_stunde)
};

std::string serie_von(const CalendarEvent& termin);  // the id of the series to which the date belongs, or ""
bool ist_eigener(const CalendarEvent& termin);       // the user has invited the others, or nobody is invited

// The day on which it begins, as this computer tells it.
int64_t erster_tag(const CalendarEvent& termin);
// When it takes place: of two times one holds as a whole.
inline auto wann(auto& termin) {
  return std::tie(termin.beginn_ms, termin.ende_ms, termin.ganztaegig);
}

// `jetzt` gets what `neu` says about the time and `vorher` didn't. Who only made it longer leaves it where
// others have put it. Where both have moved it, `neu` holds as a whole: the day of one and the hour of the
// other would be a time that nobody has chosen. Only the day of a series is a statement of its own, as it
// goes with its rule.
void zeit_uebernehmen(const CalendarEvent& vorher, const CalendarEvent& neu, CalendarEvent& jetzt);

// Counts the days of a series' dates. It keeps them by the clocks of its own zone, so that one near midnight
// may be on another day here after they have changed there.
class Serientag {
public:
  Serientag(const CalendarEvent& serie, Zeitzone zone);
  int64_t von(int64_t beginn_ms) const;
  Einzeltermin einzeln(int64_t beginn_ms, std::optional<CalendarEvent> termin = {}) const;

private:
  Zeitzone zone_;
  bool ganztaegig_;
  int64_t unterschied_ = 0;
};

// The days on which it has its dates up to this one, those included that were called off.
std::vector<int64_t> serientage(const CalendarEvent& serie, int64_t bis);

// Whether it has none on this day or later.
bool endet_vor(const CalendarEvent& serie, int64_t tag);

// For each day of `alt` up to `bis` that of the date which takes its place in `neu`. A day of another rhythm
// may have none. `weiter`: by how many days all of them were moved.
std::map<int64_t, int64_t> nachfolger(const CalendarEvent& alt, const CalendarEvent& neu, int64_t weiter,
                                      int64_t bis);

// From which day on the dates of `alt` go along when `neu` takes their place, `einzelne` being the different
// ones: those in the week or month in which it begins as well, unless they are over.
int64_t schnitt(const CalendarEvent& alt, const CalendarEvent& neu, const std::vector<Einzeltermin>& einzelne,
                int64_t jetzt);

// `jetzt` is what has become of `einzeln` since its series `alt` changed: a day and an hour of its own remain
// so.
void eigenes_merken(const CalendarEvent& alt, const Einzeltermin& einzeln, Einzeltermin& jetzt);

// What a date of the series says just as that did before, it says as that does now.
void wortlaut_folgen(const CalendarEvent& frueher, const CalendarEvent& jetzt, CalendarEvent& termin);

// The date `dort` of `neu`, with what was different about `einzeln` in `alt`. What somebody has made of it
// since stays, and what it says as `alt` did is for wortlaut_folgen(). `verlegbar`: no other date is in the
// way of a day of its own.
CalendarEvent angeglichen(const CalendarEvent& alt, const Einzeltermin& einzeln, const CalendarEvent& neu,
                          const Einzeltermin& dort, bool verlegbar);

}  // namespace tamrek_core
