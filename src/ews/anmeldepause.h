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

// Servers refuse a valid password, too, while they restart. But they also count tries and lock accounts. So
// the requests of one sign-in rest together, whatever they are for, and then one of them tries for all. Any
// thread may call.
class Anmeldepause {
public:
  explicit Anmeldepause(int zeitraffer = 1) : zeitraffer_(zeitraffer) {}

  void beenden();  // the user wants to know it now

  // False: it rests. Waits while another one tries.
  bool darf(const std::stop_token& stop);
  // What became of it; none when the server didn't answer.
  void erfahren(std::optional<bool> angenommen);

private:
  const int zeitraffer_;
  std::mutex mutex_;
  std::condition_variable_any erfahren_;
  size_t abweisungen_ = 0;  // in a row
  int64_t bis_ms_ = 0;
  bool versucht_ = false;  // one of them tries for all
};

// Answers 401 by itself while it rests.
std::shared_ptr<Uebergang> mit_pause(std::shared_ptr<Uebergang> uebergang,
                                     std::shared_ptr<Anmeldepause> pause);

}  // namespace tamrek_ews
