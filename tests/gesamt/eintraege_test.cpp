// Appointments, contacts, tasks and notes through the whole program, against a simulated Exchange server.
#include "base/zeit.h"
#include "gesamt/gesamt.h"
#include "store/datenbank.h"

using base::Json;
using testing::ElementsAre;

namespace {

constexpr int64_t minute = 60'000;

struct Eintraege : Gesamt {
  Eintraege() { starten(); }

  void verbinden() {
    EXPECT_TRUE(exchange());
    rufen("sync_zubehoer");
  }
  using Gesamt::rufen;
  Json rufen(const std::string& befehl, const std::string& argumente) {
    return programm->rufen(befehl, Json::parse(argumente).value());
  }
  // The values of one field in all rows.
  static std::vector<std::string> feld(const Json& liste, const char* name) {
    std::vector<std::string> werte;
    for (size_t i = 0; i < liste.size(); ++i) werte.push_back(liste.at(i)[name].text_or());
    return werte;
  }
};

TEST_F(Eintraege, WhatTheUserEntersIsAtTheProviderAndStillHereAfterASync) {
  verbinden();
  const int64_t beginn = (tamrek::now_ms() / minute + 10) * minute;
  const Json termin = rufen("termin_speichern", {{"titel", "Treffen"},
                                                 {"beginnMs", beginn},
                                                 {"endeMs", beginn + 30 * minute},
                                                 {"ganztaegig", false},
                                                 {"ort", "Raum 1"},
                                                 {"nachricht", "Bitte pünktlich."}});
  const Json kontakt = rufen(
      "kontakt_speichern",
      R"({"name":"Eva Lang","firma":"Hafen AG","adressen":["eva@hafen.example",""],"telefone":["+49 40 1"],
          "anschrift":{"art":"privat","strasse":"Kai 1","plz":"20457","ort":"Hamburg","region":"","land":""}})");
  const Json ordner = rufen("aufgabenordner_anlegen", {{"name", "Bau"}})["id"];
  Json aufgabe = rufen(
      "aufgabe_ablegen",
      {{"id", rufen("aufgabe_merken", {{"titel", "Eva anrufen"}, {"erledigt", false}, {"quelle", "mail"}})},
       {"ordner", ordner}});
  rufen("notiz_merken", {{"titel", "Beim Anbieter"}, {"text", "a"}});
  rufen("notiz_merken", {{"titel", "Nur hier"}, {"text", "b"}, {"nurLokal", true}});
  EXPECT_EQ(rufen("sync_zubehoer")["klagen"].size(), 0u);

  EXPECT_EQ(box.count("calendar"), 1u);
  EXPECT_EQ(box.count("notes"), 1u);
  EXPECT_EQ(rufen("termin_holen", {{"id", termin}})["nachricht"], Json("Bitte pünktlich."));
  EXPECT_EQ(rufen("kontakt_zu_adresse", {{"adresse", "eva@hafen.example"}})["anschrift"]["strasse"],
            Json("Kai 1"));
  const Json dazu = rufen("aufgaben_zu_nachricht", {{"nachricht", "mail"}});
  EXPECT_EQ(dazu.at(0)["id"], aufgabe);
  EXPECT_EQ(dazu.at(0)["ordner"], ordner);
  // Changing a task can move it as well, here and there.
  const std::string standard = rufen("aufgabenordner").at(0)["id"].text_or();
  aufgabe = rufen("aufgabe_merken",
                  {{"id", aufgabe}, {"titel", "Eva anrufen"}, {"erledigt", false}, {"ordner", standard}});
  EXPECT_EQ(box.count("tasks"), 1u);
  EXPECT_THAT(feld(rufen("notizen"), "titel"), testing::UnorderedElementsAre("Beim Anbieter", "Nur hier"));
  EXPECT_THAT(feld(rufen("notizen", {{"suche", "  beim Anbieter  "}}), "titel"),
              testing::ElementsAre("Beim Anbieter"));

  // The appointment is due for its reminder until the user closes that.
  const Json erinnerungen = rufen("erinnerungen");
  ASSERT_THAT(feld(erinnerungen, "titel"), ElementsAre("Treffen"));
  rufen("erinnerung_quittieren", {{"konto", anna}, {"schluessel", erinnerungen.at(0)["schluessel"]}});
  EXPECT_EQ(rufen("erinnerungen").size(), 0u);

  rufen("termin_entfernen", {{"id", termin}});
  rufen("kontakt_entfernen", {{"id", kontakt}});
  rufen("aufgabe_loeschen", {{"id", aufgabe}});
  EXPECT_EQ(box.count("calendar") + box.count("contacts"), 0u);
  EXPECT_EQ(rufen("aufgaben", {{"nurOffene", false}}).size(), 0u);
}

TEST_F(Eintraege, WithoutAnAccountSomeThingsAreKeptHereAndTheRestIsRefused) {
  // The start goes on in the background, and has the lists read when it is through.
  ASSERT_TRUE(bald([&] { return rufen("sync_stand") != Json(0); }));
  const Json stand = rufen("sync_stand");
  struct {
    const char *befehl, *argumente, *ablehnung;
  } const faelle[] = {
      {"aufgabe_merken", R"({"titel":"  ","erledigt":false})",
       "Eine Aufgabe ohne Titel wäre in der Liste nicht wiederzufinden."},
      {"notiz_merken", R"({"titel":" ","text":"\n"})", "Die Notiz ist leer."},
      {"einladung_beantworten", R"({"id":"x","antwort":"Zusagen","senden":true})",
       "Unbekannte Antwort auf eine Einladung: „Zusagen“."},
      {"erinnerung_vorlauf", "{}", "Kein Postfach verbunden."},
      {"erinnerung_einstellen", R"({"konto":"a@b.de","minuten":5})", "Postfach nicht verbunden."},
      {"termin_speichern", R"({"titel":"a","beginnMs":2,"endeMs":1,"ganztaegig":false})",
       "Der Termin endet vor seinem Beginn."},
      {"kontakt_verschieben", R"({"id":" ","nach":"x"})", "Kein Kontakt genannt."},
      {"kalender_farbe_setzen", R"({"adresse":"a","farbe":"#abc"})",
       "„#abc“ ist keine Farbe der Form #rrggbb."},
  };
  for (const auto& [befehl, argumente, ablehnung] : faelle) {
    const auto antwort = programm->versuchen(befehl, Json::parse(argumente).value());
    ASSERT_FALSE(antwort) << befehl;
    EXPECT_EQ(antwort.error(), Json(ablehnung));
  }
  EXPECT_EQ(rufen("sync_stand"), stand);

  const Json notiz = rufen("notiz_merken", {{"titel", ""}, {"text", "Milch"}});
  EXPECT_EQ(rufen("notizen").at(0)["nurHier"], Json(true));
  EXPECT_EQ(rufen("notiz_loeschen", {{"id", notiz}})["weg"], Json(true));
}

}  // namespace
