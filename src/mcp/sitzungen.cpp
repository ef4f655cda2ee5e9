#include "mcp/sitzungen.h"

#include "mcp/server.h"

namespace tamrek_mcp {

namespace {

constexpr size_t hoechstens_sitzungen = 16, hoechstens_anfragen = 4096;
constexpr std::chrono::minutes ruhezeit(30), ruhezeit_bei_andrang(1);

}  // namespace

std::optional<std::stop_token> Sitzungen::Sitzung::beginnen(const std::string& id) {
  if (vergebene.size() >= hoechstens_anfragen || !vergebene.insert(id).second) return std::nullopt;
  return laufende[id].get_token();
}

std::optional<std::string> Sitzungen::eroeffnen(std::string version, std::string agent) {
  const std::lock_guard sperre(mutex_);
  vergessen();
  if (offene_.size() >= hoechstens_sitzungen && !platz_machen()) return std::nullopt;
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

bool Sitzungen::platz_machen() {
  auto laengste = offene_.end();
  for (auto eine = offene_.begin(); eine != offene_.end(); ++eine)
    if (eine->second.laufende.empty() &&
        (laengste == offene_.end() || eine->second.zuletzt < laengste->second.zuletzt))
      laengste = eine;
  if (laengste == offene_.end() || uhr_() - laengste->second.zuletzt < ruhezeit_bei_andrang) return false;
  offene_.erase(laengste);
  return true;
}

}  // namespace tamrek_mcp
