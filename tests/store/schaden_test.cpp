#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <fstream>
#include <functional>
#include <random>
#include <thread>

#include "hilfen.h"
#include "store/aufgaben.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/notizen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/rettung.h"
#include "store/suche.h"

// What accidents do to the files of a database, and what is left of the notes and tasks that exist only here.
namespace tamrek_store {
namespace {

namespace fs = std::filesystem;

constexpr int gesicherte = 200, spaetere = 5;  // notes that are in the safety copy, and that came after it

// A computer that was switched off in the middle: the newest changes are still in the log.
class Bestand {
public:
  Bestand() {
    const Ordner lebend;
    Store store = ok(Store::open(lebend.datei()));
    ok(ensure_account(store, "konto", "Konto"));
    ok(enqueue(store, brief("qd-1")));
    for (int i = 0; i < 300; ++i) ok(upsert_message(store, nachricht("m" + std::to_string(i))));
    notieren(store, 0, gesicherte);
    ok(aufgabe_merken(store, {.id = "a1", .account = "konto", .title = "Aufgabe"}));
    ok(ok(Store::open(lebend.datei())).protokoll_leeren());
    ok(notiz_merken(store, {.id = "n0", .account = "konto", .title = "neuer"}));
    ok(sicherheitskopie_erneuern(lebend.datei()));
    notieren(store, gesicherte, gesicherte + spaetere);
    fs::copy(lebend.pfad, vorlage_.pfad);
    neu();
  }
  void neu() const {
    fs::remove_all(ordner.pfad);
    fs::copy(vorlage_.pfad, ordner.pfad);
  }

