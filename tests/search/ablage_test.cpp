#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <memory>
#include <random>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/testordner.h"
#include "search/vektorindex.h"

// What is left of the vectors when the program ends in the middle of writing them.
namespace tamrek_search {
namespace {

namespace fs = std::filesystem;

using Stand = std::map<std::string, unsigned>;  // keys, and what their vectors are made from

std::vector<float> vektor(unsigned saat) {
  std::mt19937 zufall(saat);
  std::normal_distribution<float> wert;
  std::vector<float> vektor(64);
  for (float& zahl : vektor) zahl = wert(zufall);
  return vektor;
}

using Index = std::unique_ptr<Vektorindex>;

Index oeffnen(const fs::path& ordner, uint64_t nachtraege = 20) {
  return std::make_unique<Vektorindex>(ordner, IndexSettings{.nachtraege = nachtraege});
}

void erwarten(const Index& index, const Stand& stand) {
  EXPECT_EQ(index->anzahl(), stand.size());
  for (const auto& [key, saat] : stand) {
    const auto treffer = index->suchen(vektor(saat), 1);
    ASSERT_TRUE(treffer && treffer->size() == 1);
    EXPECT_EQ(treffer->front().key, key);
    EXPECT_GT(treffer->front().score, 0.999f) << key;
  }
}

struct Probe {
  Index index;
  Stand stand;

