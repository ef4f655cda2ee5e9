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

void Hinweise::setzen(Hinweisquelle quelle, std::optional<std::string> text, const std::string& worum) {
  aendern([&](Liste& offene) {
    if (text && std::ranges::count(offene, Hinweis{quelle, worum, *text})) return;
    std::erase_if(offene, [&](const Hinweis& jeder) {
      return jeder.quelle == quelle && (worum.empty() || jeder.worum == worum);
    });
    if (text) offene.push_back({quelle, worum, std::move(*text)});
  });
}

void Hinweise::vergessen(const std::string& worum) {
  aendern([&](Liste& offene) { std::erase_if(offene, [&](auto& jeder) { return jeder.worum == worum; }); });
}

void Hinweise::leeren() {
  aendern([](Liste& offene) { offene.clear(); });
}

std::optional<std::string> Hinweise::text() const {
  const auto offene = offene_.lock_trotzdem();
  if (offene->empty()) return std::nullopt;
  std::string alle;
  for (const Hinweis& jeder : *offene) alle += (alle.empty() ? "" : "\n") + jeder.text;
  return alle;
}

}  // namespace tamrek
