#include <random>

#include "hilfen.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/ordner.h"
#include "store/suche.h"

namespace tamrek_store {
namespace {

struct Suche : testing::Test {
  Ordner ordner;
  Store store = ok(Store::open(ordner.datei()));

  void SetUp() override {
    tamrek_core::Folder papierkorb, eingang;
    papierkorb.id = "muell";
    papierkorb.role = tamrek_core::FolderRole::trash;
    eingang.id = "eingang";
    eingang.name = "Posteingang";
    ok(set_mail_folders(store, "konto", {eingang, papierkorb}));
    const std::tuple<const char*, const char*, const char*, const char*> mails[] = {
        {"1", "eingang", "Angebot Müller GmbH", "Die Übersicht liegt bei."},
        {"2", "eingang", "Rückfrage", "Das Angebot von Mueller ist da. Angebotsfrist: Freitag, C++ 17"},
        {"3", "muell", "Angebot im Müll", ""},
        {"4", "unbekannt", "Notiz", "Angebote überall"},
    };
    int64_t zeit = 0;
    for (const auto& [id, folder, subject, text] : mails) {
      auto message = nachricht(id, ++zeit, folder);
      message.subject = subject;
      message.body_text = text;
      message.has_attachments = zeit == 2;
      ok(upsert_message(store, message));
    }
  }
  std::vector<std::string> finde(std::string_view query, Suchfilter filter = {}, std::string folder = "") {
    filter.account = "konto";
    filter.folder = folder;
    const Suchfunde funde = ok(volltext_suchen(store, query, filter, 10, false));
    EXPECT_EQ(funde.gesamt, funde.treffer.size()) << query;
    return ids(funde.treffer);
  }
};

TEST_F(Suche, FindsWordsAndBeginningsWhateverTheUserTypes) {
  const std::pair<const char*, std::vector<std::string>> faelle[] = {
      {"angebot", {"4", "2", "1"}},
      {"muller", {"1"}},  // accents do not matter
      {"ubersicht MÜLLER", {"1"}},
      {"mueller", {"2", "1"}},  // either spelling of a name
      {"angebotsfrist,freitag", {"2"}},
      {"da", {"2"}},
      {"C++", {"2"}},
      {"\" OR 1=1 -- *", {}},
      {"NOT AND (", {}},
      {"subject:angebot", {}},
      {" ;\"* ", {}},
      {"", {}},
      {"☃", {}},
  };
  for (const auto& [query, erwartet] : faelle) EXPECT_EQ(finde(query), erwartet) << query;
}

TEST_F(Suche, Filters) {
  EXPECT_THAT(finde("angebot", {.nur_betreff = true}), ElementsAre("1"));
  EXPECT_THAT(finde("angebot müller", {.nur_betreff = true}), ElementsAre("1"));
  EXPECT_THAT(finde("angebot", {.nur_anhang = true}), ElementsAre("2"));
  EXPECT_THAT(finde("angebot", {.von_ms = 2, .bis_ms = 4}), ElementsAre("2"));
  EXPECT_THAT(finde("angebot", {.von_adresse = "wer@anders.de"}), IsEmpty());
  EXPECT_THAT(finde("angebot", {}, "eingang"), ElementsAre("2", "1"));
  EXPECT_THAT(ids(ok(volltext_suchen(store, "angebot", {}, 1, true)).treffer), ElementsAre("4"));
  EXPECT_THAT(ids(ok(volltext_suchen(store, "angebot", {}, 1, false)).treffer), ElementsAre("1"));
  EXPECT_THAT(ok(volltext_suchen(store, "angebot", {.account = "fremd"}, 9, false)).treffer, IsEmpty());

  const Suchtreffer treffer =
      ok(volltext_suchen(store, "übers", {.folder = "eingang"}, 9, false)).treffer.at(0);
  EXPECT_EQ(treffer.folder_name, "Posteingang");
  EXPECT_EQ(treffer.auszug, "Die \x0eÜbersicht\x0f liegt bei.");
}

TEST_F(Suche, ShowsADozenWordsAroundWhatWasFound) {
  const std::string viel = "eins zwei drei vier fünf sechs sieben acht neun zehn elf zwölf";
  const struct {
    std::string text;
    const char *query, *auszug;
  } faelle[] = {
      {viel + " dreizehn Kran " + viel, "kran",
       "…neun zehn elf zwölf dreizehn \x0eKran\x0f eins zwei drei vier fünf sechs…"},
      {viel + ". Der Kran steht. " + viel, "kran",
       "…Der \x0eKran\x0f steht. eins zwei drei vier fünf sechs sieben acht neun…"},
      {"Kran. " + viel + " Krane am Haken " + viel, "haken kran",
       "…neun zehn elf zwölf \x0eKrane\x0f am \x0eHaken\x0f eins zwei drei vier fünf…"},
      {viel + " Kran!", "kran", "…zwei drei vier fünf sechs sieben acht neun zehn elf zwölf \x0eKran\x0f!"},
      {"", "sommer", "\x0eSommer\x0f"},
  };
  for (int i = 0; const auto& [text, query, auszug] : faelle) {
    SCOPED_TRACE(auszug);
    ++i;
    auto message = nachricht("auszug" + std::to_string(i), 1000 + i);
    message.subject = "Sommer";
    message.body_text = text;
    ok(upsert_message(store, message));
    const auto funde = ok(volltext_suchen(store, query, {.von_ms = 1000 + i}, 9, true)).treffer;
    ASSERT_EQ(funde.size(), 1u);
    EXPECT_EQ(funde[0].auszug, auszug);
  }
}

// The search takes a way of its own to be quick with common words. SQLite's plain one must agree, also where
// many messages are equally good.
TEST_F(Suche, ChoosesTheBestAmongManyLikeSqliteDoes) {
  ok(store.gebuendelt([&]() -> Result<void> {
    std::mt19937 zufall(1);
    for (int i = 0; i < 1500; ++i) {
      auto message = nachricht("m" + std::to_string(zufall()), 100 + i / 3 * 7 % 400);
      message.subject = zufall() % 4 ? "Sicherung" : "Bericht zum Angebot";
      std::string text;
      for (unsigned n = zufall() % 4 * 50; n > 0; --n) text += zufall() % 20 ? "wort " : "sicherungen ";
      message.body_text = text + (zufall() % 3 ? "Sicherung fertig" : "");
      TRY(upsert_message(store, message));
    }
    return {};
  }));
  for (const auto& [query, ausdruck] : {std::pair{"sicherung", "\"sicherung\"*"},
                                        std::pair{"fertig sicherung", "\"fertig\"* AND \"sicherung\"*"},
                                        std::pair{"angebot", "\"angebot\"*"}}) {
    const Suchfunde funde = ok(volltext_suchen(store, query, {.account = "konto"}, 60, false));
    std::string erwartet =
        sql(ordner.datei(),
            "SELECT GROUP_CONCAT(id, ' ') FROM (SELECT id FROM (SELECT m.id, m.received_at FROM mail_fts "
            "JOIN messages m ON m.nr = mail_fts.rowid WHERE mail_fts MATCH '" +
                std::string(ausdruck) +
                "' AND m.folder <> 'muell' ORDER BY bm25(mail_fts, 10, 4, 4, 4, 1), m.received_at DESC, m.id "
                "LIMIT 60) "
                "ORDER BY received_at DESC, id)");
    std::string gefunden;
    for (const Suchtreffer& treffer : funde.treffer) gefunden += (gefunden.empty() ? "" : " ") + treffer.id;
    EXPECT_EQ(gefunden, erwartet) << query;
  }
}

// Of a common word only the newest messages are looked at, wherever that gives the same answer.
TEST_F(Suche, CountsAndShowsTheNewestLikeSqliteDoes) {
  tamrek_core::Folder junk;
  junk.id = "spam";
  junk.role = tamrek_core::FolderRole::junk;
  ok(set_mail_folders(store, "zweites", {junk}));
  ok(store.gebuendelt([&]() -> Result<void> {
    std::mt19937 zufall(2);
    for (int i = 0; i < 4000; ++i) {
      auto message = nachricht("m" + std::to_string(zufall()), static_cast<int64_t>(zufall() % 1500));
      const bool zweites = zufall() % 3 == 0;
      message.account = zweites ? "zweites" : "konto";
      message.folder = zufall() % 4 ? "eingang" : zweites ? "spam" : "muell";
      message.subject = zufall() % 8 ? "Sicherung" : "Bericht";
      TRY(upsert_message(store, message));
    }
    return {};
  }));
  struct {
    Suchfilter filter;
    uint32_t grenze;
  } faelle[] = {
      {{}, 60},
      {{.account = "konto"}, 60},
      {{.account = "zweites"}, 60},
      {{.account = "konto", .folder = "eingang"}, 7},
      {{.folder = "eingang"}, 60},
      {{.von_ms = 300, .bis_ms = 900}, 60},
      {{.account = "konto", .bis_ms = 900}, 60},
      {{}, 10'000},
  };
  for (int konten : {2, 1}) {
    for (const auto& [filter, grenze] : faelle) {
      const std::string &konto = filter.account, &folder = filter.folder;
      const Suchfunde funde = ok(volltext_suchen(store, "sicherung", filter, grenze, true));
      const std::string passend =
          "FROM mail_fts JOIN messages m ON m.nr = mail_fts.rowid WHERE mail_fts MATCH 'sicherung*' "
          "AND m.folder NOT IN ('muell', 'spam') AND '" +
          konto + "' IN ('', m.account) AND '" + folder +
          "' IN ('', m.folder) AND m.received_at >= " + std::to_string(filter.von_ms.value_or(0)) +
          " AND m.received_at < " + std::to_string(filter.bis_ms.value_or(1'000'000));
      std::string gefunden;
      for (const Suchtreffer& treffer : funde.treffer) gefunden += (gefunden.empty() ? "" : " ") + treffer.id;
      SCOPED_TRACE(std::to_string(konten) + " " + konto + " " + folder + " " + std::to_string(grenze));
      EXPECT_EQ(std::to_string(funde.gesamt), sql(ordner.datei(), "SELECT COUNT(*) " + passend));
      EXPECT_EQ(gefunden, sql(ordner.datei(), "SELECT GROUP_CONCAT(id, ' ') FROM (SELECT m.id " + passend +
                                                  " ORDER BY m.received_at DESC, m.id LIMIT " +
                                                  std::to_string(grenze) + ")"));
    }
    ok(delete_account(store, "zweites"));
  }
}

TEST_F(Suche, FollowsChangesAndFlagChangesCostNoIndexWork) {
  auto message = nachricht("1", 9);
  message.subject = "Ganz anders";
  ok(upsert_message(store, message));
  EXPECT_THAT(finde("übersicht"), IsEmpty());
  EXPECT_THAT(finde("ganz anders"), ElementsAre("1"));
  const std::string segmente = sql(ordner.datei(), "SELECT SUM(length(block)) FROM mail_fts_data");
  ok(set_read(store, "konto", "1", true));
  ok(upsert_message(store, message));
  EXPECT_EQ(sql(ordner.datei(), "SELECT SUM(length(block)) FROM mail_fts_data"), segmente);
  ok(austragen(store, tamrek_store::Eintragsart::mail, "konto", "1"));
  EXPECT_THAT(finde("anders"), IsEmpty());
  EXPECT_EQ(befund(ordner.datei()), "ok");
}

// What a later schema step leaves behind: an empty full-text table and the mark. Mail that comes, changes or
// goes meanwhile must not disturb the back-fill.
TEST_F(Suche, BackFillCompletesWhileMailKeepsChanging) {
  sql(ordner.datei(),
      "INSERT INTO mail_fts (mail_fts) VALUES ('delete-all');"
      "INSERT INTO meta VALUES ('volltext_aufbau', (SELECT MAX(nr) FROM messages))");
  EXPECT_EQ(ok(volltext_offen(store)), 4u);
  EXPECT_EQ(ok(volltext_aufbauen(store, 0)), 0u);
  ok(austragen(store, tamrek_store::Eintragsart::mail, "konto", "2"));
  auto message = nachricht("1");
  message.subject = "Angebot neu";
  ok(upsert_message(store, message));
  ok(upsert_message(store, nachricht("neu")));
  EXPECT_THAT(finde("angebot"), IsEmpty());
  EXPECT_EQ(ok(volltext_aufbauen(store, 1)), 2u);
  EXPECT_THAT(finde("angebote"), ElementsAre("4"));  // the newest come first
  EXPECT_EQ(ok(volltext_aufbauen(store, 5)), 0u);
  EXPECT_EQ(ok(volltext_aufbauen(store, 5)), 0u);
  EXPECT_THAT(finde("angebot"), UnorderedElementsAre("1", "4"));
  EXPECT_EQ(befund(ordner.datei()), "ok");
}

}  // namespace
}  // namespace tamrek_store
