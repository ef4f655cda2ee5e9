#include "mitarbeiter/worte.h"

#include <gtest/gtest.h>

namespace tamrek::mitarbeiter {
namespace {

TEST(Worte, ATextIsCoveredByWhatWasSaidAndNotByAWordInIt) {
  const std::tuple<const char*, const char*, bool> faelle[] = {
      {"Das Budget von Atlas beträgt 5.000 Euro", "Atlas hat ein Budget von 5.000 Euro.", true},
      {"Rechnungen an Müller", "Die Rechnung geht an Müller", true},
      {"Die Hausbank hat neue Kontodaten", "Wann hat die Hausbank offen", false},
      {"Konto", "Kontosperre", false},
      {"Das Budget ist 50.000 Euro", "Das Budget ist 5.000 Euro", false},
      {"Rechnungen an Müller zahlen", "Rechnungen nicht an Müller zahlen", false},
      {"Der Termin ist am 5. Mai", "Der Termin ist nicht am 3., sondern am 5. Mai", true},
  };
  for (const auto& [text, gesagtes, erwartet] : faelle) EXPECT_EQ(gedeckt(text, gesagtes), erwartet) << text;
}

TEST(Worte, AQuotationStandsInASentenceThatStatesSomething) {
  const std::tuple<const char*, const char*, std::optional<std::string>> faelle[] = {
      {"Danke! Es sind 5.000 Euro. Passt das?", "5.000", "Es sind 5.000 Euro."},
      {"Wir treffen uns am 3. Mai um zehn", "Mai", "Wir treffen uns am 3. Mai um zehn"},
      {"Danke. Wann hat die Hausbank offen?", "Hausbank", std::nullopt},
      {"Hat sie am 3. Mai offen?", "am 3", std::nullopt},
      {"Budget: 7\nFrist: Mai", "Mai", "Frist: Mai"},
      {"Kein Wort davon", "Bank", std::nullopt},
  };
  for (const auto& [nachricht, zitat, satz] : faelle)
    EXPECT_EQ(aussage_mit(nachricht, zitat), satz) << nachricht;
}

}  // namespace
}  // namespace tamrek::mitarbeiter
