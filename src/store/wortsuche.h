#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "base/unicode.h"

namespace tamrek_store {

/// What somebody typed to find an entry: each word has to stand in one of its fields, in any order.
/// "Berg, Anna" finds "Anna Berg", and "Berg Kranbau" her at her company.
class Wortsuche {
public:
  explicit Wortsuche(std::string_view text) {
    const std::string klein = base::collapse_space(base::replace_all(base::lower(text), ",", " "));
    for (const std::string_view wort : base::split(klein, ' '))
      if (!wort.empty()) worte_.emplace_back(wort);
  }

  bool trifft(std::initializer_list<std::string_view> felder) const {
    if (worte_.empty()) return true;
    std::string alles;
    for (const std::string_view feld : felder) alles += base::lower(feld) + '\n';
    return std::ranges::all_of(worte_, [&](const std::string& wort) { return alles.contains(wort); });
  }

private:
  std::vector<std::string> worte_;
};

}  // namespace tamrek_store
