#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

#include "ews/uebergang.h"

namespace tamrek_ews {

// How long to rest after so many refused sign-ins in a row.
int64_t ruhe_nach_abweisung_ms(size_t abweisungen);

// Servers count refused sign-ins and lock accounts, so one tries for all requests of a sign-in, whatever they
// are for. While its password is accepted they don't wait for each other; once it is refused they rest
// together, because a server that restarts refuses a valid one, too. Any thread may call.
class Anmeldepause {
public:
  explicit Anmeldepause(int zeitraffer = 1) : zeitraffer_(zeitraffer) {}

  void beenden();  // the user has entered it once more

  // None: it rests. Else what to hand to erfahren(). Waits while another one tries.
  std::optional<size_t> beginnen(const std::stop_token& stop);
  // What became of it; none when the server didn't answer.
  void erfahren(size_t runde, std::optional<bool> angenommen);

private:
  const int zeitraffer_;
  std::mutex mutex_;
  std::condition_variable_any erfahren_;
  size_t runde_ = 0;            // begins with each refusal: what set out before tells of the past
  size_t abweisungen_ = 0;      // in a row
  int64_t bekannt_bis_ms_ = 0;  // whether the password is valid; then one of them tries for all
  bool versucht_ = false;
};

// Answers 401 by itself while it rests.
std::shared_ptr<Uebergang> mit_pause(std::shared_ptr<Uebergang> uebergang,
                                     std::shared_ptr<Anmeldepause> pause);

}  // namespace tamrek_ews