  fs::path datei() const { return ordner.datei(); }
  fs::path protokoll() const { return ordner.datei().string() + "-wal"; }
  const Ordner ordner;

private:
  static void notieren(Store& store, int von, int bis) {
    for (int i = von; i < bis; ++i)
      ok(notiz_merken(store,
                      {.id = "n" + std::to_string(i), .account = "konto", .body = std::string(900, 'x')}));
  }
  const Ordner vorlage_;
};

void kuerzen(const fs::path& datei, uintmax_t zehntel) {
  fs::resize_file(datei, fs::file_size(datei) * zehntel / 10);
}
void nullen(const fs::path& datei, std::streamoff seite) {
  std::fstream strom(datei, std::ios::binary | std::ios::in | std::ios::out);
  strom.seekp(seite * 4096);
  strom << std::string(4096, '\0');
}
int notizen(const fs::path& datei) {
  return std::stoi("0" + sql(datei, "SELECT COUNT(*) FROM notizen"));
}

TEST(Schaden, NothingThatIsInTheSafetyCopyIsEverLost) {
  const Bestand bestand;
  std::mt19937 zufall(7);
  const auto seiten = static_cast<std::streamoff>(fs::file_size(bestand.datei()) / 4096);
  std::vector<std::pair<std::string, std::function<void()>>> faelle = {
      {"first page of zeros", [&] { nullen(bestand.datei(), 0); }},
      {"0 bytes", [&] { fs::resize_file(bestand.datei(), 0); }},
      {"0 bytes and no log",
       [&] {
         fs::resize_file(bestand.datei(), 0);
         fs::remove(bestand.protokoll());
       }},
      {"missing", [&] { fs::remove(bestand.datei()); }},
      {"missing with its log",
       [&] {
         fs::remove(bestand.datei());
         fs::remove(bestand.protokoll());
       }},
      {"log missing", [&] { fs::remove(bestand.protokoll()); }},
  };
  for (uintmax_t zehntel = 1; zehntel < 10; zehntel += 4) {
    faelle.emplace_back("cut at " + std::to_string(zehntel) + "/10",
                        [&, zehntel] { kuerzen(bestand.datei(), zehntel); });
    faelle.emplace_back("cut at " + std::to_string(zehntel) + "/10, log missing", [&, zehntel] {
      kuerzen(bestand.datei(), zehntel);
      fs::remove(bestand.protokoll());
    });
    faelle.emplace_back("log cut at " + std::to_string(zehntel) + "/10",
                        [&, zehntel] { kuerzen(bestand.protokoll(), zehntel); });
  }
  for (int i = 0; i < 4; ++i) {
    const auto seite = static_cast<std::streamoff>(zufall() % static_cast<unsigned>(seiten));
    faelle.emplace_back("page " + std::to_string(seite) + " of zeros",
                        [&, seite] { nullen(bestand.datei(), seite); });
  }
  for (const auto& [name, schaden] : faelle) {
    bestand.neu();
    schaden();
    // The file may look sound until somebody comes across the damage.
    std::ofstream(schadensmarke(bestand.datei())).flush();
    const auto gerettet = datenbank_retten(bestand.datei(), 7);
    ASSERT_TRUE(gerettet) << name << ": " << gerettet.error().text();
    Store store = ok(Store::open(bestand.datei()));
    while (ok(volltext_aufbauen(store, 100)) > 0) {
    }
    EXPECT_EQ(befund(bestand.datei()), "ok") << name;
    EXPECT_GE(notizen(bestand.datei()), gesicherte) << name;
    EXPECT_EQ(ok(notiz_lesen(store, "konto", "n0")).value_or(tamrek_core::Note{}).title, "neuer") << name;
    EXPECT_TRUE(ok(aufgabe_lesen(store, "konto", "a1"))) << name;
    EXPECT_EQ(ok(outbox_inhalt(store, "qd-1")).value().payload, "Brief") << name;
    ok(sicherheitskopie_erneuern(bestand.datei()));
    EXPECT_EQ(ok(datenbank_retten(bestand.datei(), 8)).has_value(), false) << name;
  }
}

// Four threads write notes all the time, each on a connection that was open before the damage.
class Schreiber {
public:
  explicit Schreiber(const fs::path& datei) {
    for (int t = 0; t < 4; ++t)
      faeden_.emplace_back([&, datei, t] {
        Store store = ok(Store::open(datei));
        for (int i = 0; !fertig_; ++i) {
          const auto id = "neu-" + std::to_string(t) + "-" + std::to_string(i);
          const bool ging = notiz_merken(store, {.id = id, .account = "konto"}).has_value();
          ++(ging ? geschrieben : gescheitert);
        }
      });
    weiter();
  }
  ~Schreiber() { aufhoeren(); }
  void weiter() const {
    for (const int bisher = geschrieben; geschrieben < bisher + 100;) std::this_thread::yield();
  }
  void aufhoeren() {
    fertig_ = true;
    faeden_.clear();
  }
  std::atomic<int> geschrieben = 0, gescheitert = 0;

private:
  std::atomic<bool> fertig_ = false;
  std::vector<std::jthread> faeden_;
};

// Others go on with their work: what was done before is there, and so is what they do from then on.
TEST(Schaden, IsMendedWhileOthersWork) {
  const Bestand bestand;
  Store ansicht = ok(Store::open(bestand.datei()));
  (void)ok(sync_state(ansicht, "konto", "eingang"));
  Schreiber andere(bestand.datei());
  // A page of the messages: the notes are still read and written.
  const auto seite =
      std::stol(sql(bestand.datei(), "SELECT rootpage FROM sqlite_schema WHERE name = 'messages'"));
  sql(bestand.datei(), "PRAGMA wal_checkpoint(PASSIVE)");
  nullen(bestand.datei(), seite - 1);
  std::atomic<int> gemeldet = 0;
  bei_schaden([&](const fs::path& datei) { gemeldet += datei == bestand.datei(); });
  {
    Store store = ok(Store::open(bestand.datei()));
    EXPECT_FALSE(message_row(store, "konto", "m1"));
  }
  EXPECT_GT(gemeldet, 0);
  bei_schaden({});
  ASSERT_TRUE(ok(datenbank_retten(bestand.datei(), 7)));
  andere.weiter();
  andere.aufhoeren();
  EXPECT_EQ(notizen(bestand.datei()), gesicherte + spaetere + andere.geschrieben);
  EXPECT_EQ(andere.gescheitert, 0);
  EXPECT_EQ(ok(message_count(ansicht, "konto")), 0u);
  EXPECT_FALSE(set_sync_state(ansicht, "konto", "eingang", "9", 1)) << "the messages before it are gone";
  EXPECT_EQ(ok(sync_state(ansicht, "konto", "eingang")), std::nullopt);
  ok(set_sync_state(ansicht, "konto", "eingang", "1", 1));
  ok(upsert_message(ansicht, nachricht("wieder")));
  EXPECT_EQ(befund(bestand.datei()), "ok");
}

// Whoever has the first page in memory still writes when nobody can open the file any more.
TEST(Schaden, NothingIsWrittenIntoAFileThatIsGivenUp) {
  const Bestand bestand;
  for (int i = 0; i < 5; ++i) {
    bestand.neu();
    Schreiber andere(bestand.datei());
    nullen(bestand.datei(), 0);
    ASSERT_TRUE(ok(datenbank_retten(bestand.datei(), 7)));
    andere.weiter();
    andere.aufhoeren();
    EXPECT_EQ(notizen(bestand.datei()), gesicherte + spaetere + andere.geschrieben);
    EXPECT_EQ(befund(bestand.datei()), "ok");
  }
}

TEST(Schaden, ADamagedSearchIsMadeAgainFromTheMail) {
  const Bestand bestand;
  Store store = ok(Store::open(bestand.datei()));
  sql(bestand.datei(), "DELETE FROM mail_fts_data WHERE id > 10");
  const auto suchen = [&] { return volltext_suchen(store, "text", {.account = "konto"}, 10, true); };
  EXPECT_FALSE(suchen());
  EXPECT_EQ(ok(datenbank_retten(bestand.datei(), 7))->anlass, Gerettet::Anlass::suche);
  while (ok(volltext_aufbauen(store, 100)) > 0) {
  }
  EXPECT_EQ(ok(suchen()).treffer.size(), 10u);
  EXPECT_EQ(befund(bestand.datei()), "ok");
}

// The copy is the last that is left, whatever becomes of the file meanwhile.
TEST(Schaden, ACopyIsNotReplacedByLess) {
  const Bestand bestand;
  const fs::path kopie = bestand.ordner.pfad / "tamrek-sicherheitskopie.db";
  const std::pair<const char*, std::function<void()>> faelle[] = {
      {"begun anew",
       [&] {
         fs::remove(bestand.datei());
         fs::remove(bestand.protokoll());
         ok(Store::open(bestand.datei()));
       }},
      {"missing",
       [&] {
         fs::remove(bestand.datei());
         fs::remove(bestand.protokoll());
       }},
      {"older", [&] { fs::remove(bestand.protokoll()); }},
      {"cut", [&] { kuerzen(bestand.datei(), 9); }}};
  for (const auto& [name, schaden] : faelle) {
    bestand.neu();
    schaden();
    EXPECT_FALSE(sicherheitskopie_erneuern(bestand.datei())) << name;
    EXPECT_EQ(notizen(kopie), gesicherte) << name;
  }
}

// Killed at any moment, or on a full disk, a rescue has lost nothing, and the next one does it.
TEST(Schaden, ARescueThatIsCutOffBeginsAgain) {
  const Bestand bestand;
  const auto im_kind = [&](const std::function<void()>& tun) {
    const pid_t kind = fork();
    if (kind == 0) {
      tun();
      _exit(0);
    }
    return kind;
  };
  for (int runde = 0; runde < 10; ++runde) {
    bestand.neu();
    kuerzen(bestand.datei(), 4);
    if (runde % 4 == 0) {
      const pid_t kind = im_kind([&] {
        signal(SIGXFSZ, SIG_IGN);
        const auto platz = static_cast<rlim_t>(runde) * 100'000;
        const rlimit grenze{platz, platz};
        setrlimit(RLIMIT_FSIZE, &grenze);
        (void)datenbank_retten(bestand.datei(), runde);
      });
      waitpid(kind, nullptr, 0);
    } else {
      const pid_t kind = im_kind([&] { (void)datenbank_retten(bestand.datei(), runde); });
      usleep(static_cast<useconds_t>(runde) * 12'000);
      kill(kind, SIGKILL);
      waitpid(kind, nullptr, 0);
    }
    ok(datenbank_retten(bestand.datei(), 1000 + runde));
    EXPECT_EQ(notizen(bestand.datei()), gesicherte + spaetere) << "round " << runde;
    EXPECT_EQ(befund(bestand.datei()), "ok") << "round " << runde;
  }
}

}  // namespace
}  // namespace tamrek_store
