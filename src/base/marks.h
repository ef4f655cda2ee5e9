#pragma once

#include <string>
#include <string_view>

namespace base {

// Lower-cased and without marks, as people type names: "Ayşe Groß" is "ayse gross", "Jürgen" is "jurgen".
std::string without_marks(std::string_view text);

}  // namespace base
