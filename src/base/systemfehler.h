#pragma once

#include <string>
#include <system_error>

namespace base {

// Why the system refused something, in words for the user. Without a full stop: the caller's sentence goes on
// or ends with it.
std::string systemfehler(const std::error_code& fehler);
std::string systemfehler(int nummer);
std::string systemfehler();  // of the last call that set errno

}  // namespace base
