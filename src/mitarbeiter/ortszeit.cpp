#include "mitarbeiter/ortszeit.h"

#include <algorithm>

#include "core/zeit.h"
#include "core/zeitzone.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

// Whole days lie between midnights in UTC, and end with the one after the last of them.
std::string tag(std::string_view name, int64_t ms) {
  static const tamrek_core::Zeitzone utc("Etc/UTC");
  return utc.datum(name.starts_with("ende") ? ms - 1 : ms).lesbar();
}

// Durations and counters have other names, or are far too small for a time.
bool ist_zeitpunkt(std::string_view name, int64_t wert) {
  static constexpr std::string_view andere[] = {"receivedAt", "start", "ende", "zeit", "due_at"};
  constexpr int64_t jahr_2001 = 978'307'200'000, jahr_2100 = 4'102'444'800'000;
  return (name.ends_with("Ms") || std::ranges::count(andere, name) != 0) && wert >= jahr_2001 &&
         wert < jahr_2100;
}

}  // namespace

std::string ortszeit(int64_t ms) {
  static const tamrek_core::Zeitzone berlin("Europe/Berlin");
  const std::string uhr = berlin.wanduhr(ms);
  const int64_t vor_utc = tamrek_core::zeit::wanduhr_aus_iso(uhr).value_or(ms) - ms / 1'000 * 1'000;
  return berlin.datum(ms).lesbar() + " " + uhr.substr(11, 5) + (vor_utc > 3'600'000 ? " MESZ" : " MEZ");
}

Json mit_ortszeiten(const Json& wert) {
  if (wert.is_list()) {
    Json liste = Json::list();
    for (size_t i = 0; i < wert.size(); ++i) liste.push_back(mit_ortszeiten(wert.at(i)));
    return liste;
  }
  if (!wert.is_object()) return wert;
  const bool ganze_tage = wert["ganztaegig"] == Json(true);
  Json neu = wert;
  for (const auto& [name, teil] : wert.members()) {
    if (teil.is_object() || teil.is_list()) neu.set(name, mit_ortszeiten(teil));
    const auto ms = teil.int64();
    if (!ms || !ist_zeitpunkt(name, *ms)) continue;
    const std::string lesbar = name.ends_with("Ms") ? name.substr(0, name.size() - 2) : name + "Lesbar";
    const bool nur_tag = ganze_tage || name == "faelligMs" || name == "due_at";
    if (!wert.find(lesbar)) neu.set(lesbar, nur_tag ? tag(name, *ms) : ortszeit(*ms));
  }
  return neu;
}

}  // namespace tamrek::mitarbeiter
