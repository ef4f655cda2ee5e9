#pragma once

#include <string>
#include <string_view>
#include <vector>

// Whether a message says what a model makes of it. A model may count and reckon, so nothing is refused here:
// the user is told what to look at.
namespace tamrek_agent {

// The dates, times, amounts, weekdays and people in a German text that the message, in any language, doesn't
// name. `empfangen` is the day on which it came.
std::vector<std::string> unbelegt(std::string_view nachricht, std::string_view empfangen,
                                  std::string_view text);

// The numbers that either a message or its translation has, and not the other.
std::vector<std::string> anders_uebersetzt(std::string_view nachricht, std::string_view uebersetzung);

}  // namespace tamrek_agent
