#include "search/nummernbuch.h"

#include <algorithm>

#include "base/bytes.h"

namespace tamrek_search {

void Nummernbuch::eintragen(uint64_t nummer, std::string_view key) {
  Eintrag eintrag{};
  eintrag.laenge = static_cast<uint8_t>(std::min(key.size(), eintrag.rest.size()));
  const size_t schnitt = key.size() - eintrag.laenge;
  std::ranges::copy(key.substr(schnitt), eintrag.rest.begin());
  const auto [anfang, neu] =
      anfang_.try_emplace(std::string(key.substr(0, schnitt)), static_cast<uint32_t>(anfaenge_.size()));
  if (neu) anfaenge_.push_back(anfang->first);
  eintrag.anfang = anfang->second;
  eintraege_.emplace(nummer, eintrag);
  nummern_.emplace(base::fnv1a(key), nummer);
}

void Nummernbuch::streichen(uint64_t nummer) {
  const auto eintrag = eintraege_.find(nummer);
  if (eintrag == eintraege_.end()) return;
  const auto [von, bis] = nummern_.equal_range(base::fnv1a(text(eintrag->second)));
  nummern_.erase(std::find_if(von, bis, [&](const auto& paar) { return paar.second == nummer; }));
  eintraege_.erase(eintrag);
}

bool Nummernbuch::ist(const Eintrag& eintrag, std::string_view key) const {
  const std::string& anfang = anfaenge_[eintrag.anfang];
  return key.starts_with(anfang) && key.substr(anfang.size()) == eintrag.ende();
}

std::optional<std::string> Nummernbuch::key(uint64_t nummer) const {
  const auto eintrag = eintraege_.find(nummer);
  if (eintrag == eintraege_.end()) return {};
  return text(eintrag->second);
}

std::optional<uint64_t> Nummernbuch::nummer(std::string_view key) const {
  const auto [von, bis] = nummern_.equal_range(base::fnv1a(key));
  for (auto paar = von; paar != bis; ++paar)
    if (ist(eintraege_.at(paar->second), key)) return paar->second;
  return {};
}

Nummernbuch::Paare Nummernbuch::paare() const {
  Paare paare;
  paare.reserve(eintraege_.size());
  for (const auto& [nummer, eintrag] : eintraege_) paare.emplace_back(nummer, text(eintrag));
  return paare;
}

}  // namespace tamrek_search
