#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/modell.h"

namespace tamrek_ews {

// A mail without its "Bcc" header, which the recipients would otherwise see, and the people who stood in it.
struct OhneBcc {
  std::string mime;
  std::vector<tamrek_core::Address> bcc;
};
OhneBcc ohne_bcc(std::string_view mime);

}  // namespace tamrek_ews