  void setzen(unsigned nummer, unsigned saat) {
    const std::string key = "anna/" + std::to_string(nummer);
    ASSERT_TRUE(index->ablegen(key, vektor(saat)));
    stand[key] = saat;
  }
  void entfernen(unsigned nummer) {
    const std::string key = "anna/" + std::to_string(nummer);
    index->entfernen(key);
    stand.erase(key);
  }
  void sichern() { ASSERT_TRUE(index->sichern(true) && index->abwarten()); }
};

constexpr const char *vektoren = "vektoren.usearch", *schluessel = "vektoren.schluessel.json",
                     *journal = "vektoren.journal";

void kopieren(const fs::path& von, const fs::path& nach, std::initializer_list<const char*> dateien) {
  for (const char* datei : dateien)
    fs::copy_file(von / datei, nach / datei, fs::copy_options::overwrite_existing);
}

TEST(Vektorablage, SmallChangesLeaveTheLargeFilesAlone) {
  const Testordner ordner;
  Probe probe{oeffnen(ordner.pfad), {}};
  for (unsigned i = 0; i < 1000; ++i) probe.setzen(i, i);
  probe.sichern();
  const std::string vorher = *base::datei_lesen(ordner.pfad / vektoren);
  probe.setzen(2000, 2000);
  probe.sichern();
  EXPECT_TRUE(base::datei_lesen(ordner.pfad / vektoren) == vorher);
  EXPECT_LT(fs::file_size(ordner.pfad / journal), 500u);
}

// Whichever of the files were replaced when the program ended, the same vectors come out of them.
TEST(Vektorablage, ChangesAfterARestartLeaveTheFileThatIsReadAlone) {
  const Testordner ordner;
  Probe probe{oeffnen(ordner.pfad, 10'000), {}};
  for (unsigned i = 0; i < 300; ++i) probe.setzen(i, i);
  probe.sichern();
  const auto vorher = base::datei_lesen(ordner.pfad / vektoren);
  const auto neustart = [&] {
    probe.index.reset();  // lets go of the folder
    probe.index = oeffnen(ordner.pfad, 10'000);
  };
  neustart();
  // New vectors take the places of those that are removed or replaced.
  for (unsigned i = 0; i < 100; ++i) probe.entfernen(i);
  for (unsigned i = 100; i < 200; ++i) probe.setzen(i, 9000 + i);
  for (unsigned i = 300; i < 2000; ++i) probe.setzen(i, i);
  erwarten(probe.index, probe.stand);
  probe.sichern();
  EXPECT_EQ(base::datei_lesen(ordner.pfad / vektoren), vorher);
  neustart();
  erwarten(probe.index, probe.stand);
}

TEST(Vektorablage, EveryStepOfRewritingMayBeTheLast) {
  const Testordner laufend, alt;
  Stand stand;
  {
    Probe probe{oeffnen(laufend.pfad), {}};
    for (unsigned i = 0; i < 30; ++i) probe.setzen(i, i);
    probe.sichern();
    kopieren(laufend.pfad, alt.pfad, {vektoren, schluessel});
    probe.setzen(3, 103);
    probe.entfernen(29);  // its number is free after a restart
    probe.setzen(40, 40);
    probe.sichern();
    stand = probe.stand;
  }
  kopieren(laufend.pfad, alt.pfad, {journal});
  {
    Probe probe{oeffnen(laufend.pfad), stand};
    for (unsigned i = 41; i < 65; ++i) probe.setzen(i, i);
    probe.entfernen(40);
    probe.setzen(4, 104);
    probe.sichern();  // enough to write the large files anew
    stand = probe.stand;
  }
  ASSERT_FALSE(base::datei_lesen(laufend.pfad / schluessel) == base::datei_lesen(alt.pfad / schluessel));

  const std::initializer_list<const char*> alte_dateien[] = {{}, {schluessel}, {schluessel, vektoren}};
  for (const auto& alte : alte_dateien) {
    SCOPED_TRACE(alte.size());
    const Testordner ordner;
    kopieren(laufend.pfad, ordner.pfad, {vektoren, schluessel, journal});
    kopieren(alt.pfad, ordner.pfad, alte);
    {
      Probe probe{oeffnen(ordner.pfad), stand};
      erwarten(probe.index, stand);
      probe.setzen(80, 80);  // goes on from there
      probe.sichern();
      probe.setzen(81, 81);
      probe.sichern();
      stand = probe.stand;
    }
    erwarten(oeffnen(ordner.pfad), stand);
    stand.erase("anna/80");
    stand.erase("anna/81");
  }
}

TEST(Vektorablage, TornEndIsCutOff) {
  const Testordner ordner;
  Stand stand;
  {
    Probe probe{oeffnen(ordner.pfad), {}};
    for (unsigned i = 0; i < 3; ++i) {
      probe.setzen(i, i);
      probe.sichern();
    }
    stand = probe.stand;
    probe.setzen(1, 101);
    probe.sichern();
  }
  const std::string ganz = *base::datei_lesen(ordner.pfad / journal);
  std::string verdreht = ganz;
  verdreht[ganz.size() - 20] ^= 1;
  for (const std::string& rest : {ganz.substr(0, ganz.size() - 1), ganz.substr(0, ganz.size() - 270),
                                  verdreht, ganz.substr(0, ganz.size() - 200) + std::string(200, '\0')}) {
    ASSERT_TRUE(base::datei_ersetzen(ordner.pfad / journal, rest));
    Stand danach;
    {
      Probe probe{oeffnen(ordner.pfad), stand};
      erwarten(probe.index, stand);
      probe.setzen(7, 7);
      probe.sichern();
      danach = probe.stand;
    }
    erwarten(oeffnen(ordner.pfad), danach);
  }
}

// Vectors of two models have nothing to do with each other.
TEST(Vektorablage, AnotherModelStartsOver) {
  const Testordner ordner;
  std::string altes_journal;
  {
    Probe probe{oeffnen(ordner.pfad), {}};
    for (unsigned i = 0; i < 5; ++i) {
      probe.setzen(i, i);
      probe.sichern();
    }
    altes_journal = *base::datei_lesen(ordner.pfad / journal);
    ASSERT_EQ(probe.index->breite_setzen(64, /*auf_jeden_fall=*/true), true);
    ASSERT_TRUE(probe.index->abwarten());
    EXPECT_FALSE(fs::exists(ordner.pfad / journal));
  }
  ASSERT_TRUE(base::datei_ersetzen(ordner.pfad / journal, altes_journal));
  erwarten(oeffnen(ordner.pfad), {});
}

// What was reported as saved is there after the process was killed, at whatever moment that was.
TEST(Vektorablage, KilledProcessLosesNothingThatWasSaved) {
  const Testordner ordner;
  std::mt19937 zufall(5);
  Stand stand;
  unsigned naechste = 0;
  for (int runde = 0; runde < 25; ++runde) {
    int rohr[2];
    ASSERT_EQ(pipe(rohr), 0);
    const pid_t kind = fork();
    if (kind == 0) {
      auto index = oeffnen(ordner.pfad, 7);
      for (unsigned i = naechste;; ++i) {
        const std::string key = "anna/" + std::to_string(i % 40);
        if (!index->ablegen(key, vektor(i)) || !index->sichern(true) || !index->abwarten()) _exit(1);
        if (write(rohr[1], &i, sizeof i) != sizeof i) _exit(1);
      }
    }
    close(rohr[1]);
    const unsigned bis = naechste + 5 + zufall() % 20;
    unsigned gesichert = 0;
    while (read(rohr[0], &gesichert, sizeof gesichert) == sizeof gesichert) {
      stand["anna/" + std::to_string(gesichert % 40)] = gesichert;
      if (gesichert == bis) {
        usleep(zufall() % 3000);
        kill(kind, SIGKILL);
      }
    }
    close(rohr[0]);
    int ende = 0;
    waitpid(kind, &ende, 0);
    ASSERT_TRUE(WIFSIGNALED(ende));
    naechste = gesichert + 1;

    // One more may have been written than was reported.
    const auto index = oeffnen(ordner.pfad, 7);
    const std::string offen = "anna/" + std::to_string(naechste % 40);
    if (const auto treffer = index->suchen(vektor(naechste), 1);
        treffer && !treffer->empty() && treffer->front().score > 0.999f)
      stand[offen] = naechste;
    erwarten(index, stand);
    ASSERT_FALSE(HasFailure()) << "round " << runde;
  }
}

}  // namespace
}  // namespace tamrek_search
