#include "sync/verzogene.h"

#include <algorithm>
#include <utility>

namespace tamrek_sync {

namespace {
constexpr size_t hoechstens = 10'000;  // the whole mailbox may move
}

void Verzogene::gekommen(const std::string& id) {
  const auto stand = stand_.lock_trotzdem();
  stand->gekommene.push_back(id);
  if (stand->gekommene.size() > hoechstens) stand->gekommene.pop_front();
}

void Verzogene::gegangen(const std::string& id, std::string inhalt) {
  stand_.lock_trotzdem()->gegangene.insert_or_assign(id, std::move(inhalt));
}

void Verzogene::umgezogen(const std::string& id, const std::string& neue) {
  if (id != neue) stand_.lock_trotzdem()->umgezogene.insert_or_assign(id, neue);
}

std::optional<std::string> Verzogene::heute(
    const std::string& id, const std::function<std::optional<std::string>(const std::string&)>& inhalt) {
  const Stand stand = *stand_.lock_trotzdem();
  if (const auto neue = stand.umgezogene.find(id); neue != stand.umgezogene.end()) return neue->second;
  const auto gegangen = stand.gegangene.find(id);
  if (gegangen == stand.gegangene.end()) return std::nullopt;
  std::optional<std::string> gefunden;
  for (const std::string& neue : stand.gekommene) {
    if (neue == id || neue == gefunden || inhalt(neue) != gegangen->second) continue;
    if (gefunden) return std::nullopt;
    gefunden = neue;
  }
  return gefunden;
}

}  // namespace tamrek_sync
