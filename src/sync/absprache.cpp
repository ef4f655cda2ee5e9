#include "sync/absprache.h"

#include <algorithm>

namespace tamrek_sync {

Absprache::Abruf::Abruf(Absprache& absprache) : absprache_(absprache) {
  const std::lock_guard lock(absprache.mutex_);
  ++absprache.abrufe_;
  eingriffe_ = absprache.eingriffe_.size();
  auftraege_ = absprache.auftraege_.size();
}

Absprache::Abruf::~Abruf() {
  const std::lock_guard lock(absprache_.mutex_);
  if (--absprache_.abrufe_) return;
  absprache_.eingriffe_.clear();
  absprache_.auftraege_.clear();
}

Absprache::Schreibrecht Absprache::Abruf::fuer(const std::string& id) const {
  Schreibrecht recht(absprache_.mutex_);
  const auto& eingriffe = absprache_.eingriffe_;
  const auto ab = eingriffe.begin() + static_cast<ptrdiff_t>(eingriffe_);
  if (absprache_.beendet_ || std::find(ab, eingriffe.end(), id) != eingriffe.end()) return {};
  return recht;
}

std::vector<tamrek_core::Mutation> Absprache::Abruf::ausgefuehrt() const {
  const std::lock_guard lock(absprache_.mutex_);
  return {absprache_.auftraege_.begin() + static_cast<ptrdiff_t>(auftraege_), absprache_.auftraege_.end()};
}

std::shared_ptr<void> Absprache::ordner(const std::string& id) {
  std::unique_lock lock(mutex_);
  ordner_frei_.wait(lock, [&] { return ordner_.insert(id).second; });
  return std::shared_ptr<void>(nullptr, [this, id](void*) {
    const std::lock_guard zurueck(mutex_);
    ordner_.erase(id);
    ordner_frei_.notify_all();
  });
}

std::shared_ptr<void> Absprache::geschlossen(const std::vector<std::string>& ordner) {
  const std::lock_guard lock(mutex_);
  geschlossen_.insert(ordner.begin(), ordner.end());
  return std::shared_ptr<void>(nullptr, [this, ordner](void*) {
    const std::lock_guard wieder_offen(mutex_);
    for (const std::string& jeder : ordner) geschlossen_.extract(jeder);
  });
}

std::vector<std::string> Absprache::geschlossene() const {
  const std::lock_guard lock(mutex_);
  return {geschlossen_.begin(), geschlossen_.end()};
}

Absprache::Schreibrecht Absprache::eingriff(std::initializer_list<std::string_view> ids) {
  Schreibrecht recht(mutex_);
  if (beendet_) return {};
  if (abrufe_) eingriffe_.insert(eingriffe_.end(), ids.begin(), ids.end());
  return recht;
}

void Absprache::ausgefuehrt(const tamrek_core::Mutation& auftrag) {
  using namespace tamrek_core;
  if (std::holds_alternative<Send>(auftrag) || std::holds_alternative<SaveDraft>(auftrag)) return;
  const std::lock_guard lock(mutex_);
  if (abrufe_) auftraege_.push_back(auftrag);
}

void Absprache::beenden() {
  const std::lock_guard lock(mutex_);
  beendet_ = true;
}

bool Absprache::nochmal_fragen(const tamrek_core::ItemId& id) {
  using namespace std::chrono_literals;
  const auto jetzt = std::chrono::steady_clock::now();
  const std::lock_guard lock(mutex_);
  Nachfrage& nachfrage = nachfragen_[id];
  if (jetzt < nachfrage.ab) return false;
  constexpr std::chrono::minutes pausen[] = {0min, 0min, 10min, 1h, 6h, 24h};
  nachfrage.ab = jetzt + pausen[nachfrage.versuche];
  if (nachfrage.versuche + 1 < std::ssize(pausen)) ++nachfrage.versuche;
  return true;
}

void Absprache::geliefert(const tamrek_core::ItemId& id) {
  const std::lock_guard lock(mutex_);
  nachfragen_.erase(id);
}

}  // namespace tamrek_sync
