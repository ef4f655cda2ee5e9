#include "core/unterschied.h"

#include <algorithm>
#include <cstdint>

namespace tamrek_core {

std::vector<Unterschied> unterschiede(const std::vector<std::string>& alt,
                                      const std::vector<std::string>& neu) {
  constexpr size_t vergleiche = 4'000'000;  // beyond that only beginning and end are looked at
  const auto vorn = static_cast<size_t>(std::ranges::mismatch(alt, neu).in1 - alt.begin());
  size_t ende_alt = alt.size(), ende_neu = neu.size();
  while (ende_alt > vorn && ende_neu > vorn && alt[ende_alt - 1] == neu[ende_neu - 1]) --ende_alt, --ende_neu;
  if (vorn == ende_alt && vorn == ende_neu) return {};
  const size_t hoehe = ende_alt - vorn, breite = ende_neu - vorn + 1;
  if (hoehe * breite > vergleiche) return {{vorn, ende_alt, vorn, ende_neu}};

  // The longest common sequence decides.
  std::vector<uint32_t> gemeinsam((hoehe + 1) * breite);
  for (size_t i = hoehe; i-- > 0;)
    for (size_t j = breite - 1; j-- > 0;)
      gemeinsam[i * breite + j] = alt[vorn + i] == neu[vorn + j] ? gemeinsam[(i + 1) * breite + j + 1] + 1
                                                                 : std::max(gemeinsam[(i + 1) * breite + j],
                                                                            gemeinsam[i * breite + j + 1]);
  std::vector<Unterschied> alle;
  for (size_t i = 0, j = 0; i < hoehe || j + 1 < breite;) {
    if (i < hoehe && j + 1 < breite && alt[vorn + i] == neu[vorn + j]) {
      ++i, ++j;
      continue;
    }
    if (alle.empty() || alle.back().alt_bis != vorn + i || alle.back().neu_bis != vorn + j)
      alle.push_back({vorn + i, vorn + i, vorn + j, vorn + j});
    if (j + 1 == breite || (i < hoehe && gemeinsam[(i + 1) * breite + j] >= gemeinsam[i * breite + j + 1]))
      alle.back().alt_bis = vorn + ++i;
    else
      alle.back().neu_bis = vorn + ++j;
  }
  return alle;
}

}  // namespace tamrek_core
