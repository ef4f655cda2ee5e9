#include "base/datei.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <regex>
#include <thread>
#include <utility>

#include "base/haltung.h"
#include "base/leistung.h"
#include "base/sperre.h"
#include "base/systemfehler.h"
#include "base/testordner.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

class Ordner : public testing::Test {
protected:
  const Testordner eigener;
  const fs::path& ordner = eigener.pfad;
};

using Datei = Ordner;
using Leistung = Ordner;

TEST_F(Datei, ReadersSeeTheOldContentOrTheNewOne) {
  const fs::path pfad = ordner / "a.json";
  const std::string alt(100'000, 'a'), neu(200'000, 'b');
  ASSERT_TRUE(base::datei_ersetzen(pfad, alt));
  std::atomic<bool> ende = false;
  std::thread schreiber_a([&] {
    while (!ende) (void)base::datei_ersetzen(pfad, alt);
  });
  std::thread schreiber_b([&] {
    while (!ende) (void)base::datei_ersetzen(pfad, neu);
  });
  for (int i = 0; i < 300; ++i) {
    const auto inhalt = base::datei_lesen(pfad);
    EXPECT_TRUE(inhalt && (*inhalt == alt || *inhalt == neu));
  }
  ende = true;
  schreiber_a.join();
  schreiber_b.join();
  EXPECT_FALSE(fs::exists(ordner / "a.json.neu"));
}

TEST_F(Datei, TellsInTheUsersLanguageWhatTheSystemRefused) {
  std::ofstream(ordner / "datei") << "x";
  fs::create_directory(ordner / "voll");
  std::ofstream(ordner / "voll/x") << "x";
  EXPECT_EQ(base::datei_lesen(ordner / "weg").error(), "Die Datei oder der Ordner ist nicht da");
  EXPECT_EQ(base::datei_lesen(ordner).error(), "Das ist ein Ordner");
  EXPECT_EQ(base::datei_ersetzen(ordner / "datei/a", "").error(),
            "Im Pfad steht eine Datei, wo ein Ordner sein müsste");
  EXPECT_EQ(base::datei_anhaengen("/dev/full", "x").error(), "Der Datenträger ist voll");
  std::error_code fehler;
  fs::remove(ordner / "voll", fehler);
  EXPECT_EQ(base::systemfehler(fehler), "Der Ordner ist nicht leer");
}

