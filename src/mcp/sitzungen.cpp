#include "mcp/sitzungen.h"

#include "mcp/server.h"

namespace tamrek_mcp {

namespace {

constexpr size_t hoechstens_sitzungen = 16, hoechstens_anfragen = 4096;
constexpr std::chrono::minutes ruhezeit(30);

}  // namespace

std::optional<std::stop_token> Sitzungen::Sitzung::beginnen(const std::string& id) {
  if (vergebene.size() >= hoechstens_anfragen || !vergebene.insert(id).second) return std::nullopt;
  return laufende[id].get_token();
}

std::optional<std::string> Sitzungen::eroeffnen(std::string version, std::string agent) {
  const std::lock_guard sperre(mutex_);
  vergessen();
  if (offene_.size() >= hoechstens_sitzungen) return std::nullopt;
  std::string kennung = secret();
  offene_.try_emplace(kennung, std::move(version), std::move(agent), uhr_());
  return kennung;
}

bool Sitzungen::beenden(const std::string& kennung) {
  const std::lock_guard sperre(mutex_);
  return offene_.erase(kennung) != 0;
}

void Sitzungen::alle_beenden() {
  const std::lock_guard sperre(mutex_);
  offene_.clear();
}

void Sitzungen::fertig(const std::string& kennung, const std::string& anfrage) {
  const std::lock_guard sperre(mutex_);
  if (const auto gefunden = offene_.find(kennung); gefunden != offene_.end())
    gefunden->second.laufende.erase(anfrage);
}

void Sitzungen::vergessen() {
  const auto jetzt = uhr_();
  std::erase_if(offene_, [&](const auto& eintrag) { return jetzt - eintrag.second.zuletzt >= ruhezeit; });
}

}  // namespace tamrek_mcp
