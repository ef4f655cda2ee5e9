#pragma once

#include "base/http.h"

// When a server wants to be asked again. It says so in seconds or as a date; after an hour at the latest it
// is.
namespace base::http {

// What the header says: so many seconds from `now`, which is in epoch milliseconds.
std::optional<uint32_t> retry_after(std::string_view value, int64_t now);
std::optional<uint32_t> retry_after(const Response& response);

}  // namespace base::http
