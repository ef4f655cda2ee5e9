#include "mitarbeiter/entscheidung.h"

#include "mitarbeiter/gedaechtnis_umgebung.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::HasSubstr;

TEST_F(Gedaechtnis, AContradictionStaysOpenUntilTheUserDecides) {
  const int64_t budget = lernen({"Atlas", "atlas/budget", "Das Budget ist 5.000 Euro."});
  lernen({"Atlas", "atlas/budget", "Das Budget ist 7.000 Euro."});
  const auto offen = ok(fakten(speicher));
  ASSERT_EQ(offen.size(), 2u);
  EXPECT_TRUE(offen[0].widerspruch && offen[1].widerspruch);
  const int64_t alt = offen[1].version, neu = offen[0].version;
  EXPECT_EQ(offen[0].aktuell, alt);
  EXPECT_EQ(ok(gedaechtnis_stand(speicher, jetzt)).intelligenz.erinnerungen.at(0).offeneKonflikte, 1);

  const Entscheid wahl{.id = budget, .erwartet = alt, .revision = revision(), .version = neu};
  Entscheid veraltet = wahl;
  --veraltet.revision;
  EXPECT_THAT(fehler(erinnerung_entscheiden(speicher, veraltet, jetzt)), HasSubstr("inzwischen geändert"));
  ok(erinnerung_entscheiden(speicher, wahl, jetzt));
  const auto geklaert = ok(fakten(speicher));
  ASSERT_EQ(geklaert.size(), 1u);
  EXPECT_EQ(geklaert[0].text, "Das Budget ist 7.000 Euro.");
  EXPECT_EQ(geklaert[0].nummer, 3);
  const auto verlauf = ok(erinnerung_verlauf(speicher, budget));
  EXPECT_EQ(verlauf.versionen.at(0).quelle, "Vom Nutzer als gültig gewählt");
  EXPECT_EQ(verlauf.konflikte.at(0).status, "geklärt");

  ok(erinnerung_entscheiden(
      speicher, {.id = budget, .erwartet = geklaert[0].version, .revision = revision(), .sperren = true},
      jetzt));
  EXPECT_TRUE(ok(fakten(speicher)).empty());
}

TEST_F(Gedaechtnis, NothingIsKeptOfAnAnalysisWithOneBadStatement) {
  const int64_t nachricht = sagen("Der Liefertermin ist Montag.");
  ok(speicher.auftrag("chat", Json::object(), jetzt));
  const Analyseherkunft herkunft{.nachricht = nachricht, .arbeit = 1, .revision = revision(), .modell = "m"};
  const FaktVorschlag gut{.thema = "Lieferung",
                          .schluessel = "termin",
                          .text = "Montag",
                          .zitat = "Liefertermin ist Montag",
                          .sicherheit = 0.9};
  const auto mit = [&](auto&& aendern) {
    FaktVorschlag schlecht = gut;
    schlecht.schluessel = "anderer";
    aendern(schlecht);
    return fehler(
        analyse_speichern(speicher, herkunft, {{{"Lieferung", 0.9}}, {gut, std::move(schlecht)}}, jetzt));
  };
  EXPECT_THAT(mit([](auto& f) { f.zitat = "liefertermin ist Montag"; }), HasSubstr("Originalbeleg"));
  EXPECT_THAT(mit([](auto& f) { f.thema = "Anderes"; }), HasSubstr("ohne sicheres Thema"));
  EXPECT_THAT(mit([](auto& f) { f.bestehend = 7; }), HasSubstr("außerhalb der geprüften Auswahl"));
  EXPECT_THAT(mit([](auto& f) { f.sicherheit = 2; }), HasSubstr("Ungültige Sicherheit"));
  EXPECT_TRUE(ok(fakten(speicher)).empty());
  EXPECT_TRUE(ok(faeden(speicher)).empty());
  EXPECT_EQ(mit([](auto& f) { f.sicherheit = 0.79; }), "");
  EXPECT_EQ(ok(fakten(speicher)).size(), 1u);
}

}  // namespace
}  // namespace tamrek::mitarbeiter
