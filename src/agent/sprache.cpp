#include "agent/sprache.h"

#include <algorithm>
#include <array>
#include <unordered_map>

#include "agent/worte.h"

namespace tamrek_agent::vorpruefung {

namespace {

constexpr std::array<std::string_view, 5> sprachen = {"de", "en", "fr", "es", "it"};

constexpr std::array<std::string_view, 5> haeufige_worte = {
    "der die das den dem ein eine einen einem und oder aber ist sind nicht mit sich auch noch nur mehr wenn "
    "weil "
    "dass für von vom zum zur über bitte sehr ihre ihnen ich wir wird werden wurde haben hat kann können "
    "muss",
    "the and is are of to that this these have has had with for you your our we it not be been from will "
    "would "
    "could should please there they about but",
    "le les du et est une pour dans nous vous votre avec sur pas ne ce cette sont être mais aussi très elle "
    "ils "
    "je au aux leur",
    "el los las y para con por que del pero está están también muy es su sus esta esto como usted",
    "il lo gli che di dei della delle sono per non questo questa anche molto alla nel ma ci è"};

const std::unordered_map<std::string_view, size_t>& sprache_je_wort() {
  static const auto verzeichnis = [] {
    std::unordered_map<std::string_view, size_t> verzeichnis;
    for (size_t i = 0; i < sprachen.size(); ++i)
      for (const std::string_view wort : base::split(haeufige_worte[i], ' ')) verzeichnis.emplace(wort, i);
    return verzeichnis;
  }();
  return verzeichnis;
}

}  // namespace

std::optional<std::string_view> sprache(std::string_view text, std::string_view ausser) {
  if (base::char_count(base::trim(text)) < 40) return std::nullopt;
  std::array<size_t, sprachen.size()> anzahl{};
  const std::string klein = base::lower(text);
  for (const std::string_view wort : worte(klein, base::is_letter)) {
    const auto gefunden = sprache_je_wort().find(wort);
    if (gefunden != sprache_je_wort().end() && wort != ausser) ++anzahl[gefunden->second];
  }
  const auto meiste = std::ranges::max_element(anzahl);
  if (*meiste == 0 || std::ranges::count(anzahl, *meiste) > 1) return std::nullopt;
  return sprachen[static_cast<size_t>(meiste - anzahl.begin())];
}

}  // namespace tamrek_agent::vorpruefung
