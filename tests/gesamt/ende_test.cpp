// How the program ends, and what a second start finds.
#include <sys/wait.h>

#include <csignal>
#include <fstream>

#include "auth/speicher.h"
#include "base/datei.h"
#include "gesamt/gesamt.h"
#include "store/datenbank.h"

using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using namespace std::chrono_literals;
using Art = server::Fault::Kind;

namespace {

struct Ende : Gesamt {
  void senden(const std::string& betreff) {
    rufen("senden",
          {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", betreff}, {"html", "<p>Hallo</p>"}});
  }
  std::string meldungen_am_ende() {
    std::string texte;
    for (const Json& jedes : programm->schliessen())
      if (jedes["art"] == Json("meldung"))
        texte += jedes["titel"].text_or() + ": " + jedes["text"].text_or() + "\n";
    return texte;
  }
  std::filesystem::path datei(const char* name) const { return daten / "TAMREK" / name; }

  // As a bad disk does it: the first page of their table. The program stands still meanwhile, or it might
  // just write that page again. Answers whether nobody held on to the log, in which it stands, too.
  bool nachrichten_zerstoeren() const {
    struct Stillstand {
      pid_t prozess;
      ~Stillstand() { ::kill(prozess, SIGCONT); }
    } stillstand{programm->prozess()};
    ::kill(stillstand.prozess, SIGSTOP);
    ::waitpid(stillstand.prozess, nullptr, WUNTRACED);
    int64_t seite = 0;
    {
      const auto db = tamrek_store::Datenbank::open(datei("tamrek.db")).value();
      seite = db->one<int64_t>("SELECT rootpage FROM sqlite_schema WHERE name = 'messages'").value();
      if (db->one<int64_t>("PRAGMA wal_checkpoint(TRUNCATE)") != 0) return false;
    }
    std::fstream strom(datei("tamrek.db"), std::ios::binary | std::ios::in | std::ios::out);
    strom.seekp((seite - 1) * 4096);
    strom << std::string(4096, '\x07');
    return true;
  }
};

TEST_F(Ende, WhatWasAcceptedIsSentBeforeTheProgramEnds) {
  starten(1);
  ASSERT_TRUE(exchange());
  ews.fault({.kind = Art::delay, .match = "CreateItem", .duration = 1500ms, .times = 3});
  for (const char* betreff : {"Eins", "Zwei", "Drei"}) senden(betreff);
  EXPECT_EQ(meldungen_am_ende(), "");
  EXPECT_THAT(versandt(), ElementsAre("Eins", "Zwei", "Drei"));
}

TEST_F(Ende, MailThatHasToWaitIsNamed) {
  starten();
  ASSERT_TRUE(exchange());
  ews.fault({.kind = Art::hang_up, .match = "", .times = -1});
  senden("Angebot");
  senden("Rechnung");
  EXPECT_EQ(
      meldungen_am_ende(),
      "Noch nicht versendet: „Angebot“ und 1 weitere warten im Postausgang und gehen hinaus, sobald QXV "
      "Vemra wieder läuft.\n");
  ews.clear_faults();
  starten();
  EXPECT_TRUE(bald([&] { return site.sent().size() == 2; }));
}

TEST_F(Ende, AnAppointmentOnItsWayIsFinished) {
  starten(1);
  ASSERT_TRUE(exchange());
  ews.fault({.kind = Art::delay, .match = "CreateItem", .duration = 3s});
  const size_t vorher = ews.count("CreateItem");
  auto termin = programm->beginnen(
      "termin_speichern",
      *Json::parse(
          R"({"titel":"Treffen","beginnMs":1893456000000,"endeMs":1893459600000,"ganztaegig":false})"));
  ASSERT_TRUE(bald([&] { return ews.count("CreateItem") > vorher; }));
  programm->schliessen();
  EXPECT_TRUE(termin.get()) << "it was broken off";
}

// What crashes the program must not do so at each start.
TEST_F(Ende, AnOrderThatTheProgramEndedOverTwiceIsGivenUpByName) {
  starten();
  ASSERT_TRUE(exchange());
  const Json id = rufen("aufgabe_merken", {{"titel", "Anrufen"}, {"erledigt", false}});
  ews.fault({.kind = Art::delay, .match = "UpdateItem", .duration = 5min, .times = -1});
  const auto auf_platte = [&](const std::string& text) {
    std::error_code egal;
    for (const auto& blatt : std::filesystem::directory_iterator(datei("angefangen"), egal))
      if (blatt.path().extension() == ".json" &&  // not one that is being written
          base::datei_lesen(blatt.path()).value_or("").contains(text))
        return true;
    return false;
  };
  (void)programm->beginnen("aufgabe_merken",
                           Json::object({{"id", id}, {"titel", "Absturz"}, {"erledigt", false}}));
  for (const char* mal : {"1", "2"}) {
    // Before there is a connection it is only put off.
    ASSERT_TRUE(bald([&] { return programm->versuchen("abwesenheit").has_value(); }));
    ASSERT_TRUE(bald([&] { return auf_platte(std::string(R"(\"begonnen\":)") + mal); }));
    programm->abbrechen();
    starten();
  }
  std::string gesehen;
  EXPECT_TRUE(bald([&] {
    for (const Json& jedes : programm->ereignisse()) gesehen += jedes["titel"].text_or();
    return gesehen.contains("„Absturz“ ist nicht gespeichert");
  })) << gesehen;
  EXPECT_TRUE(bald([&] { return !auf_platte("Absturz"); }));
}

// More starts than the hanging program's queue holds: the last ones could not even knock.
TEST_F(Ende, WhenTheRunningProgramHangsEachStartSaysSoWithinSeconds) {
  starten();
  ASSERT_TRUE(exchange());
  ::kill(programm->prozess(), SIGSTOP);
  constexpr int starts = 12;
  std::vector<std::future<std::string>> hinweise;
  const auto beginn = std::chrono::steady_clock::now();
  for (int i = 0; i < starts; ++i)
    hinweise.push_back(
        std::async(std::launch::async, [&] { return Programm(daten).rufen("hinweis").text_or(); }));
  for (auto& hinweis : hinweise) EXPECT_THAT(hinweis.get(), HasSubstr("antwortet aber nicht"));
  EXPECT_LT(std::chrono::steady_clock::now() - beginn, 60s);
  ::kill(programm->prozess(), SIGCONT);
}

TEST_F(Ende, ASecondStartShowsTheRunningProgram) {
  starten();
  ASSERT_TRUE(exchange());
  programm->ereignisse();
  Programm zweites(daten);
  EXPECT_TRUE(bald([&] { return waitpid(zweites.prozess(), nullptr, WNOHANG) != 0; }));
  std::vector<Json> gesehen;
  EXPECT_TRUE(bald([&] { return !(gesehen = programm->ereignisse()).empty(); }));
  ASSERT_EQ(gesehen.size(), 1u);
  EXPECT_EQ(gesehen[0]["art"], Json("fenster_vorn"));
  EXPECT_EQ(gesehen[0]["fenster"], Json("main"));
}

TEST_F(Ende, NewMailComesWithoutAPageThatAsksForIt) {
  programm = std::make_unique<Programm>(
      daten, std::vector<std::string>{"--ca", server::ca_file(), "--sync-every", "100"});
  ASSERT_TRUE(exchange());
  box.deliver("bernd@kunde.example", "Angebot", "Anbei der Preis.");
  EXPECT_TRUE(bald([&] { return !nachricht("Angebot").is_null(); }));
}

// Every third one also looks after the calendar, which may have changed unnoticed.
TEST_F(Ende, SyncsThatFindNothingLeaveThePagesAlone) {
  programm = std::make_unique<Programm>(
      daten, std::vector<std::string>{"--ca", server::ca_file(), "--sync-every", "300"});
  ASSERT_TRUE(exchange());
  const auto laeufe = [&] { return rufen("sync_bericht")["nummer"].int64().value_or(0); };
  const auto geaendert = [&] { return rufen("sync_stand").int64().value_or(0); };
  ASSERT_TRUE(bald([&] { return laeufe() >= 3; }));
  const int64_t vorher = laeufe(), stand = geaendert();
  ASSERT_TRUE(bald([&] { return laeufe() >= vorher + 15; }));
  EXPECT_LT(geaendert() - stand, 10);
  box.deliver("bernd@kunde.example", "Angebot", "Anbei der Preis.");
  const int64_t ruhig = geaendert();
  EXPECT_TRUE(bald([&] { return geaendert() > ruhig && !nachricht("Angebot").is_null(); }));
}

// A page of the mail goes bad while the program is open. It says so once and fetches the mail again.
TEST_F(Ende, DamageFoundWhileItRunsIsMendedWithoutANewStart) {
  starten();
  ASSERT_TRUE(exchange());
  box.deliver("bernd@kunde.example", "Angebot", "Anbei der Preis.");
  rufen("sync_now");
  ASSERT_FALSE(nachricht("Angebot").is_null());
  rufen("notiz_merken", {{"titel", "Nur hier"}, {"text", ""}, {"html", ""}, {"nurLokal", true}});
  ASSERT_TRUE(bald([&] { return nachrichten_zerstoeren(); }));
  const auto liste = [&] {
    const auto antwort = programm->versuchen("messages");
    return antwort ? antwort->write() : "";
  };
  // Who looks at the mail comes across it.
  EXPECT_TRUE(bald([&] {
    return liste().contains("Angebot") &&
           rufen("hinweis").text_or().contains("Die Datenbank war beschädigt.");
  }));
  EXPECT_THAT(rufen("notizen").write(), HasSubstr("Nur hier"));
  EXPECT_EQ(rufen("konten").size(), 1u);
  box.deliver("bernd@kunde.example", "Nachtrag", "Noch etwas.");
  rufen("sync_now");
  EXPECT_FALSE(nachricht("Nachtrag").is_null());
}

TEST_F(Ende, ADamagedKeyOfTheAgentsGivesWayToANewOne) {
  programm = std::make_unique<Programm>(daten, std::vector<std::string>{"--agents", "0"});
  const auto eintrag =
      tamrek_auth::schluesselbund::eintrag(tamrek_auth::schluesselbund_dienst, tamrek_auth::eintrag_mcp);
  const Json an = Json::object({{"aktiv", true}, {"rechte", Json::list()}, {"automatisch", Json::list()}});
  for (const bool neuer : {false, true}) {
    ASSERT_TRUE(eintrag->setzen("kurz"));
    rufen("mcp_einstellen", {{"config", an}, {"neuerSchluessel", neuer}});
    EXPECT_GE(rufen("mcp_schluessel").text_or().size(), 32u);
  }
}

// As a bad disk leaves them. The program starts, says so, and has everything that exists only here.
TEST_F(Ende, DamagedFilesCostNeitherAccountsNorConversations) {
  starten();
  ASSERT_TRUE(exchange());
  rufen("agent_gespraech_neu", {{"titel", "Messe"}});
  programm->schliessen();
  for (const char* name : {"tamrek.db", "mitarbeiter.db", "anbindungen.json"}) {
    std::fstream(datei(name), std::ios::binary | std::ios::in | std::ios::out | std::ios::app).flush();
    std::fstream strom(datei(name), std::ios::binary | std::ios::in | std::ios::out);
    strom << std::string(100, '\x07');
  }
  std::filesystem::resize_file(datei("index") / "postlist.glass", 0);
  starten();
  EXPECT_EQ(rufen("konten").size(), 1u);
  const std::string hinweis = rufen("hinweis").text_or();
  for (const char* teil : {"Die Datenbank war beschädigt.", "Die Datenbank des Assistenten war beschädigt.",
                           "Die Datei mit den Unternehmensanbindungen war beschädigt."})
    EXPECT_THAT(hinweis, HasSubstr(teil));
  EXPECT_THAT(rufen("agent_stand").write(), HasSubstr("Messe"));
  EXPECT_EQ(rufen("status")["storage"], Json("Platte"));
  box.deliver("bernd@kunde.example", "Angebot", "Anbei der Preis.");
  rufen("sync_now");
  EXPECT_FALSE(nachricht("Angebot").is_null());
}

}  // namespace
