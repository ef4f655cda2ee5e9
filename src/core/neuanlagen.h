#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "core/modell.h"

namespace tamrek_core {

// New appointments of which nobody knows whether the provider has them: the answer got lost. Each carries a
// mark there, and who saves the same one again gets the same mark, by which the first is recognised.
class Neuanlagen {
public:
  struct Versuch {
    std::string marke;
    bool wiederholt;
  };
  Versuch beginnen(const CalendarEvent& termin);
  // Its outcome is known: another one like it is a new appointment.
  void geklaert(const std::string& marke);

private:
  struct Offen {
    CalendarEvent termin;
    std::string marke;
  };
  std::mutex mutex_;
  std::vector<Offen> offen_;
};

}  // namespace tamrek_core
