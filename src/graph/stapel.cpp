#include <algorithm>

#include "base/retry_after.h"
#include "base/shutdown.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "graph/zugang.h"

namespace tamrek_graph {

using base::Json;

namespace {

constexpr size_t stapelgroesse = 20;  // what the service takes at once
constexpr uint64_t laengste_pause = 60, pause_ohne_angabe = 5;
constexpr int runden_ohne_fortschritt = 3;

std::unexpected<Error> unerwartet(const char* text) {
  return std::unexpected(Error::protocol(text));
}

std::optional<uint64_t> wartezeit(const Json& koepfe) {
  for (const auto& [name, wert] : koepfe.members())
    if (base::equal_ignoring_ascii_case(name, "Retry-After"))
      return base::http::retry_after(wert.text_or(), tamrek::now_ms());
  return std::nullopt;
}

bool ueberlastet(const Antwort& antwort) {
  return antwort.status == 429 || antwort.status == 503;
}

}  // namespace

// One request for all. The parts of the answer come in any order.
Result<std::vector<Antwort>> Zugang::stapelrunde(const std::vector<std::string>& pfade,
                                                 const std::stop_token& stop) const {
  const std::string wuensche = std::string(bleibende_ids) + ", " + std::string(zeiten_in_utc);
  Json anfragen = Json::list();
  for (size_t i = 0; i < pfade.size(); ++i)
    anfragen.push_back(Json::object({{"id", std::to_string(i)},
                                     {"method", "GET"},
                                     {"url", pfade[i]},
                                     {"headers", Json::object({{"Prefer", wuensche}})}}));
  const Json antwort = TRY(
      pruefen(TRY(transport_->anfrage({.methode = "POST",
                                       .ziel = "/$batch",
                                       .koepfe = {{"Content-Type", "application/json"}},
                                       .koerper = Json::object({{"requests", std::move(anfragen)}}).write(),
                                       .liest_nur = true},
                                      stop)),
              "/$batch"));
  const Json& teile = antwort["responses"];
  if (!teile.is_list()) return unerwartet("Graph-Stapel ohne Teilantworten");

  std::vector<Antwort> antworten(pfade.size());
  for (size_t i = 0; i < teile.size(); ++i) {
    const Json& teil = teile.at(i);
    const auto nummer = base::parse_u32(teil["id"].text_or());
    if (!nummer || *nummer >= pfade.size()) return unerwartet("Graph-Stapel mit unbekannter Teilantwort");
    if (antworten[*nummer].status) return unerwartet("Graph-Stapel mit doppelter Teilantwort");
    const auto status = teil["status"].uint64();
    if (!status || *status == 0 || *status > UINT16_MAX)
      return unerwartet("Graph-Teilantwort ohne HTTP-Status");
    antworten[*nummer] = {static_cast<int>(*status), teil["body"], wartezeit(teil["headers"])};
  }
  if (std::ranges::find(antworten, 0, &Antwort::status) != antworten.end())
    return unerwartet("Graph-Stapel hat nicht alle Teilanfragen beantwortet");
  return antworten;
}

Result<std::vector<Antwort>> Zugang::stapel(const std::vector<std::string>& pfade,
                                            std::stop_token stop) const {
  std::vector<Antwort> fertig(pfade.size());
  std::vector<size_t> offen;
  for (size_t i = 0; i < pfade.size(); ++i)
    if (hat_namen_ueberall(pfade[i]))
      offen.push_back(i);
    else
      fertig[i] = {404, {}};
  int vergeblich = 0;
  while (!offen.empty()) {
    const std::vector<size_t> jetzt(offen.begin(), offen.begin() + std::min(stapelgroesse, offen.size()));
    offen.erase(offen.begin(), offen.begin() + jetzt.size());
    std::vector<std::string> adressen;
    for (const size_t i : jetzt) adressen.push_back(pfade[i]);
    std::vector<Antwort> antworten = TRY(stapelrunde(adressen, stop));

    uint64_t pause = 0;
    size_t verweigert = 0;
    for (size_t j = 0; j < jetzt.size(); ++j) {
      if (ueberlastet(antworten[j])) {
        pause = std::max(pause, antworten[j].wartezeit.value_or(pause_ohne_angabe));
        offen.push_back(jetzt[j]);
        ++verweigert;
      } else {
        fertig[jetzt[j]] = std::move(antworten[j]);
      }
    }
    if (verweigert == 0) continue;
    vergeblich = verweigert == jetzt.size() ? vergeblich + 1 : 0;
    if (pause > laengste_pause || vergeblich == runden_ohne_fortschritt)
      return std::unexpected(Error::rate_limited(pause));
    if (!base::rest(std::chrono::seconds(pause), stop)) return std::unexpected(Error::abgebrochen());
  }
  return fertig;
}

}  // namespace tamrek_graph
