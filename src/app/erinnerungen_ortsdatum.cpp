#include <unicode/ucal.h>

#include "app/erinnerungen.h"
#include "core/zeit.h"
#include "core/zeitzone.h"

namespace tamrek_app::erinnerungen {

namespace {

using tamrek_core::zeit::tag_ms;

struct Schliessen {
  void operator()(UCalendar* kalender) const { ucal_close(kalender); }
};
using Kalender = std::unique_ptr<UCalendar, Schliessen>;

Kalender kalender(const std::string& name, int64_t ms) {
  UErrorCode status = U_ZERO_ERROR;
  const std::u16string zone(name.begin(), name.end());
  Kalender k(ucal_open(zone.c_str(), -1, "", UCAL_GREGORIAN, &status));
  if (U_FAILURE(status)) return nullptr;
  ucal_setAttribute(k.get(), UCAL_REPEATED_WALL_TIME, UCAL_WALLTIME_FIRST);
  ucal_setMillis(k.get(), static_cast<double>(ms), &status);
  return U_SUCCESS(status) ? std::move(k) : nullptr;
}

struct Datum {
  int32_t jahr = 0, monat = 0, tag = 0;
};

Datum datum(const Kalender& k) {
  UErrorCode status = U_ZERO_ERROR;
  return {ucal_get(k.get(), UCAL_EXTENDED_YEAR, &status), ucal_get(k.get(), UCAL_MONTH, &status),
          ucal_get(k.get(), UCAL_DATE, &status)};
}

// The instant at which the day begins, or `sonst` when its first hour is left out for daylight saving time.
int64_t mitternacht(const Kalender& k, Datum datum, int64_t sonst) {
  UErrorCode status = U_ZERO_ERROR;
  ucal_clear(k.get());
  ucal_set(k.get(), UCAL_EXTENDED_YEAR, datum.jahr);
  ucal_set(k.get(), UCAL_MONTH, datum.monat);
  ucal_set(k.get(), UCAL_DATE, datum.tag);
  const double ms = ucal_getMillis(k.get(), &status);
  const int32_t in_den_tag = ucal_get(k.get(), UCAL_MILLISECONDS_IN_DAY, &status);
  return U_SUCCESS(status) && in_den_tag == 0 ? static_cast<int64_t>(ms) : sonst;
}

}  // namespace

int64_t ortsdatum(int64_t ms, const std::string& zone) {
  constexpr int64_t grenze = 100'000'000 * tag_ms;  // what calendars can compute with
  if (ms < -grenze || ms > grenze) return ms;
  // The calendar's own idea of where this is stays as it was at the start.
  const Kalender hier = kalender(zone.empty() ? tamrek_core::Zeitzone("").name() : zone, ms);
  const Kalender utc = kalender("Etc/UTC", ms);
  if (!hier || !utc) return ms;
  if (ms % tag_ms == 0) return mitternacht(hier, datum(utc), ms);
  const Datum heute = datum(hier);
  const int64_t davor = mitternacht(hier, heute, ms);
  const int64_t danach = mitternacht(hier, {heute.jahr, heute.monat, heute.tag + 1}, ms);
  return ms - davor > danach - ms ? danach : davor;
}

}  // namespace tamrek_app::erinnerungen
