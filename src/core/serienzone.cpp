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
  regel->verschieben(tage);
  if (BisMs* bis = std::get_if<BisMs>(&regel->ende)) bis->ms += (tage == 1 ? 1 : -1) * zeit::tag_ms;
  termin.wiederholung = regel->rrule();
  return termin;
}

std::optional<std::string> mitgewanderte_serie(const CalendarEvent& bisher, const CalendarEvent& neu) {
  // Whole days lie on midnights in UTC.
  const auto wochentag = [](const CalendarEvent& termin) {
    return Zeitzone(termin.ganztaegig ? "Etc/UTC" : "").datum(termin.beginn_ms).wochentag;
  };
  auto regel = Wiederholung::aus_rrule(bisher.wiederholung.value_or(""));
  if (!regel || wochentag(bisher) == wochentag(neu)) return bisher.wiederholung;
  regel->verschieben(wochentag(neu) - wochentag(bisher));
  return regel->rrule();
}

}  // namespace tamrek_core
