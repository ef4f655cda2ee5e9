#include "search/nummernbuch.h"

#include <algorithm>

#include "base/bytes.h"

namespace tamrek_search {

uint32_t Nummernbuch::streuwert(std::string_view key) {
  return static_cast<uint32_t>(base::fnv1a(key));
}

std::optional<uint32_t> Nummernbuch::stelle(uint64_t nummer) const {
  return nach_nummer_.finden(streuwert(nummer),
                             [&](uint32_t stelle) { return eintraege_[stelle].nummer == nummer; });
}

void Nummernbuch::eintragen(uint64_t nummer, std::string_view key) {
  Eintrag eintrag{};
  eintrag.nummer = nummer;
  eintrag.laenge = static_cast<uint8_t>(std::min(key.size(), eintrag.rest.size()));
  const size_t schnitt = key.size() - eintrag.laenge;
  std::ranges::copy(key.substr(schnitt), eintrag.rest.begin());
  const auto [anfang, neu] =
      anfang_.try_emplace(std::string(key.substr(0, schnitt)), static_cast<uint32_t>(anfaenge_.size()));
  if (neu) anfaenge_.push_back(anfang->first);
  eintrag.anfang = anfang->second;
  const auto stelle = static_cast<uint32_t>(eintraege_.size());
  eintraege_.push_back(eintrag);
  nach_nummer_.eintragen(streuwert(nummer), stelle);
  nach_key_.eintragen(streuwert(key), stelle);
}

void Nummernbuch::streichen(uint64_t nummer) {
  const auto weg = stelle(nummer);
  if (!weg) return;
  nach_nummer_.streichen(streuwert(nummer), *weg);
  nach_key_.streichen(streuwert(text(eintraege_[*weg])), *weg);
  // The last one takes its place.
  const auto letzte = static_cast<uint32_t>(eintraege_.size() - 1);
  if (*weg != letzte) {
    const Eintrag& eintrag = eintraege_[*weg] = eintraege_[letzte];
    nach_nummer_.streichen(streuwert(eintrag.nummer), letzte);
    nach_nummer_.eintragen(streuwert(eintrag.nummer), *weg);
    const uint32_t key = streuwert(text(eintrag));
    nach_key_.streichen(key, letzte);
    nach_key_.eintragen(key, *weg);
  }
  eintraege_.pop_back();
}

bool Nummernbuch::ist(const Eintrag& eintrag, std::string_view key) const {
  const std::string& anfang = anfaenge_[eintrag.anfang];
  return key.starts_with(anfang) && key.substr(anfang.size()) == eintrag.ende();
}

std::optional<std::string> Nummernbuch::key(uint64_t nummer) const {
  if (const auto da = stelle(nummer)) return text(eintraege_[*da]);
  return {};
}

std::optional<uint64_t> Nummernbuch::nummer(std::string_view key) const {
  const auto da =
      nach_key_.finden(streuwert(key), [&](uint32_t stelle) { return ist(eintraege_[stelle], key); });
  if (da) return eintraege_[*da].nummer;
  return {};
}

Nummernbuch::Paare Nummernbuch::paare() const {
  Paare paare;
  paare.reserve(eintraege_.size());
  for (const Eintrag& eintrag : eintraege_) paare.emplace_back(eintrag.nummer, text(eintrag));
  return paare;
}

}  // namespace tamrek_search
