#pragma once

#include <memory>
#include <set>
#include <string>

#include "base/sperre.h"

namespace tamrek {

class Hinweise;

// Tells the user when mail stays away because the mail servers' certificates don't count today: nearly always
// this computer's clock is wrong.
class Uhrwacht {
public:
  explicit Uhrwacht(std::shared_ptr<Hinweise> hinweise) : hinweise_(std::move(hinweise)) {}
  void gesehen(const std::string& server, bool ausser_der_zeit);

private:
  const std::shared_ptr<Hinweise> hinweise_;
  base::Sperre<std::set<std::string>> abgelehnte_;
};

}  // namespace tamrek
