#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tamrek_agent {

enum class Zahlenwahl {
  alle,
  auch_worte,  // "drei" and the like, too
  angaben,     // dates, times, amounts and what is large, but not "3 Fragen": whoever sums up counts
};

// The numbers of `text` that `quelle` does not have, as they are written, each once. What counts is the
// value: "14:00" is 14, "03.02." is "3. Februar", "20.000" is "20 Tausend", and "zwei" is 2. Another month
// counts as such a number, too. Of a numbered list the numbers don't count.
std::vector<std::string_view> fremde_zahlen(std::string_view quelle, std::string_view text, size_t hoechstens,
                                            Zahlenwahl wahl = Zahlenwahl::alle);

}  // namespace tamrek_agent
