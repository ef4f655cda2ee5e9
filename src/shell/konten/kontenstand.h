#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "base/sperre.h"

namespace tamrek {

struct Kontenstand {
  std::atomic<bool> unvollstaendig = false;  // a mailbox is missing that may come by itself
  // Accounts that are gone but whose secrets could not be deleted; the next removal tries again.
  base::Sperre<std::vector<std::string>> unvergessen;
};

}  // namespace tamrek
