#include "app/uebernahme.h"

#include <gmock/gmock.h>

#include "app/dto/mail.h"

using tamrek_app::AnhangDto;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

struct Uebernahme : testing::Test {
  tamrek_app::Uebernahmen tabelle;
  std::string anlegen(int64_t jetzt, const std::vector<AnhangDto>& anhaenge = {}) {
    return tabelle.anlegen({}, "n1", anhaenge, false, jetzt).value();
  }
};

TEST_F(Uebernahme, ForgottenOnesGiveTheirMemoryBack) {
  constexpr int64_t halber_tag = 12 * 3600 * 1000;
  const std::string alt = anlegen(0), juenger = anlegen(1);
  std::string letzte = anlegen(halber_tag);
  EXPECT_FALSE(tabelle.stand(alt));
  EXPECT_TRUE(tabelle.stand(juenger));
  for (int i = 0; i < 14; ++i) letzte = anlegen(halber_tag);
  EXPECT_TRUE(tabelle.stand(juenger));
  letzte = tabelle.aus_datei("a.docx", "", "neu", halber_tag).value();
  EXPECT_FALSE(tabelle.stand(juenger));
  EXPECT_EQ(tabelle.abholen(letzte).value().at(0).daten, "neu");
}

TEST_F(Uebernahme, WhatTheUserLeftOutDoesNotComeBack) {
  const std::string marke = anlegen(0, {{.id = "a", .name = "A"}, {.id = "b", .name = "B"}});
  EXPECT_EQ(tabelle.naechster_offener(marke).value()->id, "a");
  ASSERT_TRUE(tabelle.verwerfen(marke, "a"));
  ASSERT_TRUE(tabelle.eingetroffen(marke, "a", "text/plain", "zu spät"));
  EXPECT_THAT(tabelle.abholen(marke).error().text(), StartsWith("Ablage: „B“ wird noch geholt"));
  ASSERT_TRUE(tabelle.gescheitert(marke, "b", {"weg"}));
  ASSERT_TRUE(tabelle.verwerfen(marke, "b"));
  EXPECT_EQ(tabelle.erneut(marke), 0);
  EXPECT_THAT(tabelle.abholen(marke).value(), IsEmpty());

  // Not even when the whole list could not be had.
  ASSERT_TRUE(tabelle.liste_gescheitert(marke, {"kein Netz"}));
  EXPECT_FALSE(tabelle.abholen(marke));
  EXPECT_EQ(tabelle.erneut(marke), 1);
  EXPECT_TRUE(tabelle.auftrag(marke)->liste_fehlt);
  ASSERT_TRUE(tabelle.liste_gescheitert(marke, {"kein Netz"}));
  ASSERT_TRUE(tabelle.verwerfen(marke, ""));
  EXPECT_TRUE(tabelle.stand(marke)->sendbar);
}

}  // namespace
