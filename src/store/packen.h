#pragma once

#include <string>
#include <string_view>

namespace tamrek_store {

// Large columns that are only read whole take a fraction of their room when they are packed. What would not
// become smaller stays as it is; no text begins like a packed one.
std::string gepackt(std::string_view text);
// Empty when it is damaged.
std::string entpackt(std::string_view spalte);

}  // namespace tamrek_store
