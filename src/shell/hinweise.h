#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/sperre.h"

namespace tamrek {

// Who has something to tell the user. Each replaces only what it said itself.
enum class Hinweisquelle {
  datenbank,
  start,  // what went wrong when the accounts were restored
  konto,
  freigaben,
  waechter,
  postausgang,
  erinnerungen,
  volltext,
  anhaenge,
  modell,
  einbetten,
};

// The notices that the user interface shows. Any thread may call any operation at any time.
class Hinweise {
public:
  void setzen(Hinweisquelle quelle, std::optional<std::string> text);  // none: it is over
  void leeren();
  std::optional<std::string> text() const;  // all of them, the oldest first; none when there is none

private:
  mutable base::Sperre<std::vector<std::pair<Hinweisquelle, std::string>>> offene_;
};

}  // namespace tamrek
