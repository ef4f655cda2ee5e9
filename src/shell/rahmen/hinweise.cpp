#include "shell/rahmen/hinweise.h"

#include <algorithm>

namespace tamrek {

void Hinweise::aendern(const std::function<void(Liste&)>& tun) {
  {
    auto offene = offene_.lock_trotzdem();
    const Liste bisher = *offene;
    tun(*offene);
    if (*offene == bisher) return;
  }
  geaendert_();
}

void Hinweise::setzen(Hinweisquelle quelle, std::optional<std::string> text) {
  aendern([&](Liste& offene) {
    const auto da = std::ranges::find(offene, quelle, &Liste::value_type::first);
    if (text && da != offene.end() && da->second == *text) return;
    if (da != offene.end()) offene.erase(da);
    if (text) offene.emplace_back(quelle, std::move(*text));
  });
}

void Hinweise::leeren() {
  aendern([](Liste& offene) { offene.clear(); });
}

std::optional<std::string> Hinweise::text() const {
  const auto offene = offene_.lock_trotzdem();
  if (offene->empty()) return std::nullopt;
  std::string alle;
  for (const auto& [quelle, text] : *offene) alle += (alle.empty() ? "" : "\n") + text;
  return alle;
}

}  // namespace tamrek
