#include "search/nummernbuch.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace tamrek_search {
namespace {

// Entries come and go for long, among them keys that share all but their ends and numbers that share their
// last 32 bits.
TEST(Nummernbuch, KnowsWhatIsInItAfterManyChanges) {
  std::mt19937 zufall(7);
  Nummernbuch buch;
  std::map<uint64_t, std::string> erwartet;
  for (int schritt = 0; schritt < 20'000; ++schritt) {
    const uint64_t nummer = zufall() % 700 | uint64_t{zufall() % 2} << 32;
    if (erwartet.erase(nummer)) {
      buch.streichen(nummer);
    } else {
      const std::string key =
          std::string(nummer % 3, 'k') + "onto@nordlicht.example/" + std::to_string(nummer);
      buch.eintragen(nummer, key);
      erwartet[nummer] = key;
    }
  }
  ASSERT_GT(erwartet.size(), 500u);
  ASSERT_EQ(buch.groesse(), erwartet.size());
  for (uint64_t nummer = 0; nummer < 700; ++nummer)
    for (const uint64_t diese : {nummer, nummer | uint64_t{1} << 32}) {
      const auto da = erwartet.find(diese);
      ASSERT_EQ(buch.key(diese), da == erwartet.end() ? std::nullopt : std::optional(da->second));
      if (da != erwartet.end()) {
        ASSERT_EQ(buch.nummer(da->second), diese);
      }
    }
  EXPECT_EQ(buch.nummer("onto@nordlicht.example/none"), std::nullopt);
  const auto paare = buch.paare();
  EXPECT_EQ((std::map<uint64_t, std::string>(paare.begin(), paare.end())), erwartet);
}

TEST(Markenmenge, HoldsEachMarkOnce) {
  std::mt19937_64 zufall(7);
  Markenmenge menge;
  EXPECT_FALSE(menge.contains(0));
  std::vector<uint64_t> marken = {0, UINT64_MAX};
  for (int i = 0; i < 5'000; ++i) marken.push_back(zufall());
  for (int runde = 0; runde < 2; ++runde)
    for (const uint64_t marke : marken) menge.insert(marke);
  EXPECT_EQ(menge.size(), marken.size());
  for (size_t i = 0; i < marken.size(); i += 2) menge.erase(marken[i]);
  for (size_t i = 0; i < marken.size(); ++i) ASSERT_EQ(menge.contains(marken[i]), i % 2 == 1);
  EXPECT_EQ(menge.size(), marken.size() / 2);
}

}  // namespace
}  // namespace tamrek_search
