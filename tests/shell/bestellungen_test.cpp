#include "shell/rahmen/bestellungen.h"

#include <gtest/gtest.h>

#include <future>
#include <map>
#include <mutex>
#include <tuple>

#include "base/bald.h"
#include "base/testordner.h"
#include "shell/rahmen/angefangenes.h"

using base::Json;
using namespace std::chrono_literals;

namespace {

struct Bestellungen : testing::Test {
  using Ausfuehren = std::function<tamrek::Befehlsantwort(const std::string& argumente)>;
  static constexpr auto gelungen = [](const std::string&) {
    return tamrek::Befehlsantwort{.gelungen = true, .json = "null"};
  };

  const Testordner ordner;
  base::Pool pool;
  tamrek::Angefangenes ablage{ordner.pfad, pool, 1min, [] {}};
  Ausfuehren ausfuehren = gelungen;
  std::string titel;  // of every entry
  std::function<void(const std::string& was)> klagen = [](const auto&) {};
  tamrek::Bestellungen bestellungen{
      ablage,
      pool,
      {.ausfuehren = [this](const auto&, const std::string& argumente) { return ausfuehren(argumente); },
       .aufgeben = [](const auto&) { return tamrek::Befehlsantwort{.json = "null"}; },
       .heute = [](const auto&, const std::string& id) { return id; },
       .titel = [this](const auto&, const auto&) { return titel; },
       .getan = [] {},
       .klagen = [this](const std::string& was, const auto&, bool) { klagen(was); },
       .nochmal_nach = 10ms}};

