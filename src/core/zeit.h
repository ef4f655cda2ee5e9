#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Times as text, in UTC and without a time-zone database.
namespace tamrek_core::zeit {

inline constexpr int64_t tag_ms = 86'400'000;

// Whether the year has four digits, on every clock of the world: no provider can be told of another one.
constexpr bool im_kalender(int64_t ms) {
  return ms >= -62'167'132'800'000 && ms <= 253'402'214'400'000;
}
inline constexpr std::string_view ungueltig = "Dieser Zeitpunkt ist ungültig.";

std::string iso_aus_zeit(int64_t ms);                           // "YYYY-MM-DDTHH:MM:SSZ"
std::optional<int64_t> wanduhr_aus_iso(std::string_view text);  // the first 19 characters, taken as UTC
std::optional<int64_t> zeit_aus_iso(std::string_view text);     // with fraction and a required zone
std::string rfc2822_aus_zeit(int64_t ms);                       // "Thu, 01 Jan 1970 00:00:00 +0000"

}  // namespace tamrek_core::zeit
