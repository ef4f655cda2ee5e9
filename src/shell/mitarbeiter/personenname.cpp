#include "shell/mitarbeiter/personenname.h"

#include <unicode/normalizer2.h>
#include <unicode/uspoof.h>

#include <algorithm>
#include <utility>

#include "base/unicode.h"

namespace tamrek::mitarbeiter {

namespace {

icu::UnicodeString ohne_umlaute(icu::UnicodeString text) {
  for (const auto& [umlaut, zwei] : {std::pair(u"ä", u"ae"), {u"ö", u"oe"}, {u"ü", u"ue"}})
    text.findAndReplace(umlaut, zwei);
  return text;
}

// The same for texts that look the same.
std::string aussehen(std::string_view text) {
  UErrorCode fehler = U_ZERO_ERROR;
  static USpoofChecker* const aehnlichkeit = [] {
    UErrorCode gescheitert = U_ZERO_ERROR;
    return uspoof_open(&gescheitert);
  }();
  const auto* faltung = icu::Normalizer2::getNFKCCasefoldInstance(fehler);
  if (U_FAILURE(fehler) || !aehnlichkeit) return base::lower(text);
  const icu::UnicodeString gefaltet = ohne_umlaute(faltung->normalize(
      icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())}), fehler));
  icu::UnicodeString ergebnis;
  uspoof_getSkeletonUnicodeString(aehnlichkeit, 0, gefaltet, ergebnis, &fehler);
  std::string utf8;
  return U_SUCCESS(fehler) ? ergebnis.toUTF8String(utf8) : base::lower(text);
}

}  // namespace

Personenname::Personenname(std::string_view name) {
  const std::string gerafft = base::collapse_space(aussehen(base::replace_all(name, ",", " ")));
  for (const std::string_view wort : base::split(gerafft, ' '))
    if (!wort.empty()) worte_.emplace_back(wort);
  std::ranges::sort(worte_);
}

bool Personenname::gilt_als(const Personenname& bekannter) const {
  return worte_ == bekannter.worte_ ||
         (bekannter.worte_.size() > 1 && std::ranges::includes(worte_, bekannter.worte_));
}

}  // namespace tamrek::mitarbeiter
