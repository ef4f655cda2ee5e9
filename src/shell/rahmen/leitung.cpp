#include "shell/rahmen/leitung.h"

#include <vector>

#include "base/json.h"

namespace tamrek {

Leitung::~Leitung() {
  if (hoerer_) hoerer_("null");
}

std::string Leitung::bisher() const {
  return base::Json::object({{"stand", stand_}, {"text", text_}}).write();
}

base::Result<void> Leitung::noch_gewollt() const {
  if (aufgelegt_.stop_requested()) return std::unexpected("Der Vorgang wurde abgebrochen.");
  return {};
}

void Leitung::zeigen(const std::string& bisher) {
  std::unique_lock sperre(mutex_);
  if (bisher == text_) return;
  text_ = bisher;
  ++stand_;
  const Antworten hoerer = std::exchange(hoerer_, nullptr);
  if (!hoerer) return;
  const std::string json = this->bisher();
  sperre.unlock();
  hoerer(json);
}

void Leitung::hoeren(uint64_t gesehener_stand, Antworten antworten) {
  std::unique_lock sperre(mutex_);
  if (stand_ == gesehener_stand) {
    std::swap(hoerer_, antworten);  // the request that waited before has been given up
    sperre.unlock();
    if (antworten) antworten("null");
    return;
  }
  const std::string json = bisher();
  sperre.unlock();
  antworten(json);
}

std::shared_ptr<Leitung> Leitungen::oeffnen(const std::string& marke, const std::string& fenster) {
  auto leitung = std::make_shared<Leitung>();
  if (marke.empty()) return leitung;
  const std::lock_guard sperre(mutex_);
  offene_[marke] = {fenster, leitung};
  return leitung;
}

void Leitungen::schliessen(const std::string& marke) {
  std::shared_ptr<Leitung> leitung;  // answers its page after the lock is free
  const std::lock_guard sperre(mutex_);
  if (const auto gefunden = offene_.find(marke); gefunden != offene_.end()) {
    leitung = std::move(gefunden->second.leitung);
    offene_.erase(gefunden);
  }
}

std::shared_ptr<Leitung> Leitungen::finden(const std::string& marke) {
  const std::lock_guard sperre(mutex_);
  const auto gefunden = offene_.find(marke);
  return gefunden == offene_.end() ? nullptr : gefunden->second.leitung;
}

void Leitungen::alle_auflegen(const std::string& fenster) {
  std::vector<std::shared_ptr<Leitung>> verwaiste;
  {
    const std::lock_guard sperre(mutex_);
    for (const auto& [marke, offene] : offene_)
      if (offene.fenster == fenster) verwaiste.push_back(offene.leitung);
  }
  for (const auto& jede : verwaiste) jede->auflegen();
}

}  // namespace tamrek
