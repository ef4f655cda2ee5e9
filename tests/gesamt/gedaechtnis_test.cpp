// The assistant's memory as the settings page uses it.
#include <gmock/gmock.h>

#include "base/bald.h"
#include "base/testordner.h"
#include "gesamt/programm.h"
#include "server/server.h"

using base::Json;
using testing::HasSubstr;

namespace {

struct GanzesGedaechtnis : testing::Test {
  GanzesGedaechtnis() {
    programm = std::make_unique<Programm>(daten.pfad, std::vector<std::string>{"--faster", "50"});
    rufen("modell_setzen", {{"url", http.url() + "/v1"}, {"modell", "probemodell"}});
  }
  Json rufen(const std::string& befehl, std::initializer_list<Json::Member> argumente = {}) {
    return programm->rufen(befehl, Json::object(argumente));
  }
  std::string klage(const std::string& befehl, std::initializer_list<Json::Member> argumente) {
    const auto antwort = programm->versuchen(befehl, Json::object(argumente));
    if (antwort) return "gelungen: " + antwort->write();
    return antwort.error()["text"].text_or(antwort.error().text_or());
  }
  void sagen(const std::string& text) {
    const auto revision = [&] { return stand()["intelligenz"]["revision"]; };
    const Json bisher = revision();
    rufen("agent_senden", {{"text", text}});
    EXPECT_TRUE(bald([&] { return revision() != bisher; }));  // it learns once it has answered
  }
  Json stand() { return rufen("agent_gedaechtnis_stand", {{"gespraech", 1}}); }

  std::shared_ptr<server::ModelService> dienst = std::make_shared<server::ModelService>();
  server::HttpServer http{dienst, false};
  const Testordner daten;
  std::unique_ptr<Programm> programm;
};

TEST_F(GanzesGedaechtnis, LearnsIsPutRightAndForgets) {
  sagen("Merk dir zu Atlas: Der Preis ist 5 Euro.");
  sagen("Merk dir zu Atlas: Der Preis ist 7 Euro.");
  Json gesehen = stand();
  const Json eintrag = gesehen["intelligenz"]["erinnerungen"].at(0);
  EXPECT_EQ(eintrag["offeneKonflikte"], Json(1));
  EXPECT_EQ(eintrag["text"], Json("Merk dir zu Atlas: Der Preis ist 5 Euro."));
  const Json verlauf = rufen("agent_erinnerung_verlauf", {{"gespraech", 1}, {"id", eintrag["id"]}});
  EXPECT_EQ(verlauf["versionen"].at(0)["zitat"], Json("Der Preis ist 7 Euro"));
  const auto waehlen = [&](const Json& revision) {
    return klage("agent_erinnerung_entscheiden", {{"gespraech", 1},
                                                  {"id", eintrag["id"]},
                                                  {"erwartet", eintrag["aktuell"]},
                                                  {"revision", revision},
                                                  {"version", verlauf["versionen"].at(0)["version"]},
                                                  {"sperren", false}});
  };
  EXPECT_THAT(waehlen(0), HasSubstr("inzwischen geändert"));
  EXPECT_EQ(waehlen(gesehen["intelligenz"]["revision"]), "gelungen: null");

  const Json gefunden = rufen("agent_gedaechtnis_suchen", {{"gespraech", 1}, {"frage", "Atlas"}});
  EXPECT_EQ(gefunden["erinnerungen"].at(0)["text"], Json("Merk dir zu Atlas: Der Preis ist 7 Euro."));
  EXPECT_EQ(
      rufen("agent_gedaechtnis_lesen",
            {{"gespraech", 1}, {"nachricht", gefunden["erinnerungen"].at(0)["beleg"]}, {"start", 0}})["text"],
      Json("Merk dir zu Atlas: Der Preis ist 7 Euro."));
  EXPECT_EQ(
      klage("agent_gedaechtnis_pflegen",
            {{"gespraech", 1},
             {"revision", stand()["intelligenz"]["revision"]},
             {"befehl",
              Json::object({{"art", "umbenennen"}, {"faden", eintrag["faden"]}, {"titel", "Projekt"}})}}),
      "gelungen: null");

  EXPECT_EQ(klage("agent_aufbewahrung_einstellen", {{"gespraech", 1},
                                                    {"revision", stand()["aufbewahrung"]["revision"]},
                                                    {"regel", Json::object({{"aktiv", true}, {"tage", 1}})}}),
            "gelungen: null");
  const Json vorschau = rufen("agent_bereinigung_vorschau", {{"gespraech", 1}});
  EXPECT_EQ(vorschau["moeglich"], Json(false));
  EXPECT_EQ(vorschau["umfang"]["erinnerungen"], Json(1));
  EXPECT_THAT(klage("agent_bereinigung_ausfuehren", {{"gespraech", 1}, {"marke", vorschau["marke"]}}),
              HasSubstr("geschützt"));
}

TEST_F(GanzesGedaechtnis, SearchesByMeaningOnceThereIsAModelForIt) {
  sagen("Merk dir zu Atlas: Der Preis ist 5 Euro.");
  const auto hinweis = [&] {
    return rufen("agent_gedaechtnis_suchen", {{"gespraech", 1}, {"frage", "Projektpreis"}})["suchHinweis"]
        .text_or();
  };
  EXPECT_THAT(hinweis(), HasSubstr("benötigt ein Einbettungsmodell"));
  rufen("einbett_modell_setzen", {{"modell", "probemodell"}});
  EXPECT_THAT(hinweis(), HasSubstr("1 von 1 aktiven Aussagen indexiert"));
  http.fault({.match = "embeddings", .times = -1});
  EXPECT_THAT(hinweis(), HasSubstr("Wortsuche bleibt verfügbar"));
}

TEST_F(GanzesGedaechtnis, RefusesSettingsAndPlacesThatMakeNoSense) {
  Json kontext = stand()["einstellungen"];
  kontext.set("verdichtenAbProzent", 90);
  EXPECT_THAT(klage("agent_kontext_einstellen", {{"einstellungen", kontext}}), HasSubstr("Kontext: 16.384"));
  kontext.set("verdichtenAbProzent", 60);
  EXPECT_EQ(klage("agent_kontext_einstellen", {{"einstellungen", kontext}}), "gelungen: null");
  EXPECT_EQ(stand()["einstellungen"], kontext);
  EXPECT_THAT(klage("agent_gedaechtnis_stand", {{"gespraech", 99}}), HasSubstr("nicht vorhanden"));
  EXPECT_THAT(klage("agent_gedaechtnis_stand", {{"gespraech", Json()}}), HasSubstr("gespraech"));
  EXPECT_THAT(klage("agent_thema_verbinden", {{"gespraech", 1}, {"thema", 99}}),
              HasSubstr("Thema nicht gefunden"));
  EXPECT_THAT(klage("agent_abschnitt_sperren", {{"id", 99}, {"gesperrt", true}}),
              HasSubstr("Abschnitt nicht gefunden"));
}

}  // namespace
