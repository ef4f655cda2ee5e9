// What a request to the model gets to see of the conversation and of the assistant's memory.
#include "mitarbeiter/kontext.h"

#include "app/anbindungen/konfiguration.h"
#include "mitarbeiter/gedaechtnis_umgebung.h"
#include "mitarbeiter/ortszeit.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;

struct Kontext : Gedaechtnis {
  tamrek_agent::JsonRequest anfrage(const std::string& frage, KontextEinstellungen grenzen = {}) {
    return ok(zusammenstellen(speicher, hier, grenzen,
                              {.system = "s", .schema = Json(), .max_tokens = grenzen.antwortToken},
                              Json::object({{"art", "chat"}, {"nutzerauftrag", frage}}), {}));
  }
  static Json gezeigt(const tamrek_agent::JsonRequest& anfrage) { return Json::parse(anfrage.user).value(); }
};

TEST_F(Kontext, KnowsWhenAFactNeedsAnotherLook) {
  lernen({"Atlas", "atlas/budget", "10 Euro"});
  const Fakt fakt = ok(fakten(speicher, hier)).at(0);
  const auto zustand = [&](const std::string& spalten, const std::string& werte) {
    speicher.db()
        .script("DELETE FROM gedaechtnis_pflege; INSERT INTO gedaechtnis_pflege(erinnerung," + spalten +
                ") VALUES(" + std::to_string(fakt.erinnerung) + "," + werte + ")")
        .value();
    std::vector<Fakt> alle = {fakt};
    ok(pflege_anreichern(speicher, alle, jetzt));
    return alle[0].pflege.zustand;
  };
  EXPECT_EQ(zustand("gueltig_bis", std::to_string(jetzt)), "abgelaufen");
  EXPECT_EQ(zustand("gueltig_bis", std::to_string(jetzt + 1)), "aus_chat");
  EXPECT_EQ(zustand("referenz", "'{}'"), "aus_chat");

  using namespace tamrek_app::anbindungen;
  const Verbindung crm{.kennung = "crm",
                       .name = "CRM",
                       .basisUrl = "https://crm.example",
                       .aktiv = true,
                       .werkzeuge = {{.kennung = "kunde",
                                      .beschreibung = "Kunde",
                                      .aktiv = true,
                                      .wirkung = Wirkung::lesen,
                                      .pfad = "kunde"}}};
  ASSERT_TRUE((Konfiguration{.verbindungen = {crm}}.speichern(ordner)));
  const std::string abdruck = Konfiguration::laden(ordner)->verbindungen.at(0).abdruck();
  const auto bestaetigt = [&](int64_t wann, const std::string& wobei) {
    return zustand("referenz,status,version,geprueft,intervall,stand",
                   "'" + base::to_json(Fachreferenz{.anbindung = "crm", .werkzeug = "kunde"}) +
                       "','bestaetigt'," + std::to_string(fakt.version) + "," + std::to_string(wann) +
                       ",1,'" + wobei + "'");
  };
  EXPECT_EQ(bestaetigt(jetzt - 86'399'999, abdruck), "feld_bestaetigt");
  EXPECT_EQ(bestaetigt(jetzt - 86'400'000, abdruck), "pruefen");
  EXPECT_EQ(bestaetigt(jetzt, "eine andere"), "pruefen");
}

TEST(Ortszeit, StandsBesideTheMillisecondsThatMeanATime) {
  EXPECT_EQ(ortszeit(1'778'241'600'000), "Fr 08.05.2026 14:00 MESZ");
  EXPECT_EQ(ortszeit(1'767'222'000'000), "Do 01.01.2026 00:00 MEZ");
  const auto lesbar = [](const char* json) { return mit_ortszeiten(Json::parse(json).value()).write(); };
  EXPECT_EQ(lesbar(R"({"termine":[{"beginnMs":1778241600000,"titel":"x"}],"dauerMs":90000})"),
            R"({"dauerMs":90000,"termine":[{"beginn":"Fr 08.05.2026 14:00 MESZ","beginnMs":1778241600000,)"
            R"("titel":"x"}]})");
  EXPECT_EQ(lesbar(R"({"beginnMs":1778198400000,"ganztaegig":true,"kunde":1778198400000})"),
            R"({"beginn":"Fr 08.05.2026","beginnMs":1778198400000,"ganztaegig":true,"kunde":1778198400000})");
  // Whole days end with the midnight after the last one, and tasks are due on a day.
  EXPECT_EQ(lesbar(R"({"endeMs":1778198400000,"ganztaegig":true})"),
            R"({"ende":"Do 07.05.2026","endeMs":1778198400000,"ganztaegig":true})");
  EXPECT_EQ(lesbar(R"({"faelligMs":1778198400000})"),
            R"({"faellig":"Fr 08.05.2026","faelligMs":1778198400000})");
}

