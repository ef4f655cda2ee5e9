#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "search/nummernbuch.h"
#include "search/vektoren.h"

namespace tamrek_search {

// Vectors under the keys of their mails. Each key has a number, under which its vector lies in the set.
class Vektorbestand {
public:
  using Paare = Nummernbuch::Paare;
  using Verweise =
      std::vector<std::pair<uint64_t, std::string_view>>;  // the same, in a text that is kept elsewhere

  static base::Result<Vektorbestand> neu(uint64_t breite, VectorScalar scalar);
  base::Result<Vektorbestand> leerer(uint64_t breite) const { return neu(breite, scalar_); }

  base::Result<void> ablegen(std::string_view key,
                             const std::vector<float>& vektor);  // replaces an older one
  bool entfernen(std::string_view key);                          // whether there was one
  // What was stored in earlier times: a set with its keys, and a single one.
  base::Result<void> laden(const std::filesystem::path& menge, const Verweise& paare);
  base::Result<void> einsetzen(uint64_t nummer, const std::string& key, const std::vector<float>& vektor);
  // Nothing stays of what was removed. With many vectors that takes minutes: `weiter` is called again and
  // again, may search, and answers false when it has to end. Then all is as before.
  base::Result<void> spuren_tilgen(const std::function<bool()>& weiter);

  std::optional<uint64_t> nummer(std::string_view key) const { return buch_.nummer(key); }
  Paare paare() const { return buch_.paare(); }
  const Vektormenge& menge() const { return menge_; }
  uint64_t breite() const { return breite_; }
  base::Result<std::vector<Hit>> suchen(const std::vector<float>& query, uint64_t k) const;

private:
  Vektorbestand(Vektormenge menge, uint64_t breite, VectorScalar scalar)
      : menge_(std::move(menge)), breite_(breite), scalar_(scalar) {}
  void eintragen(uint64_t nummer, std::string_view key);

  Vektormenge menge_;
  uint64_t breite_;
  VectorScalar scalar_;
  Nummernbuch buch_;
  uint64_t naechste_ = 0;
};

}  // namespace tamrek_search
