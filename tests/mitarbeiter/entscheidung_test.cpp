#include "mitarbeiter/entscheidung.h"

#include "mitarbeiter/gedaechtnis_umgebung.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::HasSubstr;

TEST_F(Gedaechtnis, AContradictionStaysOpenUntilTheUserDecides) {
  const int64_t budget = lernen({"Atlas", "atlas/budget", "Das Budget ist 5.000 Euro."});
  lernen({"Atlas", "atlas/budget", "Das Budget ist 7.000 Euro."});
  const auto offen = ok(fakten(speicher, hier));
  ASSERT_EQ(offen.size(), 2u);
  EXPECT_TRUE(offen[0].widerspruch && offen[1].widerspruch);
  const int64_t alt = offen[1].version, neu = offen[0].version;
  EXPECT_EQ(offen[0].aktuell, alt);
  EXPECT_EQ(ok(gedaechtnis_stand(speicher, hier, jetzt)).intelligenz.erinnerungen.at(0).offeneKonflikte, 1);

  const Entscheid wahl{.id = budget, .erwartet = alt, .revision = revision(), .version = neu};
  Entscheid veraltet = wahl;
  --veraltet.revision;
  EXPECT_THAT(fehler(erinnerung_entscheiden(speicher, hier, veraltet, jetzt)),
              HasSubstr("inzwischen geändert"));
  ok(erinnerung_entscheiden(speicher, hier, wahl, jetzt));
  const auto geklaert = ok(fakten(speicher, hier));
  ASSERT_EQ(geklaert.size(), 1u);
  EXPECT_EQ(geklaert[0].text, "Das Budget ist 7.000 Euro.");
  EXPECT_EQ(geklaert[0].nummer, 3);
  const auto verlauf = ok(erinnerung_verlauf(speicher, hier, budget));
  EXPECT_EQ(verlauf.versionen.at(0).quelle, "Vom Nutzer als gültig gewählt");
  EXPECT_EQ(verlauf.konflikte.at(0).status, "geklärt");

  ok(erinnerung_entscheiden(
      speicher, hier,
      {.id = budget, .erwartet = geklaert[0].version, .revision = revision(), .sperren = true}, jetzt));
  EXPECT_TRUE(ok(fakten(speicher, hier)).empty());
}

// The model's statements about one message, each with its fault.
TEST_F(Gedaechtnis, ABadStatementCostsItself) {
  const int64_t nachricht = sagen("Der  Liefertermin\nist Montag.");
  ok(speicher.auftrag(hier, Auftragsart::chat, {}, jetzt));
  const FaktVorschlag gut{.thema = "Lieferung",
                          .schluessel = "termin",
                          .text = "Montag",
                          .zitat = " Liefertermin ist Montag",
                          .sicherheit = 0.9};
  std::vector<FaktVorschlag> alle;
  const auto mit = [&](auto&& aendern) {
    alle.push_back(gut);
    alle.back().schluessel = "schlecht";
    aendern(alle.back());
  };
  mit([](auto& f) { f.zitat = "liefertermin ist Montag"; });
  mit([](auto& f) { f.thema = "Anderes"; });
  mit([](auto& f) { f.bestehend = 7; });
  mit([](auto& f) { f.sicherheit = 2; });
  mit([](auto& f) { f.sicherheit = 0.79; });
  alle.push_back(gut);
  ok(analyse_speichern(speicher, hier,
                       {.nachricht = nachricht, .arbeit = 1, .revision = revision(), .modell = "m"},
                       {{{"Lieferung", 0.9}}, alle}, jetzt));
  const auto gelernt = ok(fakten(speicher, hier));
  ASSERT_EQ(gelernt.size(), 1u);
  EXPECT_EQ(gelernt[0].zitat, "Liefertermin\nist Montag");
}

// The words of a sentence in another order, or without one of them, say something else.
TEST_F(Gedaechtnis, ASentenceIsRememberedAsItWasSaid) {
  const std::pair<const char*, const char*> faelle[] = {
      {"Rechnungen gehen nicht an Greta, sondern an Bernd.", "Rechnungen gehen an Greta"},
      {"Anna schuldet Bernd 500 Euro.", "Bernd schuldet Anna 500 Euro"},
      {"Zahlungen sind nur mit Freigabe erlaubt.", "Zahlungen sind erlaubt"},
      {"Das ist falsch: Rechnungen gehen an Greta.", "Rechnungen gehen an Greta"},
      {"Budget Atlas: 7.000 Euro", "Das Budget von Atlas ist 7.000 Euro"},
  };
  ok(speicher.auftrag(hier, Auftragsart::chat, {}, jetzt));
  for (const auto& [gesagt, gelesen] : faelle) {
    const int64_t nachricht = sagen(gesagt);
    ok(analyse_speichern(speicher, hier,
                         {.nachricht = nachricht, .arbeit = 1, .revision = revision(), .modell = "m"},
                         {.themen = {{"Büro", 0.9}},
                          .fakten = {{.thema = "Büro",
                                      .schluessel = "fakt" + std::to_string(nachricht),
                                      .text = gelesen,
                                      .zitat = gesagt,
                                      .sicherheit = 0.9}}},
                         jetzt));
    EXPECT_EQ(ok(fakten(speicher, hier)).at(0).text, gesagt);
  }
}

TEST_F(Gedaechtnis, WhatTheUserCorrectsGivesWayAndWhatHeHasExcludedStaysSo) {
  const auto geltende = [&] {
    std::vector<std::string> texte;
    for (const Fakt& jeder : ok(fakten(speicher, hier))) texte.push_back(jeder.text);
    return texte;
  };
  const int64_t budget = lernen({"Atlas", "budget", "Budget 5000"});
  ok(erinnerung_entscheiden(speicher, hier,
                            {.id = budget,
                             .erwartet = ok(fakten(speicher, hier)).at(0).version,
                             .revision = revision(),
                             .sperren = true},
                            jetzt));
  for (const bool korrektur : {false, true}) {
    lernen({"Atlas", "budget", "Budget 5000", korrektur});
    lernen({"Atlas", "budget", "Budget 6000", korrektur});
    EXPECT_THAT(geltende(), testing::IsEmpty());
  }
  const auto verlauf = ok(erinnerung_verlauf(speicher, hier, budget));
  ASSERT_EQ(verlauf.versionen.size(), 1u);
  ok(erinnerung_entscheiden(speicher, hier,
                            {.id = budget,
                             .erwartet = verlauf.versionen[0].version,
                             .revision = revision(),
                             .version = verlauf.versionen[0].version},
                            jetzt));
  EXPECT_THAT(geltende(), testing::ElementsAre("Budget 5000"));

  lernen({"Atlas", "budget", "Budget 8000"});  // contradicts, so the user has to decide …
  EXPECT_EQ(geltende().size(), 2u);
  lernen({"Atlas", "budget", "Budget 9000", true});  // … and does
  EXPECT_THAT(geltende(), testing::ElementsAre("Budget 9000"));
}

}  // namespace
}  // namespace tamrek::mitarbeiter
