#include "app/leser/einstellungen.h"
#include "app/dto/ablage.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/konto.h"
#include "app/leser/ablage.h"
#include "app/leser/adressen.h"
#include "app/leser/mail.h"
#include "leser/hilfen.h"
#include "store/ablage.h"
#include "store/adressen.h"
#include "store/aufgaben.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/notizen.h"

using namespace tamrek_app;
using testing::Pair;

TEST_F(LeserTest, NotificationsOfOneMailboxAndOfAll) {
  EXPECT_TRUE(ok(meldungen_fuer(leser, ich)));
  ok(meldungen_setzen(leser, false));
  EXPECT_FALSE(ok(meldungen_fuer(leser, ich)));
  EXPECT_TRUE(ok(meldungen_postfaecher(leser)).at(0).an);
  ok(meldungen_setzen(leser, true));
  ok(meldungen_fuer_setzen(leser, ich, false));
  EXPECT_FALSE(ok(meldungen_fuer(leser, ich)));
  EXPECT_FALSE(ok(meldungen_postfaecher(leser)).at(0).an);
}

TEST_F(LeserTest, CalendarColours) {
  ok(kalender_farbe_setzen(leser, " a ", " #AbCdEf "));
  ok(kalender_farbe_setzen(leser, "b", "#000000"));
  EXPECT_THAT(ok(kalender_farben(leser)), ElementsAre(Pair("a", "#abcdef"), Pair("b", "#000000")));
  EXPECT_EQ(klage(kalender_farbe_setzen(leser, "a", " #abc ")), "„#abc“ ist keine Farbe der Form #rrggbb.");
  EXPECT_EQ(klage(kalender_farbe_setzen(leser, " ", "#000000")), "Kein Kalender genannt.");
  ok(kalender_farbe_setzen(leser, " a", std::nullopt));
  EXPECT_THAT(ok(kalender_farben(leser)), ElementsAre(Pair("b", "#000000")));
  ok(set_meta(store, "kalender_farben", "kaputt"));
  EXPECT_THAT(ok(kalender_farben(leser)), IsEmpty());
}

