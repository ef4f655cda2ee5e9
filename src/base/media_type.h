#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace base {

// By the ending of a file's name, in any letter case: "image/png".
std::string_view media_type(std::string_view name);

// The same for files with one of these endings, as they are written here. All others are no more than bytes.
std::string_view media_type(std::string_view name, std::initializer_list<std::string_view> endings);

// The same for a file of our own that a page loads. Its text is UTF-8.
std::string content_type(std::string_view name);

}  // namespace base
