#include "search/sprache.h"

#include <algorithm>
#include <array>
#include <string>

#include "search/worte.h"

namespace tamrek_search::lang {
namespace {

using namespace std::literals;

constexpr size_t max_worte = 400;

// Sorted, for the search.
template <size_t n>
consteval auto sortiert(std::array<std::string_view, n> worte) {
  std::ranges::sort(worte);
  return worte;
}
constexpr auto deutsch = sortiert(
    std::array{"der"sv,   "die"sv,   "das"sv,   "und"sv,          "ist"sv,    "nicht"sv, "mit"sv,  "für"sv,
               "auf"sv,   "von"sv,   "den"sv,   "dem"sv,          "ein"sv,    "eine"sv,  "sich"sv, "auch"sv,
               "wir"sv,   "sie"sv,   "ich"sv,   "zu"sv,           "im"sv,     "als"sv,   "aus"sv,  "bei"sv,
               "nach"sv,  "über"sv,  "wird"sv,  "werden"sv,       "haben"sv,  "hat"sv,   "sind"sv, "war"sv,
               "noch"sv,  "nur"sv,   "schon"sv, "wenn"sv,         "dass"sv,   "sehr"sv,  "kann"sv, "können"sv,
               "bitte"sv, "danke"sv, "grüße"sv, "freundlichen"sv, "geehrte"sv});
constexpr auto englisch = sortiert(
    std::array{"the"sv,  "and"sv,  "is"sv,    "not"sv,  "with"sv,  "for"sv,    "on"sv,     "of"sv,
               "a"sv,    "an"sv,   "you"sv,   "we"sv,   "they"sv,  "to"sv,     "in"sv,     "as"sv,
               "from"sv, "at"sv,   "by"sv,    "this"sv, "that"sv,  "are"sv,    "was"sv,    "have"sv,
               "has"sv,  "will"sv, "would"sv, "can"sv,  "could"sv, "please"sv, "thanks"sv, "regards"sv,
               "dear"sv, "best"sv, "it"sv,    "be"sv,   "your"sv});

}  // namespace

Sprache detect(std::string_view text) {
  int german = 0, english = 0;
  size_t worte = 0;
  jedes_wort(text, base::is_letter, [&](std::string_view wort) {
    const std::string klein = base::lower(wort);
    german += std::ranges::binary_search(deutsch, klein);
    english += std::ranges::binary_search(englisch, klein);
    return ++worte < max_worte;
  });
  return english > german ? Sprache::Englisch : Sprache::Deutsch;
}

}  // namespace tamrek_search::lang
