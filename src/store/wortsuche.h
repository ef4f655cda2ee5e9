#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/marks.h"
#include "base/unicode.h"

namespace tamrek_store {

/// What somebody typed to find an entry: each word has to stand in one of its fields, in any order.
/// "Berg, Anna" finds "Anna Berg", and "Berg Kranbau" her at her company. "Jürgen" is found as "jurgen" and
/// as "juergen", and finds both.
class Wortsuche {
public:
  explicit Wortsuche(std::string_view text) {
    const std::string gerafft = base::collapse_space(base::replace_all(text, ",", " "));
    for (const std::string_view wort : base::split(gerafft, ' '))
      if (!wort.empty()) worte_.emplace_back(wort);
  }

  bool trifft(std::initializer_list<std::string_view> felder) const {
    if (worte_.empty()) return true;
    std::string alles;
    for (const std::string_view feld : felder) (alles += feld) += '\n';
    const Schreibweisen hier(alles);
    return std::ranges::all_of(worte_, [&](const Schreibweisen& wort) {
      return hier.kurz.contains(wort.kurz) || hier.lang.contains(wort.lang);
    });
  }

private:
  struct Schreibweisen {
    explicit Schreibweisen(std::string_view text) : kurz(base::without_marks(text)) {
      lang = base::lower(text);
      for (const auto& [umlaut, zwei] : {std::pair("ä", "ae"), {"ö", "oe"}, {"ü", "ue"}})
        lang = base::replace_all(lang, umlaut, zwei);
      lang = base::without_marks(lang);
    }
    std::string kurz, lang;
  };
  std::vector<Schreibweisen> worte_;
};

}  // namespace tamrek_store
