#pragma once

#include "base/deadline.h"

namespace tamrek_core {

// For Backend::erreichbar(): the caller has mostly waited long enough for the same server.
struct Probezeit : base::Deadline {
  Probezeit() : Deadline(std::chrono::seconds(10)) {}
};

}  // namespace tamrek_core
