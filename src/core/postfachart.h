#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/record.h"

namespace tamrek_core {

enum class Postfachweg { graph, ews, eas };  // eas: of former versions, no longer connected
ENUM_TEXTS(Postfachweg, graph, ews, eas)

// How a mailbox is reached: over which protocol, and whether through the account that it is shared with.
struct Postfachart {
  Postfachweg weg = Postfachweg::graph;
  bool geteilt = false;
  bool operator==(const Postfachart&) const = default;

  // As the store keeps it and the page knows it: "ews", "ews-geteilt". None for what is neither.
  std::string text() const;
  static std::optional<Postfachart> aus(std::string_view text);
};

}  // namespace tamrek_core
