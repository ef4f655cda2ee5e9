#include "core/sendezweifel.h"

#include "base/zeit.h"
#include "core/auftrag.h"

namespace tamrek_core {

Sendezweifel::Sendezweifel(std::chrono::milliseconds frist) : Sendezweifel(frist, tamrek::now_ms()) {}
Sendezweifel::Sendezweifel(std::chrono::milliseconds frist, int64_t beginn)
    : frist_(frist), beginn_(beginn) {}

Result<void> Sendezweifel::weitermachen() const {
  // No answer of the server: a job that another connection takes over loses no attempt.
  if (beendet_) return std::unexpected(Error::network("Das Postfach wurde inzwischen entfernt."));
  return {};
}

bool Sendezweifel::ist_unklar(const Error& error) {
  return error.kind() == ErrorKind::Network || error.kind() == ErrorKind::Timeout ||
         error.kind() == ErrorKind::Protocol ||           // something answered, but not to the question
         error.status() == 502 || error.status() == 504;  // said by a gateway that knows no more than we do
}

void Sendezweifel::offen(const std::string& client_token) {
  const std::lock_guard lock(mutex_);
  offen_[client_token] = Uhr::now();
}

void Sendezweifel::versucht(const std::string& marke) {
  const std::lock_guard lock(mutex_);
  offen_.try_emplace(marke);
}

void Sendezweifel::anstellen(const std::string& marke) {
  std::unique_lock lock(mutex_);
  frei_.wait(lock, [&] { return laufende_.insert(marke).second; });
}

void Sendezweifel::freigeben(const std::string& marke) {
  const std::lock_guard lock(mutex_);
  laufende_.erase(marke);
  frei_.notify_all();
}

bool Sendezweifel::erster_versuch(const std::string& client_token) const {
  const std::lock_guard lock(mutex_);
  return !offen_.contains(client_token) && aus_diesem_lauf(client_token);
}

bool Sendezweifel::ist_gewiss(const std::string& client_token, std::chrono::milliseconds frueher) const {
  const auto jetzt = Uhr::now();
  const std::lock_guard lock(mutex_);
  if (const auto zuletzt = offen_.find(client_token); zuletzt != offen_.end())
    return jetzt - zuletzt->second >= frist_;
  return jetzt - seit_ >= frueher || aus_diesem_lauf(client_token);
}

// A mark from the future comes from a run whose clock was ahead.
bool Sendezweifel::aus_diesem_lauf(const std::string& client_token) const {
  const auto gelaufen = std::chrono::ceil<std::chrono::seconds>(Uhr::now() - seit_);
  const int64_t gemacht = auftragszeit(client_token) - beginn_;
  return gemacht >= 0 && gemacht <= std::chrono::milliseconds(gelaufen).count();
}

}  // namespace tamrek_core
