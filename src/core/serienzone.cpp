#include "core/serienzone.h"

#include "core/wiederholung.h"
#include "core/zeit.h"

namespace tamrek_core {

Zeitzone serienzone(std::string_view windows, const Zeitzone& hier) {
  if (windows.empty() || windows == "UTC") return hier;
  Zeitzone dort{std::string(windows)};
  return dort.windows_name() == windows ? dort : hier;
}

CalendarEvent umgerechnet(CalendarEvent termin, const Zeitzone& von, const Zeitzone& nach) {
  if (termin.ganztaegig || !termin.wiederholung) return termin;
  const int tage = (nach.datum(termin.beginn_ms).wochentag - von.datum(termin.beginn_ms).wochentag + 7) % 7;
  auto regel = tage == 0 ? std::nullopt : Wiederholung::aus_rrule(*termin.wiederholung);
  if (!regel) return termin;
  for (Wochentag& tag : regel->tage) tag = static_cast<Wochentag>((static_cast<int>(tag) + tage) % 7);
  if (BisMs* bis = std::get_if<BisMs>(&regel->ende)) bis->ms += (tage == 1 ? 1 : -1) * zeit::tag_ms;
  termin.wiederholung = regel->rrule();
  return termin;
}

}  // namespace tamrek_core
