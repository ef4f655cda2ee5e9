#pragma once

#include <expected>
#include <string>

namespace base {

// What an operation gives, or why it failed: a sentence for the user, where nobody needs to know more. Where
// a layer has an error of its own (its fehler.h), its `Result<T>` fails with that one.
template <class T, class E = std::string>
using Result = std::expected<T, E>;

}  // namespace base
