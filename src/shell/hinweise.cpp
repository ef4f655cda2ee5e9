#include "shell/hinweise.h"

namespace tamrek {

void Hinweise::setzen(Hinweisquelle quelle, std::optional<std::string> text) {
  auto offene = offene_.lock_trotzdem();
  std::erase_if(*offene, [&](const auto& jeder) { return jeder.first == quelle; });
  if (text) offene->emplace_back(quelle, std::move(*text));
}

void Hinweise::leeren() {
  offene_.lock_trotzdem()->clear();
}

std::optional<std::string> Hinweise::text() const {
  const auto offene = offene_.lock_trotzdem();
  if (offene->empty()) return std::nullopt;
  std::string alle;
  for (const auto& [quelle, text] : *offene) alle += (alle.empty() ? "" : "\n") + text;
  return alle;
}

}  // namespace tamrek
