#include <algorithm>
#include <chrono>

#include "base/result.h"
#include "core/zeit.h"
#include "graph/modell.h"

namespace tamrek_graph {

namespace {

std::unexpected<std::string> fehler(std::string_view vorn, std::string_view zitat,
                                    std::string_view hinten = "") {
  return std::unexpected(std::string(vorn) + " „" + std::string(zitat) + "“" + std::string(hinten));
}

// "" has none; "Z", "+0200" and "+02:00" have one.
base::Result<std::optional<int>> versatz_minuten(std::string_view text) {
  if (text.empty()) return std::nullopt;
  if (text == "Z" || text == "z") return 0;
  std::string ziffern(text.substr(1));
  std::erase(ziffern, ':');
  const bool lesbar = (text[0] == '+' || text[0] == '-') && ziffern.size() == 4 &&
                      std::ranges::all_of(ziffern, [](char c) { return c >= '0' && c <= '9'; });
  if (!lesbar) return fehler("unlesbarer Zeitversatz", text);
  const int zahl = std::stoi(ziffern);
  const int minuten = zahl / 100 * 60 + zahl % 100;
  return text[0] == '-' ? -minuten : minuten;
}

}  // namespace

base::Result<std::pair<int64_t, std::optional<int>>> wanduhr(const Json& json) {
  const std::string* text = json["dateTime"].text();
  if (!text) return std::unexpected("Zeitangabe ohne dateTime");
  const auto ms = zeit::wanduhr_aus_iso(*text);
  if (!ms) return fehler("unlesbare Zeitangabe", *text);
  std::string_view rest = std::string_view(*text).substr(19);
  if (rest.starts_with('.')) {
    rest.remove_prefix(1);
    rest.remove_prefix(std::min(rest.find_first_not_of("0123456789"), rest.size()));
  }
  return std::pair(*ms, TRY(versatz_minuten(rest)));
}

base::Result<int64_t> zeit_aus_graph(const Json& json) {
  const auto [ms, versatz] = TRY(wanduhr(json));
  if (versatz) return ms - *versatz * 60'000;
  if (const std::string* zone = json["timeZone"].text(); zone && *zone != "UTC")
    return fehler("Zeitzone", *zone, " lässt sich nicht umrechnen — angefordert war UTC");
  return ms;
}

// Days arrive as midnight in whatever zone, so the nearest midnight is the one meant.
base::Result<int64_t> tag_aus_graph(const Json& json) {
  using namespace std::chrono;
  const auto [ms, versatz] = TRY(wanduhr(json));
  const milliseconds mittag(ms - versatz.value_or(0) * 60'000 + 43'200'000);
  return milliseconds(floor<days>(mittag)).count();
}

Json zeit_nach_graph(int64_t ms, const Zeitzone& zone) {
  return Json::object({{"dateTime", zone.wanduhr(ms)}, {"timeZone", zone.windows_name()}});
}

}  // namespace tamrek_graph
