#include "mitarbeiter/klingel.h"

#include "base/shutdown.h"

namespace tamrek::mitarbeiter {

void Klingel::laeuten() {
  const std::lock_guard sperre(mutex_);
  geklingelt_worden_ = true;
  geklingelt_.notify_all();
}
void Klingel::anhalten(int64_t gespraech) {
  const std::lock_guard sperre(mutex_);
  for (Laufender& jeder : laufende_) {
    if (jeder.gespraech != gespraech || jeder.nebenher) continue;
    jeder.stop.request_stop();
    jeder.gespraech = 0;  // whatever its tool still waits for, the next question doesn't
  }
}
void Klingel::vorlassen(int64_t gespraech) {
  const std::lock_guard sperre(mutex_);
  for (Laufender& jeder : laufende_)
    if (jeder.gespraech == gespraech && !jeder.nebenher) jeder.stop.request_stop();
}
void Klingel::neu_fragen() {
  const std::lock_guard sperre(mutex_);
  for (Laufender& jeder : laufende_) jeder.stop.request_stop();
}
void Klingel::warten(std::chrono::milliseconds hoechstens) {
  std::unique_lock sperre(mutex_);
  geklingelt_.wait_for(sperre, base::shutdown_token(), hoechstens, [&] { return geklingelt_worden_; });
  geklingelt_worden_ = false;
}
void Klingel::ausklingen() {
  std::unique_lock sperre(mutex_);
  geklingelt_.wait(sperre, [&] { return laufende_.empty(); });
}

Belegung Klingel::belegung(bool modell_stockt) {
  constexpr std::chrono::minutes lange(1);
  const std::lock_guard sperre(mutex_);
  Belegung belegung;
  for (const Laufender& jeder : laufende_) {
    if (modell_stockt && !jeder.nebenher && std::chrono::steady_clock::now() - jeder.seit > lange) continue;
    belegung.nebenher = belegung.nebenher || jeder.nebenher || jeder.gespraech != 0;
    if (!jeder.nebenher) belegung.gespraeche.push_back(jeder.gespraech);
  }
  return belegung;
}

Klingel::Schritt::Schritt(Klingel& klingel, const Arbeit& arbeit) : klingel_(&klingel) {
  const std::lock_guard sperre(klingel.mutex_);
  // The model may be able to do only one thing at a time.
  if (arbeit.art == Auftragsart::chat && !arbeit.lernt)
    for (Laufender& jeder : klingel.laufende_)
      if (jeder.weicht) jeder.stop.request_stop();
  // An approved action leaves its conversation free.
  platz_ = klingel.laufende_.insert(klingel.laufende_.end(),
                                    {.gespraech = ohne_modell(arbeit.art) ? 0 : arbeit.gespraech,
                                     .nebenher = arbeit.nebenher(),
                                     .weicht = arbeit.nebenher() && !arbeit.inhalt.gewichen,
                                     .stop = {}});
}
Klingel::Schritt::~Schritt() {
  if (!klingel_) return;
  const std::lock_guard sperre(klingel_->mutex_);
  klingel_->laufende_.erase(platz_);
  klingel_->geklingelt_worden_ = true;
  klingel_->geklingelt_.notify_all();
}

}  // namespace tamrek::mitarbeiter
