#pragma once

#include <optional>
#include <string_view>

namespace base {

// The character that "&name;" stands for in XML, or none for an unknown name; `name` is without "&" and ";".
// A number that stands for no character XML allows gives U+FFFD.
std::optional<char32_t> xml_reference(std::string_view name);

}  // namespace base