TEST_F(LeserTest, CategoriesWithAChosenOrADerivedColour) {
  auto message = nachricht("1", 1);
  message.kategorien = {"abc", "Projekt"};
  ok(upsert_message(store, message));
  ok(kategorie_farbe_setzen(leser, " Projekt ", "rot"));
  EXPECT_EQ(base::to_json(ok(kategorie_farben(leser))),
            R"([{"name":"Projekt","farbe":"rot","gewaehlt":true},)"
            R"({"name":"abc","farbe":"#d97fb8","gewaehlt":false}])");
  EXPECT_EQ(klage(kategorie_farbe_setzen(leser, " ", "rot")), "Ablage: Eine Kategorie braucht einen Namen.");
  ok(kategorie_vergessen(leser, "Projekt"));
  EXPECT_EQ(base::to_json(ok(kategorie_farben(leser))),
            R"([{"name":"abc","farbe":"#d97fb8","gewaehlt":false}])");
}

TEST_F(LeserTest, FavouritesHaveLimits) {
  const std::string lang(400, 'x');
  ok(favoriten_reihe_setzen(leser, std::vector<std::string>(200, lang)));
  EXPECT_EQ(klage(favoriten_reihe_setzen(leser, std::vector<std::string>(201))),
            "Ablage: Mehr als 200 Favoriten sind keine Favoriten mehr.");
  EXPECT_EQ(klage(favoriten_reihe_setzen(leser, {lang + "x"})), "Ablage: Eine Ordnerkennung ist zu lang.");
  EXPECT_EQ(ok(favoriten_reihe(leser)).size(), 200u);
  ok(set_meta(store, "favoriten_reihe", "{}"));
  EXPECT_THAT(ok(favoriten_reihe(leser)), IsEmpty());
}

TEST_F(LeserTest, RetentionHoldsForAllMailboxes) {
  constexpr int64_t tag = 86'400'000, jetzt = 1000 * tag;
  ok(set_konto_wert(store, ich, "eas_haupt", ich));
  for (const char* konto : {"geteilt", "anderes"}) ok(ensure_account(store, konto, konto));
  ok(set_konto_wert(store, "geteilt", "eas_haupt", ich));
  for (const char* konto : {ich, "geteilt", "anderes"})
    for (const int alter : {5, 40, 100})
      ok(upsert_message(store, {.id = std::to_string(alter),
                                .account = konto,
                                .folder = "f",
                                .received_at = jetzt - alter * tag}));
  EXPECT_EQ(ok(kuerzeste_aufbewahrung(leser)), 0u);
  EXPECT_EQ(ok(aufbewahrung_loescht(leser, 30, jetzt)), 6u);

  ok(set_konto_wert(store, "anderes", "aufbewahrung_tage", "30"));
  EXPECT_EQ(ok(kuerzeste_aufbewahrung(leser)), 30u);
  EXPECT_EQ(ok(aufbewahrung_loescht(leser, 90, jetzt)), 2u) << "longer for one, shorter for the others";
  EXPECT_EQ(ok(aufbewahrung_loescht(leser, 0, jetzt)), 0u);

  ok(set_aufbewahrung(leser, 90));
  for (const char* konto : {ich, "geteilt", "anderes"}) EXPECT_EQ(ok(aufbewahrung(store, konto)), 90u);
  EXPECT_EQ(ok(aufbewahrung_loescht(leser, 90, jetzt)), 0u);
}

TEST_F(LeserTest, AContactKnowsWhoItIs) {
  tamrek_core::Contact eva{.id = "k", .account = ich, .collection = "", .display_name = "Eva"};
  eva.emails = {"ohne Adresse", "zweite@firma.de", "Eva@Firma.de", "  ICH@firma.de "};
  ok(kontakt_merken(store, eva));
  ok(anrede_setzen(leser, {}, "Eva <EVA@firma.de>", tamrek_store::Anrede::du, 1));

  for (const auto& kontakt :
       {ok(kontakte(leser, {}, {})).at(0), ok(kontakt_zu_adresse(leser, {}, "eva@firma.de")).value(),
        ok(kontakte_suchen(leser, {}, "EV", {}, 5)).at(0)}) {
    EXPECT_EQ(kontakt.anrede, "du");
    EXPECT_TRUE(kontakt.anredeGesetzt);
    EXPECT_TRUE(kontakt.binIch);
  }
  EXPECT_THAT(ok(kontakte(leser, "", {})), IsEmpty());
}

TEST_F(LeserTest, TheDefaultFolderCountsWhatLiesInNone) {
  ok(sammelordner_merken(store, tamrek_store::Sammlung::notizen, {"std", ich, "Notizen", true}));
  ok(sammelordner_merken(store, tamrek_store::Sammlung::notizen, {"b", ich, "Anderes", false}));
  for (const char* ordner : {"std", "", "", "b"}) {
    static int nummer = 0;
    ok(notiz_merken(store, {.id = "n1f-" + std::to_string(++nummer), .account = ich, .collection = ordner}));
  }
  ok(notizordner_rang(leser, {}, {"std", "unbekannt", "b"}));
  const auto ordner = ok(notizordner(leser, {}));
  EXPECT_THAT(tamrek_store::ids(ordner), ElementsAre("std", "b"));
  EXPECT_EQ(ordner[0].anzahl, 3u);
  EXPECT_EQ(ordner[1].anzahl, 1u);
  EXPECT_TRUE(ok(notizen(leser, {}, 1)).at(0).nurHier);
}

TEST_F(LeserTest, EntriesOfTheOffice) {
  ok(aufgabe_merken(store, {.id = "a", .account = ich, .title = "Angebot"}));
  EXPECT_EQ(ok(buero_objekt(leser, {}, "aufgaben.lesen", "a")),
            *base::Json::parse(
                R"({"id":"a","account":"ich@firma.de","title":"Angebot","due_at":null,"completed":false,)"
                R"("source_message":null,"collection":"","extensions":{}})"));
  EXPECT_EQ(ok(buero_objekt(leser, {}, "kontakte.lesen", "a")).write(), "null");
  EXPECT_EQ(klage(buero_objekt(leser, {}, "Aufgaben.lesen", "a")), "Unbekannte Büroobjektart.");
}

TEST_F(LeserTest, WhoWritesComesLastAmongTheRecipients) {
  for (const char* an : {ich, ich, "ida@firma.de"}) ok(gesendet_vermerken(store, {{.email = an}}, 1));
  const auto bekannte = ok(adressen(store));
  ASSERT_EQ(bekannte.size(), 2u);
  EXPECT_EQ(bekannte[0].email, "ida@firma.de");
}

TEST_F(LeserTest, ASalutationFoundInMailNeverOverrulesTheUser) {
  const auto mail = [&](const char* id, int64_t wann, const char* text) {
    auto message = nachricht(id, wann);
    message.body_text = text;
    ok(upsert_message(store, message));
    return ok(anrede_erschliessen(leser, {}, id, 100));
  };
  using tamrek_store::Anrede;
  const char *du = "Hallo Ich,\nkannst du das? Danke dir!",
             *sie = "Sehr geehrter Herr Ich,\nich danke Ihnen.";
  EXPECT_EQ(mail("1", 10, du), Anrede::du);
  EXPECT_EQ(mail("2", 9, sie), std::nullopt);  // older than what is known
  EXPECT_EQ(mail("3", 11, sie), Anrede::sie);
  EXPECT_EQ(mail("4", 12, "Hallo"), std::nullopt);
  ok(anrede_setzen(leser, {}, "eva@firma.de", Anrede::du, 5));
  EXPECT_EQ(mail("5", 13, sie), std::nullopt);
  EXPECT_EQ(ok(anrede(leser, {}, "eva@firma.de"))->anrede, Anrede::du);
}
