#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tamrek_ews {

// A mail without its "Bcc" header, which the recipients would otherwise see, and the addresses that stood in
// it.
struct OhneBcc {
  std::string mime;
  std::vector<std::string> bcc;
};
OhneBcc ohne_bcc(std::string_view mime);

}  // namespace tamrek_ews