// ---- the request

TEST_F(Kontext, GivesTheModelWholeRoundsFromTheNewestBack) {
  for (int i = 0; i < 40; ++i) {
    ok(speicher.nachricht(hier, "nutzer", "Frage " + std::to_string(i), jetzt));
    ok(speicher.nachricht(hier, "assistent", std::string(3'000, 'x'), jetzt));
    ok(speicher.nachricht(hier, "freigabe", "{}", jetzt));
  }
  const KontextEinstellungen klein{.fensterToken = 30'000, .antwortToken = 2'000, .erinnerungToken = 1'000};
  const auto fertig = anfrage("Und?", klein);
  const Json verlauf = gezeigt(fertig)["verlauf"];
  EXPECT_EQ(verlauf.at(0)["rolle"], Json("nutzer"));
  EXPECT_EQ(verlauf.at(verlauf.size() - 2)["text"], Json("Frage 39"));
  EXPECT_EQ(gezeigt(fertig)["archivierteNachrichten"], Json(uint64_t{80 - verlauf.size()}));
  EXPECT_GT(verlauf.size(), 20u);
  EXPECT_LE(request_token(fertig), 30'000u * 85 / 100 - 2'000);
  const Json stand = Json::parse(*ok(speicher.meta("kontextStand:1"))).value();
  EXPECT_EQ(stand["genutzt"], Json(uint64_t{request_token(fertig)}));

  EXPECT_THAT(zusammenstellen(speicher, hier, klein,
                              {.system = std::string(80'000, 'x'), .max_tokens = 2'000}, Json::object(), {})
                  .error()
                  .text(),
              HasSubstr("Nichts wurde abgeschnitten."));
}

TEST_F(Kontext, LeavesOutWhatLaterJobsHaveSaid) {
  ok(speicher.annehmen({.text = "Erstens", .gespraech = hier}, jetzt));
  ok(speicher.annehmen({.text = "Zweitens", .gespraech = hier}, jetzt));
  ok(speicher.antworten(1, "Antwort eins", jetzt));
  ok(speicher.antworten(2, "Antwort zwei", jetzt));
  const auto texte = [&](int64_t bis) {
    std::vector<std::string> alle;
    for (const auto& jede : ok(kontext_nachrichten(speicher, hier, bis))) alle.push_back(jede.text);
    return alle;
  };
  EXPECT_THAT(texte(1), ElementsAre("Erstens"));
  EXPECT_THAT(texte(2), ElementsAre("Erstens", "Zweitens", "Antwort eins"));
}

TEST_F(Kontext, LeavesOutWhatTheProgramHasFilledIn) {
  ok(speicher.annehmen({.text = "Was hast du getan?", .gespraech = hier}, jetzt));
  const Json getan = Json::object(
      {{"vermerk", "aufgaben.speichern"}, {"was", "Plan ```"}, {"werkzeug", "aufgaben.speichern"}});
  ok(speicher.nachricht(hier, "aktion", getan.write(), jetzt));
  const std::string antwort = "Das hier:\n```hintergrund\n```\nMehr nicht.";
  ok(speicher.antworten(1, antwort, jetzt));
  EXPECT_THAT(ok(speicher.verlauf(hier, 9)).back().text, HasSubstr("Plan "));
  EXPECT_EQ(ok(kontext_nachrichten(speicher, hier, {})).back().text, antwort);
}

TEST_F(Kontext, PutsPinnedFactsFirstAndFindsTheRestByWords) {
  ok(speicher.merken(hier, "regel", "Kurz fassen", "Nutzer", jetzt));
  ok(speicher.merken(hier, "erinnerung", "Mag Tee", "Nutzer", jetzt));
  for (const Aussage& jede : {Aussage{"Kran", "kran", "Kran ist bestellt"},
                              {"Halle", "halle", "Halle ist gemietet"},
                              {"Tor", "tor", "Tor ist offen"}})
    lernen(jede);
  const auto erste = [&] {
    return gezeigt(anfrage("Wo bleibt der Kran?"))["gedaechtnis"].at(0)["aussagen"].at(0)["thema"];
  };
  EXPECT_EQ(erste(), Json("Kran"));
  speicher.db()
      .run(
          "INSERT INTO gedaechtnis_pflege(erinnerung,wichtig) SELECT id,1 FROM gedaechtnis_erinnerungen "
          "WHERE schluessel='halle'")
      .value();
  EXPECT_EQ(erste(), Json("Halle"));
  const Json alles = gezeigt(anfrage("Kran"));
  EXPECT_EQ(alles["regeln"].at(0)["text"], Json("Kurz fassen"));
  EXPECT_EQ(alles["gedaechtnis"].at(3)["text"], Json("Mag Tee"));
  const Json gefunden = ok(gedaechtnis_suchen(speicher, hier, "Ist der \"Kran\" OR da?"));
  EXPECT_EQ(gefunden["originale"].at(0)["auszug"], Json("Kran ist bestellt"));
  EXPECT_EQ(gefunden["erinnerungen"].at(0)["schluessel"], Json("kran"));
}

TEST_F(Kontext, ShowsASmallModelTheFirstEntriesOfALongList) {
  Json termine = Json::list();
  for (int i = 0; i < 50; ++i)
    termine.push_back(
        Json::object({{"titel", "Termin " + std::to_string(i)}, {"text", std::string(150, 'x')}}));
  const std::string liste = Json::object({{"konto", "a"}, {"termine", termine}}).write();
  Json schritte = Json::list();
  for (int i = 0; i < 8; ++i) schritte.push_back(Json::object({{"ergebnis", liste}}));
  const KontextEinstellungen klein = KontextEinstellungen().hoechstens(8'192);
  const Json gezeigt = ok(dialog(speicher, hier, klein, 1, schritte, ""));
  const Json letztes = gezeigt.at(7)["ergebnis"];
  EXPECT_EQ(letztes["konto"], Json("a"));
  EXPECT_EQ(letztes["termine"].at(0), termine.at(0));
  EXPECT_GT(letztes["termine"].size(), 10u);
  EXPECT_LT(token(gezeigt.write().size()), 8'192u / 3);
  const Json gesucht = ok(dialog(speicher, hier, klein, 1, schritte, "Verlege Termin 43!"));
  EXPECT_THAT(gesucht.at(7)["ergebnis"].write(), HasSubstr("Termin 43\""));
  EXPECT_THAT(gesucht.at(6)["ergebnis"].write(), HasSubstr("Termin 43\"")) << "an earlier step";
  EXPECT_EQ(ok(dialog(speicher, hier, {}, 1, schritte, "")).at(7), schritte.at(7))
      << "a large one sees all of it";
}

TEST_F(Kontext, PutsLongResultsIntoTheArchiveAndReadsThemByPages) {
  const std::string lang(2'999, 'x');
  const Json schritte =
      Json::list({Json::object({{"ergebnis", lang + "äüö"}}), Json::object({{"ergebnis", lang}})});
  EXPECT_EQ(ok(dialog(speicher, hier, {}, 1, schritte, "")), schritte) << "there is room for all of it";
  const KontextEinstellungen klein = KontextEinstellungen().hoechstens(8'192);
  const Json kurz = ok(dialog(speicher, hier, klein, 1, schritte, ""));
  EXPECT_EQ(kurz.at(1), schritte.at(1));  // the last one stays
  const Json volle_woche = Json::list({Json::object({{"ergebnis", std::string(24'000, 'x')}})});
  EXPECT_EQ(ok(dialog(speicher, hier, {}, 1, volle_woche, "")), volle_woche) << "… however long";
  const Json objekt = kurz.at(0)["archivObjekt"];
  EXPECT_EQ(ok(dialog(speicher, hier, klein, 1, schritte, "")).at(0)["archivObjekt"], objekt);

  const auto lesen = [&](std::initializer_list<Json::Member> was) {
    const auto ergebnis = gedaechtnis_lesen(speicher, hier, Json::object(was));
    return ergebnis ? *ergebnis : Json(ergebnis.error().text());
  };
  const Json seite = lesen({{"objekt", objekt}});
  EXPECT_EQ(seite["weiterAb"], Json(3'000));
  EXPECT_EQ(lesen({{"objekt", objekt}, {"start", 3'000}})["text"], Json("xxxxxxxxxxxxäüö\"}"));
  EXPECT_EQ(lesen({{"objekt", objekt}, {"start", std::numeric_limits<uint64_t>::max()}})["weiterAb"], Json());
  EXPECT_THAT(lesen({}).text_or(), HasSubstr("Genau eine"));
  hier = ok(speicher.gespraech_neu("Anderes", jetzt));
  EXPECT_THAT(lesen({{"objekt", objekt}}).text_or(), HasSubstr("gehört nicht zu diesem Thema"));
}

}  // namespace
}  // namespace tamrek::mitarbeiter
