#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <functional>

#include "hilfen.h"
#include "store/bergung.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/notizen.h"
#include "store/postausgang.h"
#include "store/rettung.h"

namespace tamrek_store {
namespace {

constexpr const char* beschaedigt =
    "Datenbankfehler: Die Datenbank ist beschädigt. Sie wird wiederhergestellt.";

std::string inhalt(const std::filesystem::path& datei) {
  std::ifstream strom(datei, std::ios::binary);
  return {std::istreambuf_iterator<char>(strom), {}};
}

// Runs the check in a process of its own, whose limits and rights can be taken away. Answers what it says.
template <class F>
std::string im_eigenen_prozess(F&& pruefung) {
  int rohr[2];
  if (pipe(rohr)) return "pipe";
  const pid_t kind = fork();
  if (kind == 0) {
    std::string text;
    try {
      text = pruefung();
    } catch (const std::exception& e) {
      text = e.what();
    }
    const bool geschrieben = write(rohr[1], text.data(), text.size()) >= 0;
    _exit(geschrieben ? 0 : 1);
  }
  close(rohr[1]);
  std::string text;
  char puffer[512];
  for (ssize_t n; (n = read(rohr[0], puffer, sizeof puffer)) > 0;)
    text.append(puffer, static_cast<size_t>(n));
  close(rohr[0]);
  waitpid(kind, nullptr, 0);
  return text;
}

TEST(Oeffnen, KeepsWhatWasStored) {
  Ordner ordner;
  {
    Store store = ok(Store::open(ordner.datei()));
    ok(set_meta(store, "a", "1"));
    EXPECT_TRUE(store.auf_platte());
  }
  Store wieder = ok(Store::open(ordner.datei()));
  EXPECT_EQ(ok(meta(wieder, "a")), "1");
  EXPECT_FALSE(ok(Store::open_in_memory()).auf_platte());
}

TEST(Oeffnen, FilesFromBeforeAFieldOfTheMailListGetItsColumn) {
  Ordner ordner;
  tamrek_core::Message message = nachricht("m1");
  message.kategorien = {"Rot"};
  {
    Store damals = ok(Store::open(ordner.datei()));
    ok(upsert_message(damals, message));
  }
  sql(ordner.datei(), "ALTER TABLE messages DROP COLUMN kategorien");
  Store store = ok(Store::open(ordner.datei()));
  EXPECT_THAT(ok(message_row(store, "konto", "m1"))->kategorien, IsEmpty());
  ok(upsert_message(store, message));
  EXPECT_THAT(ok(message_row(store, "konto", "m1"))->kategorien, ElementsAre("Rot"));
}

TEST(Oeffnen, FilesThatAreNotOursStayAsTheyAre) {
  Ordner ordner;
  std::ofstream(ordner.pfad / "muell.db") << std::string(5000, 'x');
  ok(Store::open(ordner.pfad / "neuer.db"));
  sql(ordner.pfad / "neuer.db", "PRAGMA user_version = 99; PRAGMA journal_mode = DELETE");
  sql(ordner.pfad / "fremd.db", "CREATE TABLE x (y)");
  const std::pair<const char*, const char*> faelle[] = {
      {"muell.db", beschaedigt},
      {"neuer.db",
       "Datenbankfehler: Der Datenbestand stammt aus einer neueren Programmfassung (Stand 99, bekannt ist "},
      {"fremd.db", "Datenbankfehler: Die Datei gehört zu einem anderen Programm."},
      {"fehlt/x.db", "Datenbankfehler: Die Datei lässt sich nicht öffnen."},
  };
  for (const auto& [name, text] : faelle) {
    const std::string vorher = inhalt(ordner.pfad / name);
    const auto store = Store::open(ordner.pfad / name);
    ASSERT_FALSE(store) << name;
    EXPECT_THAT(store.error().text(), testing::StartsWith(text));
    EXPECT_EQ(inhalt(ordner.pfad / name), vorher) << name;
  }
}

// Whatever a job in an older file looks like, it goes on.
TEST(Oeffnen, OnlyNewJobsAreRefusedThatCannotBe) {
  const Ordner ordner;
  ok(Store::open(ordner.datei()));
  const std::string regel =
      sql(ordner.datei(), "SELECT sql FROM sqlite_schema WHERE name = 'outbox_neu_stimmt'");
  sql(ordner.datei(),
      "DROP TRIGGER outbox_neu_stimmt; INSERT INTO outbox (client_token, account, art, nachricht, ziel, "
      "created_at, payload) VALUES ('alt', 'konto', 'Flag', 'm1', 'ordner', 1, '{}');" +
          regel);
  Store store = ok(Store::open(ordner.datei()));
  ok(mark_done_mit_kennung(store, "alt", 5, "m2"));
  EXPECT_TRUE(ok(outbox_stand_von(store, "alt"))->erledigt);

  NeuerAuftrag neuer = brief("neu");
  neuer.ziel = "ordner";
  EXPECT_FALSE(enqueue(store, neuer)) << "a letter goes into no folder";
  neuer.ziel.clear();
  EXPECT_TRUE(ok(enqueue(store, neuer)));
}

// Its mail comes again, and what exists only there is taken over, also into a copy made later.
TEST(Oeffnen, AFileOfAnEarlierBuildIsPutAside) {
  for (const char* damals : {"ALTER TABLE outbox DROP COLUMN betreff; PRAGMA user_version = 12",
                             "DROP TABLE kennungen; PRAGMA user_version = 27"}) {
    const Ordner ordner;
    {
      Store store = ok(Store::open(ordner.datei()));
      ok(ensure_account(store, "konto", "Konto"));
      ok(notiz_merken(store, {.id = "n1", .account = "konto", .title = "Nur hier"}));
      ok(upsert_message(store, nachricht("m1")));
      ok(sicherheitskopie_erneuern(ordner.datei()));
    }
    for (const char* datei : {"tamrek.db", "tamrek-sicherheitskopie.db"}) sql(ordner.pfad / datei, damals);
    EXPECT_EQ(Store::open(ordner.datei()).error().art(), StoreError::Art::frueher) << damals;

    const auto gerettet = ok(datenbank_retten(ordner.datei(), 7));
    ASSERT_TRUE(gerettet) << damals;
    EXPECT_EQ(gerettet->anlass, Gerettet::Anlass::frueher);
    EXPECT_TRUE(inhalt(gerettet->beiseite).contains("Betreff m1"));
    {
      const auto gesichert = ok(vorab_sichern(ordner.datei(), brief("qd-1")));
      Store store = ok(Store::open(ordner.datei()));
      EXPECT_EQ(ok(notiz_lesen(store, "konto", "n1"))->title, "Nur hier");
      EXPECT_EQ(ok(message_count(store, "konto")), 0u);
    }
    std::filesystem::resize_file(ordner.datei(), 0);
    ASSERT_TRUE(ok(datenbank_retten(ordner.datei(), 8)));
    Store store = ok(Store::open(ordner.datei()));
    EXPECT_EQ(ok(accounts(store)), std::vector<std::string>{"konto"});
    EXPECT_EQ(ok(outbox_inhalt(store, "qd-1"))->payload, "Brief");
  }
}

TEST(Oeffnen, DamageIsReportedAndTheRestIsKept) {
  Ordner ordner;
  {
    Store store = ok(Store::open(ordner.datei()));
    ok(ensure_account(store, "konto", "Konto"));
    ok(set_konto_wert(store, "konto", "protokoll", "ews"));
    ok(enqueue(store, brief("qd-1")));
    ok(notiz_merken(store, {.id = "n1-1", .account = "konto", .title = "Nur hier"}));
    for (int i = 0; i < 300; ++i) ok(upsert_message(store, nachricht("m" + std::to_string(i))));
  }
  const auto seite =
      std::stol(sql(ordner.datei(), "SELECT rootpage FROM sqlite_schema WHERE name = 'messages'"));
  {
    std::fstream datei(ordner.datei(), std::ios::binary | std::ios::in | std::ios::out);
    datei.seekp((seite - 1) * 4096);
    datei << std::string(4096, '\x07');
  }
  EXPECT_EQ(ok(datenbank_retten(ordner.datei(), 7)), std::nullopt) << "nobody has come across it";
  {
    Store store = ok(Store::open(ordner.datei()));
    EXPECT_EQ(message_row(store, "konto", "m1").error().text(), beschaedigt);
    EXPECT_FALSE(upsert_message(store, nachricht("neu")));
    ok(set_meta(store, "a", "1"));
  }

  // With the next start there is a sound one, and nothing is lost that exists nowhere else.
  const std::string vorher = inhalt(ordner.datei());
  const auto beiseite = ok(datenbank_retten(ordner.datei(), 7));
  ASSERT_TRUE(beiseite);
  EXPECT_EQ(inhalt(beiseite->beiseite).size(), vorher.size());
  Store store = ok(Store::open(ordner.datei()));
  EXPECT_EQ(ok(meta(store, "a")), "1");
  EXPECT_EQ(ok(konto_wert(store, "konto", "protokoll")), "ews");
  EXPECT_EQ(ok(outbox_inhalt(store, "qd-1")).value().payload, "Brief");
  EXPECT_EQ(ok(notiz_lesen(store, "konto", "n1-1"))->title, "Nur hier");
  EXPECT_EQ(ok(message_count(store, "konto")), 0u);
  EXPECT_EQ(befund(ordner.datei()), "ok");
  EXPECT_EQ(ok(datenbank_retten(ordner.datei(), 8)), std::nullopt);
}

// Whatever a bad disk or a crash does to the file: what exists only here is taken over as far as it is there.
TEST(Oeffnen, TakesOverWhatABrokenFileStillHolds) {
  constexpr int notizen = 2000;
  Ordner ordner;
  const auto datei = ordner.datei();
  const auto zerstoeren = [&](uintmax_t von, size_t anzahl) {
    std::fstream strom(datei, std::ios::binary | std::ios::in | std::ios::out);
    strom.seekp(static_cast<std::streamoff>(von));
    strom << std::string(anzahl, '\x07');
  };
  const auto wurzel = [&](const char* tabelle) {
    return std::stoul(
        sql(datei, std::string("SELECT rootpage FROM sqlite_schema WHERE name = '") + tabelle + "'"));
  };
  struct Fall {
    const char* name;
    std::function<void()> schaden;
    int wenigstens;  // notes that must be there afterwards
  };
  const Fall faelle[] = {
      {"header", [&] { zerstoeren(0, 100); }, notizen},
      {"first bytes", [&] { zerstoeren(0, 16); }, notizen},
      {"encoding and version", [&] { zerstoeren(56, 8); }, notizen},
      {"whole first page", [&] { zerstoeren(0, 4096); }, notizen},
      {"list of tables",
       [&] {  // all of its pages but the first
         std::ifstream strom(datei, std::ios::binary);
         std::string erste(4096, '\0');
         strom.read(erste.data(), 4096);
         const auto zahl = [&](size_t stelle, size_t breite) {
           size_t wert = 0;
           for (size_t i = 0; i < breite; ++i) wert = wert << 8 | static_cast<uint8_t>(erste[stelle + i]);
           return wert;
         };
         ASSERT_EQ(erste[100], 5);
         zerstoeren((zahl(108, 4) - 1) * 4096, 4096);
         for (size_t i = 0; i < zahl(103, 2); ++i)
           zerstoeren((zahl(zahl(112 + 2 * i, 2), 4) - 1) * 4096, 4096);
       },
       notizen},
      {"one page of the notes",
       [&] { zerstoeren((std::filesystem::file_size(datei) / 4096 - 20) * 4096, 4096); }, notizen - 100},
      {"cut in half", [&] { std::filesystem::resize_file(datei, std::filesystem::file_size(datei) / 2); },
       500},
      {"accounts", [&] { zerstoeren((wurzel("accounts") - 1) * 4096, 4096); }, notizen},
      {"unsent mail, which the copy has",
       [&] {
         ok(sicherheitskopie_erneuern(datei));
         zerstoeren((wurzel("outbox") - 1) * 4096, 4096);
       },
       notizen},
  };
  for (const Fall& fall : faelle) {
    std::filesystem::remove_all(ordner.pfad);
    std::filesystem::create_directories(ordner.pfad);
    {
      Store store = ok(Store::open(datei));
      ok(ensure_account(store, "konto", "Konto"));
      ok(enqueue(store, brief("qd-1")));
      ok(store.gebuendelt([&]() -> Result<void> {
        for (int i = 0; i < notizen; ++i)
          TRY(notiz_merken(
              store, {.id = "n" + std::to_string(i), .account = "konto", .body = std::string(300, 'x')}));
        return {};
      }));
    }
    fall.schaden();
    std::ofstream(schadensmarke(datei)).flush();  // as after the first failure
    ASSERT_TRUE(ok(datenbank_retten(datei, 7))) << fall.name;
    Store store = ok(Store::open(datei));
    EXPECT_EQ(ok(outbox_inhalt(store, "qd-1")).value().payload, "Brief") << fall.name;
    EXPECT_GE(std::stoi(sql(datei, "SELECT COUNT(*) FROM notizen")), fall.wenigstens) << fall.name;
    EXPECT_EQ(befund(datei), "ok") << fall.name;
  }
}

// Without its list of tables nobody knows for sure which one begins where.
TEST(Oeffnen, RowsOfAnotherTableAreNotTakenOver) {
  const Ordner ordner;
  const Rohverbindung alt(ordner.pfad / "alt.db", SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE),
      neu(ordner.pfad / "neu.db", SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
  ASSERT_TRUE(alt.ausfuehren(
      "CREATE TABLE x (id INTEGER PRIMARY KEY, titel, zeit);"
      "INSERT INTO x VALUES (1, 'Messe', 5), (2, 1, 7), (3, 'regel', 'Nutzer'), (4, NULL, 6)"));
  ASSERT_TRUE(neu.ausfuehren("CREATE TABLE x (id INTEGER PRIMARY KEY, titel TEXT, zeit INTEGER)"));
  EXPECT_FALSE(ok(zeilen_bergen(neu, alt, "x", "1")).vollstaendig);
  EXPECT_THAT(neu.texte("SELECT id FROM x"), ElementsAre("1", "4"));
}

// A crash may leave the file itself empty and everything in its log.
TEST(Oeffnen, AnEmptyFileIsNotANewOneWhenItsLogIsFull) {
  Ordner ordner;
  const Ordner stand;
  {
    Store store = ok(Store::open(ordner.datei()));
    ok(ensure_account(store, "konto", "Konto"));
    ok(notiz_merken(store, {.id = "n1", .account = "konto", .title = "Nur hier"}));
    std::filesystem::copy(ordner.pfad, stand.pfad, std::filesystem::copy_options::recursive);
  }
  std::filesystem::resize_file(stand.datei(), 0);
  ASSERT_TRUE(ok(datenbank_retten(stand.datei(), 7)));
  Store store = ok(Store::open(stand.datei()));
  EXPECT_EQ(ok(notiz_lesen(store, "konto", "n1"))->title, "Nur hier");

  const Ordner neu;
  std::ofstream(neu.datei()).flush();  // a first start that was ended at once
  EXPECT_EQ(ok(datenbank_retten(neu.datei(), 7)), std::nullopt);
}

// Nothing can be read from nothing: a copy keeps what no provider could give back.
TEST(Oeffnen, WhatExistsOnlyHereOutlivesTheWholeFile) {
  for (const char* rest : {"", "no database at all"})
    for (const bool mit_protokoll : {false, true}) {
      Ordner ordner;
      const Ordner stand;
      {
        Store store = ok(Store::open(ordner.datei()));
        ok(ensure_account(store, "konto", "Konto"));
        ok(enqueue(store, brief("qd-1")));
        ok(enqueue(store, NeuerAuftrag::aus("lese-1", "konto", tamrek_core::MarkRead{"m1", true}, 2)));
        for (const char* id : {"n1", "n2"})
          ok(notiz_merken(store, {.id = id, .account = "konto", .title = id}));
        ok(sicherheitskopie_erneuern(ordner.datei()));
        ok(austragen(store, tamrek_store::Eintragsart::notiz, "konto", "n1"));
        ok(notiz_merken(store, {.id = "n3", .account = "konto", .title = "n3"}));
        ok(sicherheitskopie_erneuern(ordner.datei()));
        sql(ordner.datei(), "PRAGMA wal_checkpoint(TRUNCATE)");
        ok(notiz_merken(store, {.id = "n4", .account = "konto", .title = "n4"}));
        std::filesystem::copy(ordner.pfad, stand.pfad, std::filesystem::copy_options::recursive);
      }
      if (!mit_protokoll) std::filesystem::remove(stand.datei().string() + "-wal");
      std::ofstream(stand.datei(), std::ios::trunc) << rest;
      ASSERT_TRUE(ok(datenbank_retten(stand.datei(), 3'600'000)));
      Store store = ok(Store::open(stand.datei()));
      EXPECT_EQ(ok(accounts(store)), std::vector<std::string>{"konto"});
      EXPECT_EQ(sql(stand.datei(), "SELECT group_concat(id) FROM (SELECT id FROM notizen ORDER BY id)"),
                mit_protokoll ? "n2,n3,n4" : "n2,n3");
      EXPECT_EQ(ok(outbox_inhalt(store, "qd-1")).value().payload, "Brief");
      EXPECT_EQ(ok(outbox_stand(store, haengt_ab)).haengend, 1u) << "it may have been sent meanwhile";
      EXPECT_FALSE(ok(outbox_inhalt(store, "lese-1")));
    }
}

// The user has been told that it is on its way.
TEST(Oeffnen, MailThatWasJustAcceptedOutlivesTheWholeFile) {
  const Ordner ordner;
  constexpr int64_t stunde = 3'600'000;
  {
    Store store = ok(Store::open(ordner.datei()));
    ok(ensure_account(store, "konto", "Konto"));
    for (const char* marke : {"qd-1-versandt", "qd-2-offen"}) {
      NeuerAuftrag neuer = brief(marke);
      if (neuer.client_token == "qd-1-versandt") neuer.brief = "fenster";
      const auto gesichert = ok(vorab_sichern(ordner.datei(), neuer));
      ok(enqueue(store, neuer));
    }
    ok(mark_done_mit_kennung(store, "qd-1-versandt", 2, std::nullopt));
    ok(sicherheitskopie_erneuern(ordner.datei(), "outbox"));
    const auto gesichert = ok(vorab_sichern(ordner.datei(), brief("qd-3-neu", stunde)));
  }
  std::filesystem::resize_file(ordner.datei(), 0);
  ASSERT_TRUE(ok(datenbank_retten(ordner.datei(), stunde + 1000)));
  Store store = ok(Store::open(ordner.datei()));
  std::vector<std::string> offene;
  for (const auto& jeder : ok(outbox_offen(store, "konto"))) {
    offene.push_back(jeder.client_token);
    EXPECT_EQ(jeder.attempts, jeder.created_at == stunde ? 0 : haengt_ab)
        << "what is older may have been sent and moved";
  }
  EXPECT_EQ(offene, (std::vector<std::string>{"qd-2-offen", "qd-3-neu"}));
  EXPECT_TRUE(ok(briefmarke(store, "fenster", tamrek_core::Auftragsart::Send)))
      << "its window may send it again";
}

TEST(Oeffnen, WithoutRightToWriteItFailsAtOnce) {
  Ordner ordner;
  {
    Store store = ok(Store::open(ordner.datei()));
    ok(set_meta(store, "a", "1"));
  }
  std::filesystem::permissions(ordner.datei(), std::filesystem::perms(0444));
  std::filesystem::permissions(ordner.pfad, std::filesystem::perms(0555));
  const auto versuch = [&](const char* name) {
    return im_eigenen_prozess([&] {
      if (getuid() == 0 && (setgid(65534) || setuid(65534))) return std::string("setuid");
      const auto store = Store::open(ordner.pfad / name);
      return store ? std::string("opened") : store.error().text();
    });
  };
  EXPECT_EQ(versuch("tamrek.db"), "Datenbankfehler: Die Datei ist schreibgeschützt.");
  EXPECT_EQ(versuch("neu.db"), "Datenbankfehler: Die Datei lässt sich nicht öffnen.");
  std::filesystem::permissions(ordner.pfad, std::filesystem::perms(0755));
  std::filesystem::permissions(ordner.datei(), std::filesystem::perms(0644));
  Store store = ok(Store::open(ordner.datei()));
  EXPECT_EQ(ok(meta(store, "a")), "1");
}

// A limit on the size of files acts like a full disk.
TEST(Oeffnen, AFullDiskIsReportedAndLosesNothing) {
  Ordner ordner;
  const std::string gespeichert = im_eigenen_prozess([&] {
    signal(SIGXFSZ, SIG_IGN);
    Store store = ok(Store::open(ordner.datei()));
    const rlimit grenze{1'500'000, 1'500'000};
    setrlimit(RLIMIT_FSIZE, &grenze);
    for (int i = 0;; ++i) {
      auto message = nachricht("m" + std::to_string(i));
      message.body_text = std::string(20'000, 'x');
      const auto geschrieben = upsert_message(store, message);
      if (geschrieben) continue;
      if (!geschrieben.error().text().starts_with("Datenbankfehler: ")) return geschrieben.error().text();
      if (!message_row(store, "konto", "m0")) return std::string("no longer readable");
      return std::to_string(i);
    }
  });
  Store store = ok(Store::open(ordner.datei()));
  EXPECT_GT(std::stoi("0" + gespeichert), 5) << gespeichert;
  EXPECT_EQ(std::to_string(ok(message_count(store, "konto"))), gespeichert);
  ok(upsert_message(store, nachricht("neu")));  // there is room again
  EXPECT_EQ(befund(ordner.datei()), "ok");
}

// SQLite takes a parameter that it can't copy for NULL.
TEST(Oeffnen, ShortOfMemoryNothingIsStoredWithoutItsContent) {
  const auto db = ok(Datenbank::open_in_memory());
  ok(db->run("CREATE TABLE t (liste)"));
  const std::vector<std::string> lang = {std::string(4 << 20, 'x')};
  ok(db->run("INSERT INTO t VALUES (?1)", std::vector<std::string>{"kurz"}));
  sqlite3_hard_heap_limit64(sqlite3_memory_used() + (1 << 20));
  EXPECT_THROW((void)db->run("UPDATE t SET liste = ?1", lang), std::bad_alloc);
  sqlite3_hard_heap_limit64(0);
  EXPECT_THAT(ok(db->one<std::vector<std::string>>("SELECT liste FROM t")), ElementsAre("kurz"));
}

}  // namespace
}  // namespace tamrek_store
