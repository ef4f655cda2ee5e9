#pragma once

#include <string>
#include <string_view>

namespace base {

// Compact JSON with a line for each value, for people who open the file.
std::string indented_json(std::string_view json);

}  // namespace base
