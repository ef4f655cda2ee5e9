#include "ews/anmeldepause.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/at_end.h"
#include "base/zeit.h"

namespace tamrek_ews {

int64_t ruhe_nach_abweisung_ms(size_t abweisungen) {
  constexpr int64_t minute = 60'000, ruhe[] = {0, minute, 5 * minute, 15 * minute, 60 * minute};
  return ruhe[std::min(abweisungen, std::size(ruhe) - 1)];
}

namespace {

// The one that tries may bring up a long letter, or the server be silent. A refusal comes sooner.
constexpr std::chrono::seconds hoechstens(5);

// Mail is fetched more often than that, unless the computer sleeps. The password may be another one since.
constexpr int64_t gilt_ms = 10 * 60'000;

}  // namespace

void Anmeldepause::beenden() {
  const std::lock_guard sperre(mutex_);
  bekannt_bis_ms_ = 0;
}

std::optional<size_t> Anmeldepause::beginnen(const std::stop_token& stop) {
  std::unique_lock sperre(mutex_);
  const auto bekannt = [this] { return tamrek::laufzeit_ms() < bekannt_bis_ms_; };
  erfahren_.wait_for(sperre, stop, hoechstens, [&] { return bekannt() || !versucht_; });
  if (bekannt()) return abweisungen_ ? std::nullopt : std::optional(runde_);
  versucht_ = true;
  return runde_;
}

void Anmeldepause::erfahren(size_t runde, std::optional<bool> angenommen) {
  const std::lock_guard sperre(mutex_);
  if (runde != runde_) return;
  versucht_ = false;
  if (angenommen) {
    abweisungen_ = *angenommen ? 0 : abweisungen_ + 1;
    bekannt_bis_ms_ =
        tamrek::laufzeit_ms() + (*angenommen ? gilt_ms : ruhe_nach_abweisung_ms(abweisungen_)) / zeitraffer_;
    runde_ += !*angenommen;
  }
  erfahren_.notify_all();
}

namespace {

class Pausierender final : public Uebergang {
public:
  Pausierender(std::shared_ptr<Uebergang> uebergang, std::shared_ptr<Anmeldepause> pause)
      : uebergang_(std::move(uebergang)), pause_(std::move(pause)) {}

  base::Result<Antwort, TransportFehler> rufen(std::string xml, std::stop_token stop) override {
    const auto runde = pause_->beginnen(stop);
    if (!runde) return Antwort{401, ""};
    std::optional<bool> angenommen;
    const base::AtEnd danach([&] { pause_->erfahren(*runde, angenommen); });
    auto antwort = uebergang_->rufen(std::move(xml), stop);
    if (antwort) angenommen = antwort->status != 401;
    return antwort;
  }

  std::optional<int64_t> serverzeit() const override { return uebergang_->serverzeit(); }
  bool kann_strom() const override { return uebergang_->kann_strom(); }

  base::Result<int, TransportFehler> strom(std::string xml, std::function<bool(std::string_view)> teil,
                                           std::stop_token stop) override {
    const auto runde = pause_->beginnen(stop);
    if (!runde) return 401;
    std::optional<bool> angenommen;
    bool offen = true;
    const base::AtEnd danach([&] {
      if (offen) pause_->erfahren(*runde, angenommen);
    });
    // It goes on for half an hour. Others may wait to hear of it, and in the end it tells of the past.
    const auto erstes = [&](std::string_view stueck) {
      if (std::exchange(offen, false)) pause_->erfahren(*runde, true);
      return teil(stueck);
    };
    auto status = uebergang_->strom(std::move(xml), erstes, stop);
    if (status) angenommen = *status != 401;
    return status;
  }

private:
  std::shared_ptr<Uebergang> uebergang_;
  std::shared_ptr<Anmeldepause> pause_;
};

}  // namespace

std::shared_ptr<Uebergang> mit_pause(std::shared_ptr<Uebergang> uebergang,
                                     std::shared_ptr<Anmeldepause> pause) {
  return std::make_shared<Pausierender>(std::move(uebergang), std::move(pause));
}

}  // namespace tamrek_ews