TEST_F(Datei, BelongsToTheUserAloneWhateverLayThere) {
  const fs::path pfad = ordner / "geheim", opfer = ordner / "opfer";
  std::ofstream(opfer) << "bleibt";
  fs::create_symlink(opfer, ordner / "geheim.neu");
  ASSERT_TRUE(base::datei_ersetzen(pfad, "x"));
  EXPECT_EQ(fs::status(pfad).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(*base::datei_lesen(opfer), "bleibt");
}

TEST_F(Datei, AFailureKeepsTheTargetAndLeavesNothingBehind) {
  fs::create_directories(ordner / "ziel" / "voll");
  EXPECT_FALSE(base::datei_ersetzen(ordner / "ziel", "x"));
  EXPECT_FALSE(fs::exists(ordner / "ziel.neu"));
  EXPECT_FALSE(base::datei_ersetzen(ordner / "fehlt" / "x", "x"));
  EXPECT_FALSE(base::datei_lesen(ordner / "fehlt"));
  EXPECT_FALSE(base::datei_lesen(ordner));
}

TEST_F(Leistung, WritesOneLineARecordAndMovesAFullLogAside) {
  using namespace tamrek::leistung;
  const fs::path pfad = ordner / "leistung.log";
  std::ofstream(pfad) << std::string((4 << 20) - 1, 'a');
  oeffnen(ordner);
  EXPECT_FALSE(fs::exists(ordner / "leistung.log.alt"));
  std::ofstream(pfad, std::ios::app) << "a";
  std::ofstream(ordner / "leistung.log.alt") << "noch älter";
  oeffnen(ordner);
  EXPECT_EQ(fs::file_size(ordner / "leistung.log.alt"), 4u << 20);

  const uint64_t vorher = zeilen();
  schreiben("kommando", 51, "suche");
  EXPECT_EQ(zeilen(), vorher + 1);
  EXPECT_THAT(
      auszug().value(),
      testing::MatchesRegex("[0-2][0-9]:[0-5][0-9]:[0-5][0-9]\\.[0-9][0-9][0-9]\tkommando\t51\tsuche\n"));
  schreiben("marke", 0, "\xff");
  EXPECT_FALSE(auszug());
}

TEST_F(Leistung, TheLogGivesNobodyAway) {
  using tamrek::leistung::fehler;
  tamrek::leistung::oeffnen(ordner);
  fehler("Beim Beenden: „Kündigung “Meier”“ wartet im Postausgang");
  fehler("Freigabe <eva.müller@firma.example> nicht erreichbar: HTTP 503");
  fehler("Incorrect API key provided: sk-proj-4Kd82hhA91mmcQz7, see https://x.example/docs");
  fehler("Die Fahrzeugversicherungsgesellschaft „ohne Ende");
  fehler("GET /users/eva.mueller%40firma.example/messages: HTTP 404");
  fehler("filesystem error: cannot rename: No such file or directory [/home/eva/Kündigung Meier] [/tmp/b]");
  std::string log = tamrek::leistung::auszug().value();
  log = std::regex_replace(log, std::regex("[^\t\n]*\tfehler\t0\t"), "");
  EXPECT_EQ(log,
            "Beim Beenden: „…“ wartet im Postausgang\n"
            "Freigabe <…> nicht erreichbar: HTTP 503\n"
            "Incorrect API key provided: …, see https://x.example/docs\n"
            "Die Fahrzeugversicherungsgesellschaft „…“\n"
            "GET /users/…/messages: HTTP 404\n"
            "filesystem error: cannot rename: No such file or directory […] […]\n");
}

TEST_F(Leistung, RecordsLongWaitsForLocks) {
  tamrek::leistung::oeffnen(ordner);
  base::Sperre<int> sperre;
  auto griff = sperre.lock("leser").value();
  std::atomic<bool> da = false;
  std::thread andere([&] {
    da = true;
    (void)sperre.lock("leser");
  });
  while (!da) std::this_thread::yield();
  std::this_thread::sleep_for(500ms);
  griff.loslassen();
  andere.join();
  const std::string log = tamrek::leistung::auszug().value();
  EXPECT_THAT(log, testing::MatchesRegex("[^\t]*\twarten\t[0-9]+\tleser\n"));

  // A free lock leaves no record, unless the machine itself stands still.
  const uint64_t vorher = tamrek::leistung::zeilen();
  for (int i = 0; i < 100; ++i) (void)sperre.lock("leser");
  EXPECT_LT(tamrek::leistung::zeilen(), vorher + 50);
}

TEST_F(Leistung, TellsWhoKeptALockThatEverybodyNeeds) {
  tamrek::leistung::oeffnen(ordner);
  base::Sperre<int> sperre;
  const auto halten = [&](std::string_view wer) {
    const tamrek::leistung::Taetigkeit taetigkeit(wer);
    const auto griff = sperre.lock_trotzdem();
    std::this_thread::sleep_for(tamrek::leistung::kurz_gehalten);
  };
  static int lauf = 0;  // of a test that is repeated: the log gets longer holds only
  const std::string wer = "abgleich " + std::to_string(++lauf);
  halten(wer);
  EXPECT_EQ(tamrek::leistung::auszug(), "") << "nobody else needs it";
  sperre.benennen("kern");
  halten(wer);
  EXPECT_THAT(tamrek::leistung::auszug().value(),
              testing::MatchesRegex("[^\t]*\tgehalten\t[0-9]+\tkern: " + wer + "\n"));
}

TEST_F(Leistung, TheWatchRecordsAWindowThatStoodStill) {
  tamrek::leistung::oeffnen(ordner);
  constexpr int still = 4;  // probes, for which it answers at once
  int proben = 0;
  uint64_t vorher = 0;
  std::chrono::steady_clock::time_point wieder_da;
  std::thread fenster;
  tamrek::leistung::fenster_bewachen([&](const std::function<void()>& aufgabe) {
    if (++proben <= still) {
      wieder_da = std::chrono::steady_clock::now() + 1500ms;
      aufgabe();
      return true;
    }
    if (proben == still + 1) {
      fenster = std::thread([aufgabe, wieder_da] {
        std::this_thread::sleep_until(wieder_da);
        aufgabe();
      });
      return true;
    }
    // A window that answers at once leaves no record, unless the machine itself stands still.
    const uint64_t bisher = std::exchange(vorher, tamrek::leistung::zeilen());
    if (proben > still + 2 && bisher == vorher) return false;
    aufgabe();
    return proben < 20;
  });
  fenster.join();
  EXPECT_LT(proben, 20);
  EXPECT_THAT(tamrek::leistung::auszug().value(),
              testing::ContainsRegex("^[^\t]*\thauptthread-blockiert\t[0-9]+\tdas Fenster stand\n"));
  EXPECT_GE(tamrek::leistung::laengste_blockade_ms(), 300);
}

}  // namespace
