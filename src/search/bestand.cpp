#include "search/bestand.h"

#include <algorithm>

#include "base/result.h"
#include "base/try.h"

namespace tamrek_search {

base::Result<Vektorbestand> Vektorbestand::neu(uint64_t breite, VectorScalar scalar) {
  return Vektorbestand(TRY(Vektormenge::neu(breite, scalar)), breite, scalar);
}

void Vektorbestand::eintragen(uint64_t nummer, std::string_view key) {
  naechste_ = std::max(naechste_, nummer + 1);
  buch_.eintragen(nummer, key);
}

base::Result<void> Vektorbestand::ablegen(std::string_view key, const std::vector<float>& vektor) {
  const auto vorhanden = nummer(key);
  uint64_t nummer = vorhanden.value_or(naechste_);
  if (!vorhanden)
    while (menge_.contains(nummer)) ++nummer;
  else if (vektor.size() == breite_ && menge_.contains(nummer))
    TRY(menge_.remove(nummer));
  TRY(menge_.add(nummer, vektor));
  if (!vorhanden) eintragen(nummer, key);
  return {};
}

bool Vektorbestand::entfernen(std::string_view key) {
  const auto vorhanden = nummer(key);
  if (!vorhanden) return false;
  (void)menge_.remove(*vorhanden);  // without its key nobody finds it any more
  buch_.streichen(*vorhanden);
  return true;
}

base::Result<void> Vektorbestand::laden(const std::filesystem::path& menge, const Verweise& paare) {
  TRY(menge_.load(menge));
  for (const auto& [nummer, key] : paare)
    if (menge_.contains(nummer) && !buch_.hat(nummer) && !buch_.nummer(key)) eintragen(nummer, key);
  return {};
}

base::Result<void> Vektorbestand::einsetzen(uint64_t nummer, const std::string& key,
                                            const std::vector<float>& vektor) {
  if (vektor.size() != breite_) return std::unexpected("vector of another width");
  entfernen(key);
  if (const auto anderer = buch_.key(nummer)) entfernen(*anderer);
  if (menge_.contains(nummer)) TRY(menge_.remove(nummer));
  TRY(menge_.add(nummer, vektor));
  eintragen(nummer, key);
  return {};
}

base::Result<void> Vektorbestand::spuren_tilgen(const std::function<bool()>& weiter) {
  const auto abgebrochen = [] { return std::unexpected("ended before its time"); };
  const uint64_t luecken = menge_.luecken();
  if (luecken > buch_.groesse() / 4) {
    auto neue = TRY(Vektormenge::neu(breite_, scalar_));
    for (const uint64_t nummer : buch_.nummern()) {
      TRY(neue.add(nummer, TRY(menge_.get(nummer))));
      if (!weiter()) return abgebrochen();
    }
    menge_ = std::move(neue);
    return {};
  }
  // A few are written over with copies of others, which are found as well as before.
  uint64_t kopien = 0;
  base::Result<void> ergebnis;
  const auto andere = buch_.nummern();
  for (auto nummer = andere.begin(); ergebnis && kopien < luecken; ++nummer) {
    const auto vektor = menge_.get(*nummer);
    ergebnis = vektor ? menge_.add(naechste_ + kopien, *vektor) : std::unexpected(vektor.error());
    if (ergebnis) ++kopien;
    if (ergebnis && !weiter()) ergebnis = abgebrochen();
  }
  while (kopien) TRY(menge_.remove(naechste_ + --kopien));
  return ergebnis;
}

base::Result<std::vector<Hit>> Vektorbestand::suchen(const std::vector<float>& query, uint64_t k) const {
  std::vector<Hit> hits;
  if (menge_.size() == 0) return hits;
  for (const auto& [nummer, abstand] : TRY(menge_.search(query, k)))
    if (auto key = buch_.key(nummer)) hits.push_back({std::move(*key), 1.0f - abstand});
  return hits;
}

}  // namespace tamrek_search
