#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <future>
#include <random>
#include <thread>

#include "base/bald.h"
#include "base/haltung.h"
#include "base/leistung.h"
#include "hilfen.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/loeschen.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/rettung.h"
#include "store/suche.h"
#include "store/textindex.h"

// What somebody else does while this thread waits for the disk.
static thread_local std::function<void()> beim_sichern;
extern "C" int fdatasync(int datei) {
  if (beim_sichern) beim_sichern();
  return fsync(datei);
}

// Several connections to one file, and processes that end in the middle of their work.
namespace tamrek_store {
namespace {

using std::chrono::milliseconds;
using Uhr = std::chrono::steady_clock;

TEST(Gleichzeitig, ManyConnectionsOpenANewFileAtOnce) {
  for (int runde = 0; runde < 5; ++runde) {
    Ordner ordner;
    std::vector<pid_t> kinder;
    for (int i = 0; i < 6; ++i) {
      const pid_t kind = fork();
      if (kind == 0) {
        auto store = Store::open(ordner.datei());
        if (!store) fprintf(stderr, "%s\n", store.error().text().c_str());
        _exit(store && set_meta(*store, std::to_string(i), "da") ? 0 : 1);
      }
      kinder.push_back(kind);
    }
    for (const pid_t kind : kinder) {
      int status = 0;
      waitpid(kind, &status, 0);
      EXPECT_EQ(status, 0);
    }
    EXPECT_EQ(sql(ordner.datei(), "SELECT COUNT(*) FROM meta WHERE value = 'da'"), "6");
  }
}

// By its longest hold. Who had to wait kept nobody from anything.
TEST(Gleichzeitig, TheLogNamesWhoKeepsOthersFromWriting) {
  const Ordner ordner;
  tamrek::leistung::oeffnen(ordner.pfad);
  Store langer = ok(Store::open(ordner.datei())), kurzer = ok(Store::open(ordner.datei()));
  const auto log = [] { return tamrek::leistung::auszug().value_or(""); };
  static int lauf = 0;  // of a test that is repeated: the log gets new records only
  const std::string lang = "lang-" + std::to_string(++lauf);
  int versuche = 0;  // a busy machine may stop the short one for long, too
  EXPECT_TRUE(bald([&] {
    const std::string name = "kurz-" + std::to_string(++versuche) + "/" + std::to_string(lauf);
    std::promise<void> gesperrt;
    std::jthread faden([&] {
      const tamrek::leistung::Taetigkeit taetigkeit(lang);
      ok(langer.gebuendelt([&]() -> Result<void> {
        gesperrt.set_value();
        std::this_thread::sleep_for(milliseconds(100));
        return {};
      }));
    });
    gesperrt.get_future().wait();
    const tamrek::leistung::Taetigkeit taetigkeit(name);
    ok(set_meta(kurzer, "a", name));
    return !log().contains(name);
  }));
  EXPECT_THAT(log(), testing::ContainsRegex("\tgehalten\t[1-9][0-9][0-9]+\ttamrek.db: " + lang + "\n"));
}

TEST(Gleichzeitig, WritersTakeTurnsAndReadersNeverWait) {
  Ordner ordner;
  {
    Store store = ok(Store::open(ordner.datei()));
    for (int i = 0; i < 200; ++i) ok(upsert_message(store, nachricht("alt" + std::to_string(i))));
  }
  std::atomic<bool> fertig = false;
  std::vector<std::jthread> schreiber;
  for (int t = 0; t < 4; ++t)
    schreiber.emplace_back([&, t] {
      Store store = ok(Store::open(ordner.datei()));
      for (int i = 0; i < 150; ++i) {
        const std::string id = std::to_string(t) + "/" + std::to_string(i);
        ok(upsert_message(store, nachricht(id)));
        ok(set_read(store, "konto", id, true));
        ok(baseline_merken(store, "konto", "eingang", {id}));
        if (i % 3 == 0) ok(austragen(store, tamrek_store::Eintragsart::mail, "konto", id));
      }
    });
  std::jthread leser([&] {
    Store store = ok(Store::open(ordner.datei()));
    while (!fertig) {
      EXPECT_GE(ok(mailliste(store, "konto", "eingang")).size(), 200u);
      EXPECT_GE(ok(volltext_suchen(store, "betreff", {}, 1, false)).gesamt, 200u);
    }
  });
  for (auto& einer : schreiber) einer.join();

  // One holds the file for writing; reading goes on at once, and another writer waits its turn.
  Store store = ok(Store::open(ordner.datei()));
  sqlite3* sperre = nullptr;
  sqlite3_open(ordner.datei().c_str(), &sperre);
  ASSERT_EQ(sqlite3_exec(sperre, "BEGIN IMMEDIATE; DELETE FROM messages", nullptr, nullptr, nullptr),
            SQLITE_OK);
  const auto dauer = kuerzeste(milliseconds(1000), [&] {
    const auto anfang = Uhr::now();
    EXPECT_EQ(ok(message_count(store, "konto")), 200u + 4 * 100);
    return Uhr::now() - anfang;
  });
  EXPECT_LT(dauer, milliseconds(1000));
  std::jthread loesen([&] {
    std::this_thread::sleep_for(milliseconds(200));
    sqlite3_exec(sperre, "ROLLBACK", nullptr, nullptr, nullptr);
    sqlite3_close(sperre);
  });
  ok(set_meta(store, "a", "1"));
  loesen.join();
  fertig = true;
  leser.join();
  EXPECT_EQ(befund(ordner.datei()), "ok");
}

// A saved draft, say, of which its server has just heard.
TEST(Gleichzeitig, AMessageIsThereWhileItGetsAnotherId) {
  const Ordner ordner;
  Store einer = ok(Store::open(ordner.datei())), anderer = ok(Store::open(ordner.datei()));
  ok(upsert_message(einer, nachricht("0")));
  std::atomic<bool> fertig = false;
  std::jthread schreiber([&] {
    for (int i = 0; i < 200; ++i)
      ok(umbenennen(einer, Eintragsart::mail, "konto", std::to_string(i), std::to_string(i + 1)));
    fertig = true;
  });
  int fehlte = 0;
  while (!fertig) {
    const auto da = ok(gezeigte_nachricht(anderer, "konto", "0"));
    fehlte += !da || ok(empfaenger_von(anderer, "konto", da->id)).to.empty() ? 1 : 0;
  }
  EXPECT_EQ(fehlte, 0);
}

TEST(Gleichzeitig, OthersWriteWhileSomebodyWaitsForTheDisk) {
  const Ordner ordner;
  Store einer = ok(Store::open(ordner.datei())), anderer = ok(Store::open(ordner.datei()));
  ok(ensure_account(einer, "konto", "Konto"));
  const std::pair<const char*, std::function<Result<void>()>> was[] = {
      {"what must outlive a power cut",
       [&] { return einer.dauerhaft([&] { return set_meta(einer, "a", "1"); }); }},
      {"the safety copy", [&] { return sicherheitskopie_erneuern(ordner.datei()); }},
      {"emptying the log", [&] { return einer.db().run("PRAGMA wal_checkpoint(PASSIVE)"); }}};
  for (const auto& [name, tun] : was) {
    int mal = 0;
    beim_sichern = [&] { ok(set_meta(anderer, "b", std::to_string(++mal))); };
    ok(tun());
    beim_sichern = nullptr;
    EXPECT_GT(mal, 0) << name;
  }
}

TEST(Gleichzeitig, ALongLogIsEmptiedWithoutTheOneWhoWrites) {
  const Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  const std::string text(100'000, 'x');
  for (int i = 0; i < 300; ++i) ok(set_meta(store, std::to_string(i), text));
  EXPECT_TRUE(bald([&] { return std::filesystem::file_size(ordner.datei()) > 100 * text.size(); }));
}

TEST(Gleichzeitig, OthersWriteWhileAMailboxIsRemoved) {
  Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  constexpr uint64_t alle = 1500;
  ok(store.gebuendelt([&]() -> Result<void> {
    for (uint64_t i = 0; i < alle; ++i) TRY(upsert_message(store, nachricht(std::to_string(i))));
    return {};
  }));
  // In every pause, a change by somebody else gets through.
  std::vector<uint64_t> uebrig{alle};
  const auto db = ok(Datenbank::open(ordner.datei()));
  db->on_change([&] {
    uebrig.push_back(ok(message_count(store, "konto")));
    ok(set_meta(store, "uebrig", std::to_string(uebrig.back())));
  });
  const auto weg = ok(nachrichten_vorab_loeschen(*db, alle_des_kontos, "konto"));
  EXPECT_EQ(weg.size(), alle - uebrig.back());
  EXPECT_LE(uebrig.back(), 200u);
  for (size_t i = 1; i < uebrig.size(); ++i) EXPECT_LE(uebrig[i - 1] - uebrig[i], 200u);
}

TEST(Gleichzeitig, NotingAllMailForTheIndexGoesOnWhereItWasCutOff) {
  Store store = ok(Store::open_in_memory());
  for (const char* id : {"a", "b", "c"}) ok(upsert_message(store, nachricht(id)));
  const auto offen = [&] { return ids(ok(textindex_offen(store, 0, 10))); };
  ok(textindex_alles(store, true));
  EXPECT_THAT(offen(), ElementsAre("a", "b", "c"));
  ok(textindex_alles(store, false));
  EXPECT_THAT(offen(), ElementsAre("a", "b", "c"));
  ok(textindex_erledigt(store, std::numeric_limits<int64_t>::max()));
  ok(set_meta(store, "textindex_ab", "1"));  // as a kill after the first message leaves it
  ok(textindex_alles(store, false));
  EXPECT_THAT(offen(), ElementsAre("b", "c"));
}

TEST(Gleichzeitig, TheSafetyCopyIsMadeWhileSomebodyWrites) {
  Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));
  ok(ensure_account(store, "konto", "Konto"));
  ok(store.gebuendelt([&]() -> Result<void> {
    TRY(set_meta(store, "a", "1"));
    return sicherheitskopie_erneuern(ordner.datei());
  }));
  EXPECT_EQ(sql(ordner.pfad / "tamrek-sicherheitskopie.db", "SELECT id FROM accounts"), "konto");
}

// The writer tells of every message after it is stored; then it dies at a random moment.
TEST(Gleichzeitig, AKilledProcessLosesNothingCommitted) {
  std::mt19937 zufall(20240607);
  Ordner ordner;
  ok(Store::open(ordner.datei()));
  std::set<std::string> bestaetigt;
  for (int runde = 0; runde < 25; ++runde) {
    int rohr[2];
    ASSERT_EQ(pipe(rohr), 0);
    const pid_t kind = fork();
    if (kind == 0) {
      Store store = ok(Store::open(ordner.datei()));
      for (int i = 0;; ++i) {
        auto message = nachricht(std::to_string(runde) + "/" + std::to_string(i));
        message.body_text = "Wort" + std::to_string(i) + std::string(3000, ' ') + "Ende";
        ok(upsert_message(store, message));
        if (i % 4 == 3) {  // changes and removals are in the air as well
          message.id = std::to_string(runde) + "/" + std::to_string(i - 3);
          message.body_text = "geändert";
          ok(upsert_message(store, message));
        }
        const std::string zeile = std::to_string(runde) + "/" + std::to_string(i) + "\n";
        if (write(rohr[1], zeile.data(), zeile.size()) < 0) _exit(1);
      }
    }
    close(rohr[1]);
    std::string gemeldet;
    const auto hoere = [&] {
      char puffer[4096];
      const ssize_t n = read(rohr[0], puffer, sizeof puffer);
      if (n > 0) gemeldet.append(puffer, static_cast<size_t>(n));
      return n > 0;
    };
    // So many it gets done on a busy machine, too.
    const auto genug = static_cast<ptrdiff_t>(zufall() % 20);
    while (std::ranges::count(gemeldet, '\n') < genug && hoere()) {
    }
    std::this_thread::sleep_for(std::chrono::microseconds(zufall() % 10'000));
    kill(kind, SIGKILL);
    waitpid(kind, nullptr, 0);
    while (hoere()) {
    }
    close(rohr[0]);
    for (size_t i = 0, ende; (ende = gemeldet.find('\n', i)) != gemeldet.npos; i = ende + 1)
      bestaetigt.insert(gemeldet.substr(i, ende - i));

    Store danach = ok(Store::open(ordner.datei()));
    const auto vorhanden = ids(ok(mailliste(danach, "konto")));
    const std::set<std::string> gespeichert(vorhanden.begin(), vorhanden.end());
    EXPECT_TRUE(std::ranges::includes(gespeichert, bestaetigt)) << "round " << runde;
    ASSERT_EQ(befund(ordner.datei()), "ok") << "round " << runde;
  }
  EXPECT_GT(bestaetigt.size(), 100u);
}

}  // namespace
}  // namespace tamrek_store
