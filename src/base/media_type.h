#pragma once

#include <string>
#include <string_view>

namespace base {

// By the ending of a file's name, in any letter case: "image/png".
std::string_view media_type(std::string_view name);

// The same for a file of our own that a page loads. Its text is UTF-8.
std::string content_type(std::string_view name);

}  // namespace base