  void TearDown() override { pool.finish(10s); }
  void merke(const std::string& blatt, const std::string& wert) { ablage.merken(blatt, wert, "seite", 0); }
  std::map<std::string, std::string> getipptes() {
    std::map<std::string, std::string> alles;
    for (const auto& [name, wert, klage, fassung] : ablage.alle("")) alles[name] = wert;
    return alles;
  }
  // Answers what the page hears.
  tamrek::Befehlsantwort bestelle(const std::string& formular) {
    std::promise<tamrek::Befehlsantwort> antwort;
    bestellungen.annehmen(
        "speichern", Json::object({{"konto", "a"}, {"formular", formular}}),
        {.antworten = [&](auto diese) { antwort.set_value(std::move(diese)); }, .da = [] { return true; }});
    return antwort.get_future().get();
  }
};

// Whether a new entry got through before a kill is certain only half a minute later.
TEST_F(Bestellungen, OfAnEarlierRunDontWaitForThoseAboutOtherEntries) {
  for (const char* id : {"eins", "zwei"}) {
    const Json argumente = Json::object({{"konto", "a"}, {"id", id}});
    merke(std::string("bestellung/") + id,
          Json::object({{"befehl", "tun"}, {"argumente", argumente}, {"getippt", Json::list()}}).write());
  }
  std::promise<void> zweite;
  ausfuehren = [&](const std::string& argumente) {
    if (argumente.contains("zwei"))
      zweite.set_value();
    else
      EXPECT_EQ(zweite.get_future().wait_for(30s), std::future_status::ready);
    return gelungen(argumente);
  };
  bestellungen.wiederaufnehmen([](auto, const auto&) { return true; });
  EXPECT_TRUE(bald([&] { return ablage.alle("bestellung/").empty(); }));
}

TEST_F(Bestellungen, ForgetWhatTheyHaveSavedAndNothingTypedSince) {
  merke("termin/1", "Abnahme");
  merke("formular/kontakt", R"({"nummer":"2","davor":null,"name":"Eva"})");
  merke("formular/anderer", R"({"nummer":"3","davor":{"name":"halb"},"name":"Max"})");
  merke("notiz/4", "Kies");  // whose windows see to it
  merke("termin/5", "Richtfest");
  ausfuehren = [&](const std::string& argumente) {
    if (argumente.contains(R"("5")")) merke("termin/5", "Richtfest am Kai");
    return gelungen(argumente);
  };
  for (const char* formular : {"1", "2", "3", "4", "5"}) bestelle(formular);
  EXPECT_EQ(getipptes(), (std::map<std::string, std::string>{{"formular/anderer", R"({"name":"halb"})"},
                                                             {"notiz/4", "Kies"},
                                                             {"termin/5", "Richtfest am Kai"}}));
}

TEST_F(Bestellungen, WhoseAnswerGotLostAreAskedAboutBeforeAnybodyIsToldThatTheyFailed) {
  using enum base::Grund;
  for (const auto& [erst, dann, gehoert] : {std::tuple{unerreichbar, sonst, sonst},  // it was done
                                            {gestoert, voll, voll},
                                            {unerreichbar, unverbunden, unerreichbar},  // still nobody knows
                                            {unverbunden, sonst, unverbunden}}) {       // it never left
    int gefragt = 0;
    ausfuehren = [&](const std::string&) {
      const base::Grund grund = gefragt++ ? dann : erst;
      return tamrek::Befehlsantwort{.gelungen = grund == sonst, .json = "null", .grund = grund};
    };
    const auto antwort = bestelle("1");
    EXPECT_EQ(antwort.grund, gehoert);
    EXPECT_EQ(antwort.gelungen, gehoert == sonst);
  }
}

TEST_F(Bestellungen, ThatWereRefusedAreNamedByTheirEntryThoughItIsGoneByThen) {
  titel = "Einkauf";
  std::promise<std::string> beklagt;
  klagen = [&](const std::string& was) { beklagt.set_value(was); };
  merke("bestellung/1", Json::object({{"befehl", "loeschen"},
                                      {"argumente", Json::object({{"konto", "a"}, {"id", "1"}})},
                                      {"getippt", Json::list()}})
                            .write());
  ausfuehren = [&](const std::string&) {
    titel = "";
    return tamrek::Befehlsantwort{.json = "null", .grund = base::Grund::voll};
  };
  bestellungen.wiederaufnehmen([](auto, const auto&) { return true; });
  EXPECT_EQ(beklagt.get_future().get(), "Einkauf");
}

TEST_F(Bestellungen, ThatTheProgramEndsOverAreTriedOnceMoreAloneAndThenGivenUpByName) {
  Json begonnen = 0;  // as the disk has it when the program ends
  std::string getan, beklagt;
  std::mutex mutex;
  ausfuehren = [&](const std::string& argumente) {
    const std::lock_guard lock(mutex);
    getan += Json::parse(argumente).value()["titel"].text_or() + " ";
    if (getan == "Absturz Anderes Absturz ")
      return tamrek::Befehlsantwort{.json = "null", .grund = base::Grund::unverbunden};
    if (getan.ends_with("Absturz ")) begonnen = Json::parse(getipptes()["bestellung/1"]).value()["begonnen"];
    return gelungen(argumente);
  };
  klagen = [&](const std::string& was) { beklagt += was; };
  for (const char* start : {"1", "2", "3"}) {
    const auto merke_bestellung = [&](const std::string& blatt, const char* titel, const Json& wie_oft) {
      const Json argumente = Json::object({{"id", start + blatt}, {"titel", titel}});
      merke(
          blatt,
          Json::object(
              {{"befehl", "tun"}, {"argumente", argumente}, {"getippt", Json::list()}, {"begonnen", wie_oft}})
              .write());
    };
    merke_bestellung("bestellung/1", "Absturz", begonnen);
    if (start == std::string("2")) merke_bestellung("bestellung/2", "Anderes", 0);
    bestellungen.wiederaufnehmen([](auto, const auto&) { return true; });
    ASSERT_TRUE(bald([&] { return ablage.alle("bestellung/").empty(); }));
  }
  pool.finish(10s);
  EXPECT_EQ(getan, "Absturz Anderes Absturz Absturz ");
  EXPECT_EQ(beklagt, "Absturz");
}

TEST_F(Bestellungen, ThatWaitForTheirServerAreNeverGivenUp) {
  int gefragt = 0;
  ausfuehren = [&](const std::string&) {
    const bool da = ++gefragt == 5;
    return tamrek::Befehlsantwort{
        .gelungen = da, .json = "null", .grund = da ? base::Grund::sonst : base::Grund::unverbunden};
  };
  merke(
      "bestellung/1",
      Json::object({{"befehl", "tun"}, {"argumente", Json::object({{"id", "1"}})}, {"getippt", Json::list()}})
          .write());
  bestellungen.wiederaufnehmen([](auto, const auto&) { return true; });
  EXPECT_TRUE(bald([&] { return ablage.alle("bestellung/").empty(); }));
  EXPECT_EQ(gefragt, 5);
}

// Its window says at once that a note has grown from what is being saved, and goes on from there.
TEST_F(Bestellungen, ThatWereRefusedLeaveNotesAsTheyWereBefore) {
  const Json alt = Json::object({{"titel", "Kies"}}), neu = Json::object({{"titel", "Kies und Sand"}});
  merke("notiz/4", Json::object({{"titel", "Kies und Sand"}, {"vorher", neu}}).write());
  for (const auto& [nummer, vorher] : {std::pair("1", alt), {"2", neu}})
    merke(std::string("bestellung/") + nummer,
          Json::object({{"befehl", "notiz_merken"},
                        {"argumente", Json::object({{"formular", "4"}, {"vorher", vorher}})},
                        {"getippt", Json::list()}})
              .write());
  std::string gezaehlt;
  ausfuehren = [&](const std::string& argumente) {
    gezaehlt += Json::parse(argumente).value()["vorher"]["titel"].text_or() + ". ";
    return tamrek::Befehlsantwort{.json = "null", .grund = base::Grund::ueberlastet};
  };
  bestellungen.wiederaufnehmen([](auto, const auto&) { return true; });
  EXPECT_TRUE(bald([&] { return ablage.alle("bestellung/").empty(); }));
  EXPECT_EQ(gezaehlt, "Kies. Kies. ");
  EXPECT_EQ(Json::parse(getipptes()["notiz/4"]).value()["vorher"], alt);
}

}  // namespace
