#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "base/sperre.h"

namespace tamrek {

struct Kontenstand {
  bool anderes_haengt = false;  // another program has the mailboxes and didn't answer when this one started
  std::atomic<bool> unvollstaendig = false;  // a mailbox is missing that may come by itself
  std::atomic<int> loeschende = 0;           // who is deleting what removed mailboxes have left behind
  // Accounts that are gone but whose secrets could not be deleted; the next removal tries again.
  base::Sperre<std::vector<std::string>> unvergessen;
};

}  // namespace tamrek
