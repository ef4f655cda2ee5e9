#include "search/bestand.h"

#include <algorithm>

#include "base/try.h"

namespace tamrek_search {

Vektorbestand::Ergebnis<Vektorbestand> Vektorbestand::neu(uint64_t breite, VectorScalar scalar) {
  return Vektorbestand(TRY(Vektormenge::neu(breite, scalar)), breite, scalar);
}

void Vektorbestand::eintragen(uint64_t nummer, std::string key) {
  naechste_ = std::max(naechste_, nummer + 1);
  keys_.emplace(nummer, &nummern_.emplace(std::move(key), nummer).first->first);
}

Vektorbestand::Paare Vektorbestand::paare() const {
  Paare paare;
  paare.reserve(keys_.size());
  for (const auto& [nummer, key] : keys_) paare.emplace_back(nummer, *key);
  return paare;
}

std::optional<uint64_t> Vektorbestand::nummer(std::string_view key) const {
  const auto eintrag = nummern_.find(key);
  if (eintrag == nummern_.end()) return {};
  return eintrag->second;
}

Vektorbestand::Ergebnis<void> Vektorbestand::ablegen(std::string_view key, const std::vector<float>& vektor) {
  const auto vorhanden = nummer(key);
  uint64_t nummer = vorhanden.value_or(naechste_);
  if (!vorhanden)
    while (menge_.contains(nummer)) ++nummer;
  else if (vektor.size() == breite_ && menge_.contains(nummer))
    TRY(menge_.remove(nummer));
  TRY(menge_.add(nummer, vektor));
  if (!vorhanden) eintragen(nummer, std::string(key));
  return {};
}

bool Vektorbestand::entfernen(std::string_view key) {
  const auto eintrag = nummern_.find(key);
  if (eintrag == nummern_.end()) return false;
  (void)menge_.remove(eintrag->second);  // without its key nobody finds it any more
  keys_.erase(eintrag->second);
  nummern_.erase(eintrag);
  return true;
}

Vektorbestand::Ergebnis<void> Vektorbestand::laden(const std::filesystem::path& menge, Paare paare) {
  TRY(menge_.load(menge));
  nummern_.reserve(paare.size());
  keys_.reserve(paare.size());
  for (auto& [nummer, key] : paare)
    if (menge_.contains(nummer) && !nummern_.contains(key) && !keys_.contains(nummer))
      eintragen(nummer, std::move(key));
  return {};
}

Vektorbestand::Ergebnis<void> Vektorbestand::einsetzen(uint64_t nummer, const std::string& key,
                                                       const std::vector<float>& vektor) {
  if (vektor.size() != breite_) return std::unexpected("vector of another width");
  entfernen(key);
  if (const auto anderer = keys_.find(nummer); anderer != keys_.end())
    entfernen(std::string(*anderer->second));
  if (menge_.contains(nummer)) TRY(menge_.remove(nummer));
  TRY(menge_.add(nummer, vektor));
  eintragen(nummer, key);
  return {};
}

Vektorbestand::Ergebnis<void> Vektorbestand::spuren_tilgen(const std::function<bool()>& weiter) {
  const auto abgebrochen = [] { return std::unexpected("ended before its time"); };
  const uint64_t luecken = menge_.luecken();
  if (luecken > keys_.size() / 4) {
    auto neue = TRY(Vektormenge::neu(breite_, scalar_));
    for (const auto& [nummer, key] : keys_) {
      TRY(neue.add(nummer, TRY(menge_.get(nummer))));
      if (!weiter()) return abgebrochen();
    }
    menge_ = std::move(neue);
    return {};
  }
  // A few are written over with copies of others, which are found as well as before.
  uint64_t kopien = 0;
  Ergebnis<void> ergebnis;
  for (auto andere = keys_.begin(); ergebnis && kopien < luecken; ++andere) {
    const auto vektor = menge_.get(andere->first);
    ergebnis = vektor ? menge_.add(naechste_ + kopien, *vektor) : std::unexpected(vektor.error());
    if (ergebnis) ++kopien;
    if (ergebnis && !weiter()) ergebnis = abgebrochen();
  }
  while (kopien) TRY(menge_.remove(naechste_ + --kopien));
  return ergebnis;
}

Vektorbestand::Ergebnis<std::vector<Hit>> Vektorbestand::suchen(const std::vector<float>& query,
                                                                uint64_t k) const {
  std::vector<Hit> hits;
  if (menge_.size() == 0) return hits;
  for (const auto& [nummer, abstand] : TRY(menge_.search(query, k)))
    if (const auto key = keys_.find(nummer); key != keys_.end())
      hits.push_back({*key->second, 1.0f - abstand});
  return hits;
}

}  // namespace tamrek_search
