#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>

#include "shell/zustand.h"

namespace tamrek::mitarbeiter {

// How commands reach the worker. They tell it everything through the database; this only makes it look there
// at once, and spares it an answer that nobody wants any more.
class Klingel {
public:
  void laeuten();                    // the user wants something: work on the side makes room for it
  void anhalten(int64_t gespraech);  // ends the model's work for this conversation

  // For the worker: whether it rang before the time was over, and the sign to stop a step.
  bool warten(std::chrono::milliseconds hoechstens);
  std::stop_token schritt_beginnt(int64_t gespraech, bool nebenher);

private:
  std::mutex mutex_;
  std::condition_variable_any geklingelt_;
  bool geklingelt_worden_ = false;
  int64_t gespraech_ = 0;
  bool nebenher_ = false;
  std::stop_source schritt_;
};

// Works off the assistant's jobs as long as the program runs. Of several processes
// with the same data only one does.
void starten(AppState& state);

}  // namespace tamrek::mitarbeiter
