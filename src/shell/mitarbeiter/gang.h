#pragma once

#include <cstdint>
#include <string>

#include "base/try.h"
#include "mitarbeiter/speicher.h"
#include "shell/rahmen/sperren.h"
#include "shell/zustand.h"

namespace tamrek::mitarbeiter {

using base::Json;

// One job while a step of it runs.
struct Gang {
  AppState& state;
  Speicher& speicher;  // its conversation is the job's
  int64_t id = 0;
  std::string art;
  Json inhalt;  // what the next step needs to know

  // Only what the user writes in the chat is an order. All else is work on the side.
  bool im_chat() const { return art == "chat"; }
};

}  // namespace tamrek::mitarbeiter
