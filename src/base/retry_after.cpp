#include "base/retry_after.h"

#include <algorithm>

#include "base/unicode.h"
#include "base/zeit.h"

namespace base::http {

// By a wrong clock, here or there, a date may lie years ahead.
constexpr int64_t longest = 3600;

std::optional<uint32_t> retry_after(std::string_view value, int64_t now) {
  if (const auto seconds = parse_u32(trim(value))) return std::min<uint32_t>(*seconds, longest);
  const auto then = parse_date(value);
  if (!then) return std::nullopt;
  return static_cast<uint32_t>(std::clamp<int64_t>((*then - now + 999) / 1000, 0, longest));
}

std::optional<uint32_t> retry_after(const Response& response) {
  const auto value = response.header("Retry-After");
  if (!value) return std::nullopt;
  // By the server's own clock: this computer's may be wrong.
  return retry_after(*value, response.date().value_or(tamrek::now_ms()));
}

}  // namespace base::http
