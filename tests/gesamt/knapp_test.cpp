// The program on a computer that is short of memory or room on the disk (see knapp/): whatever goes
// wrong for a moment, it goes on by itself.
#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <fstream>

#include "gesamt/gesamt.h"

using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using namespace std::chrono_literals;

struct Knapp : Gesamt {
  // The next start; `wie` is a variable of its environment.
  void starten_mit(const char* wie, const std::string& wert) {
    setenv(wie, wert.c_str(), 1);
    starten_mit_bibliothek(KNAPP, 3000);
    unsetenv(wie);
  }
  void senden(const std::string& betreff, const std::string& text = "x") {
    rufen("senden", {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", betreff}, {"html", text}});
  }
  std::string hinweis() { return rufen("hinweis").text_or(); }
};

TEST_F(Knapp, ALetterTooLargeForTheMemoryHoldsUpNoOtherAndGoesOutLater) {
  const std::filesystem::path voll = daten / "voll";
  starten_mit("SPEICHER", voll);
  ASSERT_TRUE(exchange());
  ews.fault({.kind = server::Fault::Kind::hang_up, .match = "", .times = -1});
  senden("Bilder", std::string(3 << 20, 'x'));
  std::ofstream(voll).flush();
  ews.clear_faults();
  senden("Kurz");
  EXPECT_TRUE(bald([&] { return !versandt().empty(); }));
  EXPECT_THAT(versandt(), ElementsAre("Kurz"));
  std::filesystem::remove(voll);
  EXPECT_TRUE(bald([&] { return versandt().size() == 2; }));
  programm->schliessen();
  EXPECT_THAT(versandt(), ElementsAre("Kurz", "Bilder"));
}

TEST_F(Knapp, AMailTooLargeForTheMemoryStopsNothingElse) {
  std::string absaetze;
  for (int i = 0; i < 60'000; ++i) absaetze += "x\n\n";
  box.deliver("bernd@kunde.example", "Liste", absaetze);
  const std::filesystem::path voll = daten / "voll";
  starten_mit("SPEICHER", voll);
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  const Json id = nachricht("Liste")["id"];
  std::ofstream(voll).flush();
  EXPECT_THAT(klage("message", {{"id", id}}), HasSubstr("Der Arbeitsspeicher reicht nicht."));
  box.deliver("bernd@kunde.example", "Noch eine", absaetze);
  EXPECT_THAT(klage("sync_now"), HasSubstr("Der Arbeitsspeicher reicht nicht."));
  klage("suche", {{"query", "Liste"}, {"bereich", "alles"}});
  EXPECT_GT(rufen("folders").size(), 0u);
  std::filesystem::remove(voll);
  EXPECT_EQ(rufen("message", {{"id", id}})["subject"], Json("Liste"));
  rufen("sync_now");
  EXPECT_FALSE(nachricht("Noch eine").is_null());
}

TEST_F(Knapp, ALetterGoesOutByItselfOnceTheFullDiskHasRoomAgain) {
  std::signal(SIGXFSZ, SIG_IGN);
  starten(300);
  ASSERT_TRUE(exchange());
  ews.fault({.kind = server::Fault::Kind::hang_up, .match = "", .times = -1});
  senden("Angebot");
  rlimit groesse{};
  const rlimit keine{0, RLIM_INFINITY};  // of the files that it writes
  ::prlimit(programm->prozess(), RLIMIT_FSIZE, &keine, &groesse);
  ews.clear_faults();
  EXPECT_THAT(klage("postausgang_anstossen"), HasSubstr("Der Datenträger"));
  std::this_thread::sleep_for(500ms);  // whatever was to try again has done so
  ::prlimit(programm->prozess(), RLIMIT_FSIZE, &groesse, nullptr);
  EXPECT_TRUE(bald([&] { return rufen("postausgang").size() == 0; }));
  EXPECT_THAT(versandt(), ElementsAre("Angebot"));
}

TEST_F(Knapp, AfterAStartOnAFullDiskEverythingComesBackAsSoonAsThereIsRoom) {
  box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
  starten();
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  programm.reset();

  std::signal(SIGXFSZ, SIG_IGN);
  rlimit groesse{};
  ::getrlimit(RLIMIT_FSIZE, &groesse);
  const rlimit keine{0, groesse.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &keine);  // of the files that it writes
  starten(300);
  ::setrlimit(RLIMIT_FSIZE, &groesse);
  EXPECT_TRUE(bald([&] { return !hinweis().empty(); }));
  EXPECT_TRUE(nachricht("Angebot").is_null());
  rufen("angefangenes_merken", {{"name", "brief"}, {"wert", "Liebe Anna"}, {"seite", "a"}, {"nummer", 1}});
  EXPECT_TRUE(bald([&] { return !rufen("angefangenes_ungesichert").is_null(); }));

  ::prlimit(programm->prozess(), RLIMIT_FSIZE, &groesse, nullptr);
  EXPECT_TRUE(bald([&] { return !nachricht("Angebot").is_null(); }));
  EXPECT_TRUE(bald([&] { return hinweis().empty(); }));
  rufen("meldungen_setzen", {{"an", false}});
  EXPECT_TRUE(bald([&] { return !std::filesystem::is_empty(daten / "TAMREK" / "angefangen"); }));
  EXPECT_TRUE(bald([&] { return rufen("angefangenes_ungesichert").is_null(); }));
  programm->abbrechen();
  starten();
  EXPECT_EQ(rufen("meldungen_an"), Json(false));
  EXPECT_THAT(rufen("angefangenes", {{"anfang", "brief"}}).write(), HasSubstr("Liebe Anna"));
}
