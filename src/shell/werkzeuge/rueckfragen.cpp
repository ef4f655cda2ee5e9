#include "shell/werkzeuge/rueckfragen.h"

#include <algorithm>

#include "base/bytes.h"

namespace tamrek::werkzeuge {

namespace {

constexpr std::chrono::minutes frage_gilt(5), ruhe(5);

}  // namespace

Result<std::string> Rueckfragen::stellen(OffenerRuf ruf, size_t hoechstens) {
  const auto jetzt = uhr_();
  std::unique_lock sperre(mutex_);
  if (const auto bis = ruhe_bis_.find(ruf.rufer.art); bis != ruhe_bis_.end() && jetzt < bis->second)
    return std::unexpected("Der Nutzer hat alles abgelehnt und möchte gerade nicht gefragt werden.");
  // Who waits itself takes its question back itself.
  std::erase_if(offene_, [&](const auto& eintrag) {
    return !eintrag.second.ruf.beantwortet && jetzt - eintrag.second.gestellt >= frage_gilt;
  });
  const auto gleiche = std::ranges::count_if(
      offene_, [&](const auto& eintrag) { return eintrag.second.ruf.rufer.art == ruf.rufer.art; });
  if (static_cast<size_t>(gleiche) >= hoechstens)
    return std::unexpected(ruf.rufer.art == Ruferart::agent ? "Zu viele offene MCP-Rückfragen."
                                                            : "Zu viele offene Rückfragen.");
  std::string marke = (ruf.rufer.art == Ruferart::plugin ? "wz-" : "") + base::hex(base::random_bytes(32));
  offene_.emplace(marke, Eintrag{std::move(ruf), jetzt, ++gestellte_});
  sperre.unlock();
  geaendert_();
  return marke;
}

std::optional<OffenerRuf> Rueckfragen::herausnehmen(Ruferart art, const std::string& marke) {
  std::unique_lock sperre(mutex_);
  const auto eintrag = offene_.find(marke);
  if (eintrag == offene_.end() || eintrag->second.ruf.rufer.art != art) return std::nullopt;
  auto ruf = std::move(offene_.extract(eintrag).mapped().ruf);
  sperre.unlock();
  geaendert_();
  return ruf;
}

std::vector<std::pair<std::string, OffenerRuf>> Rueckfragen::offene(Ruferart art) const {
  const std::lock_guard sperre(mutex_);
  std::map<uint64_t, std::pair<std::string, OffenerRuf>> der_reihe_nach;
  for (const auto& [marke, eintrag] : offene_)
    if (eintrag.ruf.rufer.art == art) der_reihe_nach.emplace(eintrag.nummer, std::pair(marke, eintrag.ruf));
  std::vector<std::pair<std::string, OffenerRuf>> liste;
  for (auto& [nummer, offene] : der_reihe_nach) liste.push_back(std::move(offene));
  return liste;
}

void Rueckfragen::zurueckziehen(Ruferart art) {
  for (const auto& [marke, ruf] : offene(art))
    if (const auto offen = herausnehmen(art, marke); offen && offen->beantwortet) offen->beantwortet(false);
}

void Rueckfragen::wieder_fragen(Ruferart art) {
  const std::lock_guard sperre(mutex_);
  ruhe_bis_.erase(art);
}

void Rueckfragen::ablehnen(Ruferart art) {
  {
    const std::lock_guard sperre(mutex_);
    ruhe_bis_[art] = uhr_() + ruhe;
  }
  zurueckziehen(art);
}

}  // namespace tamrek::werkzeuge
