#include "store/versuche.h"
#include "hilfen.h"

namespace tamrek_store {
namespace {

using testing::ElementsAre;

struct Versuche : testing::Test {
  int64_t jetzt = 1'750'000'000'000;
  Store store = ok(Store::open_in_memory([this] { return jetzt; }));
  Versuch beginnen(const std::string& inhalt, const std::optional<std::string>& formular = {},
                   const char* konto = "anna") {
    return ok(versuch_beginnen(store, konto, inhalt, formular));
  }
};

TEST_F(Versuche, AFormIsTheSameWhateverItSaysUntilItsOutcomeIsKnown) {
  EXPECT_FALSE(beginnen("a", "eins").anlage.wiederholt);
  jetzt += 20 * 86'400'000LL;  // found again after the holidays
  const Versuch zweiter = beginnen("b", "eins");
  EXPECT_TRUE(zweiter.anlage.wiederholt);
  EXPECT_THAT(zweiter.inhalte, ElementsAre("a"));
  EXPECT_THAT(beginnen("b", "eins").inhalte, ElementsAre("a", "b"));
  ok(versuch_beenden(store, "eins"));
  EXPECT_FALSE(beginnen("b", "eins").anlage.wiederholt);
}

// Without a form nobody can tell for long whether the same is said again or meant as another.
TEST_F(Versuche, WhatSaysTheSameIsTheSameForAnHour) {
  const std::string marke = beginnen("a").anlage.marke;
  EXPECT_EQ(beginnen("a").anlage.marke, marke);
  EXPECT_NE(beginnen("b").anlage.marke, marke);
  EXPECT_NE(beginnen("a", {}, "bernd").anlage.marke, marke);
  jetzt += 2 * 3'600'000;
  EXPECT_NE(beginnen("a").anlage.marke, marke);
}

TEST_F(Versuche, AnotherAccountHearsOnceOfAnAttemptThatMayHaveGotThrough) {
  beginnen("a", "unklar");
  EXPECT_EQ(beginnen("a", "unklar", "bernd").woanders, "anna");
  EXPECT_FALSE(beginnen("a", "unklar", "bernd").anlage.wiederholt);
  beginnen("a", "abgelehnt");
  ok(versuch_abgelehnt(store, "abgelehnt"));
  EXPECT_EQ(beginnen("a", "abgelehnt", "bernd").woanders, std::nullopt);
}

}  // namespace
}  // namespace tamrek_store
