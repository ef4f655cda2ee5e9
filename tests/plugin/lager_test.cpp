#include <sys/wait.h>
#include <unistd.h>
#include <zip.h>

#include <random>

#include "base/datei.h"
#include "plugin/nachschub.h"
#include "plugin/paket.h"
#include "server/ordner.h"
#include "server/zertifikat.h"

namespace tamrek_plugin {
namespace {

namespace fs = std::filesystem;
using std::string;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

string klage(const auto& ergebnis) {
  return ergebnis ? "" : ergebnis.error().text();
}

TEST_F(ImLager, APackageIsInstalledUpdatedAndRemovedWithAllItsVersions) {
  const auto erste = einspielen({.fassung = "1.9"});
  ASSERT_TRUE(erste) << klage(erste);
  EXPECT_EQ(erste->geprueft, 1U);
  EXPECT_EQ(erste->dateizahl, 3U);
  EXPECT_EQ(lager().laden("kunden")->ordner, lager().wurzel() / "kunden/1.9");

  const auto zweite = einspielen({.fassung = "1.10"});
  ASSERT_TRUE(zweite) << klage(zweite);
  EXPECT_THAT(zweite->weitere_fassungen, ElementsAre("1.9"));
  EXPECT_EQ(lager().laden("kunden")->manifest.fassung, "1.10");

  // The same version again replaces its files.
  const auto neu = einspielen({.fassung = "1.10", .dateien{{"index.html", "neu"}}});
  ASSERT_TRUE(neu) << klage(neu);
  EXPECT_EQ(base::datei_lesen(lager().laden("kunden")->ordner / "index.html"), "neu");

  fs::create_directory_symlink(ordner, lager().wurzel() / "kunden/1.9/nach-draussen");
  const auto weg = lager().entfernen("kunden");
  ASSERT_TRUE(weg) << klage(weg);
  EXPECT_THAT(weg->fassungen, ElementsAre("1.10", "1.9"));
  EXPECT_LT(weg->bytes, 2000U) << "files outside were counted";
  EXPECT_TRUE(fs::exists(ordner / "paket.zip"));
  EXPECT_THAT(lager().liste(), IsEmpty());
  EXPECT_EQ(klage(lager().entfernen("kunden")), "Ablage: „kunden“ ist nicht installiert.");
}

TEST_F(ImLager, ARefusedPackageChangesNothingAndLeavesNothingBehind) {
  const Paket gut{.kennung = "andere"};
  ASSERT_TRUE(einspielen(gut));
  const struct {
    Paket paket;
    const char* grund;
  } faelle[] = {
      {{.fassung = ".."}, "„fassung“ enthält Zeichen, die dort nicht stehen dürfen (..)."},
      {{.fassung = ".neu-1"}, "„fassung“ enthält Zeichen"},
      {{.fassung = "aktuell.txt"}, "„fassung“ enthält Zeichen"},
      {{.kennung = "../andere"}, "„kennung“ enthält Zeichen"},
      {{.dazu{{"../../andere/aktuell.txt", "x"}}}, "„Archiveintrag“ ist kein Pfad im Paket"},
      {{.dazu{{"..\\..\\andere\\aktuell.txt", "x"}}}, "„Archiveintrag“ ist kein Pfad im Paket"},
      {{.dazu{{"/etc/x", "x"}}}, "„Archiveintrag“ ist kein Pfad im Paket"},
      {{.dazu{{std::string(300, 'n'), "x"}}}, "„Archiveintrag“ ist zu lang (nnn"},
      {{.dazu{{"index.html", "anders"}}}, "index.html stimmt nicht mit der Prüfliste überein"},
      {{.dazu{{"plugin.json", gut.manifest()}}}, "mehrfach vorhanden"},
      {{.dateien{{"a.html", ""}}},
       "Im Archiv fehlt Einstiegsseite (index.html) — das Paket ist unvollständig."},
  };
  for (const auto& fall : faelle) {
    EXPECT_THAT(klage(einspielen(fall.paket)), HasSubstr(fall.grund));
    EXPECT_THAT(lager().liste(), testing::SizeIs(1)) << fall.grund;
    EXPECT_TRUE(lager().laden("andere")) << fall.grund;
  }
  EXPECT_THAT(klage(lager().einspielen(datei("kein zip"))), HasSubstr("ist kein brauchbares Archiv: "));
  EXPECT_EQ(klage(lager().einspielen(datei(server::zip({{"innen/plugin.json", "{}"}})))),
            "Ablage: Im Archiv fehlt plugin.json — das ist kein QXV Vemra-Plugin.");
}

TEST_F(ImLager, AnArchiveCannotFillTheDiskBehindAFalseSize) {
  const fs::path pfad = datei(Paket{}.zip());
  constexpr uint32_t wahr = 3'000'017, behauptet = 17;
  const string nullen(wahr, '\0');
  zip_t* archiv = zip_open(pfad.c_str(), 0, nullptr);
  zip_file_add(archiv, "bombe", zip_source_buffer(archiv, nullen.data(), nullen.size(), 0), 0);
  ASSERT_EQ(zip_close(archiv), 0);
  string bytes = *base::datei_lesen(pfad);
  const auto vier = [](uint32_t zahl) { return string(reinterpret_cast<const char*>(&zahl), 4); };
  ASSERT_THAT(bytes, HasSubstr(vier(wahr)));
  bytes = base::replace_all(bytes, vier(wahr), vier(behauptet));
  EXPECT_THAT(klage(lager().einspielen(datei(bytes))), HasSubstr("bombe liess sich nicht entpacken: "));
  EXPECT_THAT(lager().liste(), IsEmpty());
}

TEST_F(ImLager, WhatAPackageSaysAboutItselfCannotFillTheMemory) {
  const string viel(17 << 20, '\n');
  const Paket paket{};
  const string manifest = base::replace_all(paket.manifest(), base::hex(base::sha256(paket.liste())),
                                            base::hex(base::sha256(viel)));
  EXPECT_THAT(klage(lager().einspielen(datei(
                  server::zip({{"plugin.json", manifest}, {"dateien.sha256", viel}, {"index.html", ""}})))),
              HasSubstr("zu groß"));
  ASSERT_TRUE(einspielen({.dazu{{"LIZENZ.txt", viel}}}));
  EXPECT_THAT(klage(lager().lizenzdatei("kunden", "LIZENZ.txt")), HasSubstr("zu groß"));
}

TEST_F(ImLager, AnInstallationThatIsCancelledLeavesNothingBehindAndWorksTheNextTime) {
  std::ofstream(ordner / "k.zip", std::ios::binary)
      << Paket{.dateien{{"index.html", string(5'000'000, 'x')}}}.zip();
  const server::HttpServer firma(std::make_shared<server::FolderService>(ordner), /*tls=*/true);
  const base::http::Client netz({.ca_files = {server::ca_file()}});
  const auto laden = [&](std::stop_source stop, bool abbrechen) {
    return herunterladen(
        netz, firma.url() + "/k.zip", ordner / "geladen.zip",
        [&](uint64_t geholt, uint64_t gesamt) {
          EXPECT_LE(geholt, gesamt);
          if (abbrechen) stop.request_stop();
        },
        stop.get_token());
  };
  EXPECT_THAT(klage(laden({}, true)), HasSubstr(abgebrochen));
  const auto geladen = laden({}, false);
  ASSERT_TRUE(geladen) << klage(geladen);
  EXPECT_EQ(*geladen, fs::file_size(ordner / "k.zip"));

  std::stop_source stop;
  stop.request_stop();
  EXPECT_THAT(klage(lager().einspielen(ordner / "geladen.zip", stop.get_token())), HasSubstr(abgebrochen));
  EXPECT_FALSE(fs::exists(lager().wurzel() / "kunden"));
  EXPECT_TRUE(lager().einspielen(ordner / "geladen.zip"));
}

// Kills a process that installs at any moment, many times over.
TEST_F(ImLager, AfterAKillTheOldVersionOrTheNewOneIsThereComplete) {
  const auto paket = [&](const string& fassung, char zeichen) {
    Paket eines{.fassung = fassung};
    for (int i = 0; i < 20; ++i) eines.dateien["datei" + std::to_string(i)] = string(5000, zeichen);
    const fs::path pfad = ordner / (fassung + zeichen + ".zip");
    std::ofstream(pfad, std::ios::binary) << eines.zip();
    return pfad;
  };
  // Also the same version with other files, which have to change places.
  const fs::path pakete[] = {paket("1", 'a'), paket("1", 'b'), paket("2", 'c')};
  ASSERT_TRUE(lager().einspielen(pakete[0]));

  std::mt19937 zufall(7);
  for (int lauf = 0; lauf < 150; ++lauf) {
    const pid_t kind = ::fork();
    if (kind == 0) {
      Lager eigenes(lager().wurzel());
      for (size_t i = 0;; ++i)
        if (!eigenes.einspielen(pakete[i % 3])) ::_exit(1);
    }
    ::usleep(zufall() % 20'000);
    ::kill(kind, SIGKILL);
    int status = 0;
    ::waitpid(kind, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status)) << "an installation failed after an earlier kill";
    const auto geladen = lager().laden("kunden");
    ASSERT_TRUE(geladen) << klage(geladen);
    const auto geprueft = pruefsummen_pruefen(geladen->ordner, geladen->manifest);
    ASSERT_TRUE(geprueft) << klage(geprueft);
  }
  ASSERT_TRUE(lager().einspielen(pakete[2]));
  for (const auto& eintrag : fs::directory_iterator(lager().wurzel() / "kunden"))
    EXPECT_THAT(eintrag.path().filename().string(),
                testing::AnyOf("1", "2", "aktuell.txt", "aktuell.txt.neu"));
}

TEST_F(ImLager, TheNextStartClearsAwayWhatAKilledInstallationLeft) {
  ASSERT_TRUE(einspielen({}));
  const fs::path kunden = lager().wurzel() / "kunden", andere = lager().wurzel() / "andere";
  // The first installation of a plugin, cut off while it unpacked …
  fs::create_directories(lager().wurzel() / "halb/.neu-1");
  // … one that only had to write its name …
  ASSERT_TRUE(einspielen({.kennung = "andere"}));
  fs::remove(andere / "aktuell.txt");
  // … and one that was about to replace the same version, whose old files wait under another name.
  fs::create_directory(kunden / ".neu-1.0");
  fs::rename(kunden / "1.0", kunden / ".neu-~1.0");

  lager().aufraeumen();
  const auto liste = lager().liste();
  ASSERT_EQ(liste.size(), 2U);
  EXPECT_TRUE(liste[0]) << klage(liste[0]);
  EXPECT_TRUE(liste[1]) << klage(liste[1]);
  EXPECT_FALSE(fs::exists(lager().wurzel() / "halb"));
  EXPECT_FALSE(fs::exists(kunden / ".neu-1.0"));
}

TEST_F(ImLager, WhatIsWrongWithAnInstalledPluginIsSaidInTheListAndByTheCheck) {
  ASSERT_TRUE(einspielen({}));
  const auto geladen = *lager().laden("kunden");
  std::ofstream(geladen.ordner / "index.html") << "verfälscht";
  EXPECT_EQ(klage(pruefsummen_pruefen(geladen.ordner, geladen.manifest)),
            "Ablage: index.html stimmt nicht mit der Prüfliste überein — das Paket ist beschädigt.");
  std::ofstream(geladen.ordner / "dateien.sha256") << "";
  EXPECT_THAT(klage(pruefsummen_pruefen(geladen.ordner, geladen.manifest)),
              HasSubstr("passt nicht zum Manifest"));

  fs::rename(lager().wurzel() / "kunden", lager().wurzel() / "umbenannt");
  fs::create_directory(lager().wurzel() / "leer");
  const auto liste = lager().liste();
  ASSERT_EQ(liste.size(), 2U);
  EXPECT_THAT(klage(liste[0]), HasSubstr("Ablage: „leer“ ist nicht installiert ("));
  EXPECT_THAT(klage(liste[1]), HasSubstr("nennt sich „kunden“, liegt aber unter „umbenannt“."));
}

}  // namespace
}  // namespace tamrek_plugin
