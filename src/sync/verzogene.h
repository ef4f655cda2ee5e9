#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>

#include "base/sperre.h"

namespace tamrek_sync {

// Contacts, tasks and notes get another id when another device, or another window, has moved them, and
// whoever has one of them open still names the old one. What a listing no longer has is what it has for the
// first time and says the same.
class Verzogene {
public:
  void gekommen(const std::string& id);
  void gegangen(const std::string& id, std::string inhalt);
  void umgezogen(const std::string& id, const std::string& neue);

  // The id that it has by now; none when it went for good, or when it may be any of several. `inhalt` tells
  // what an entry says by now.
  std::optional<std::string> heute(
      const std::string& id, const std::function<std::optional<std::string>(const std::string&)>& inhalt);

private:
  struct Stand {
    std::deque<std::string> gekommene;  // the newest ones
    std::map<std::string, std::string> gegangene, umgezogene;
  };
  base::Sperre<Stand> stand_;
};

}  // namespace tamrek_sync
