#include <fstream>
#include <sstream>

#include "hilfen.h"
#include "store/einbettung.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/suche.h"

// What is left in the files when an account has gone.
namespace tamrek_store {
namespace {

std::string bytes(const std::filesystem::path& datei) {
  std::ostringstream text;
  text << std::ifstream(datei, std::ios::binary).rdbuf();
  return text.str();
}

void fuellen(Store& store, const std::string& konto, int i, const std::string& wort) {
  auto mail = nachricht(std::to_string(i));
  mail.account = konto;
  mail.body_text = wort;
  ok(upsert_message(store, mail));
}

struct Fall {
  const char* name;
  int andere;       // messages of the account that stays
  int woerter = 0;  // beside the one that is looked for
};
class Entfernen : public testing::TestWithParam<Fall> {};
INSTANTIATE_TEST_SUITE_P(, Entfernen,
                         testing::Values(Fall{"FewOthers", 3}, Fall{"ManyOthers", 700},
                                         Fall{"LongMail", 3, 500}),
                         [](const auto& fall) { return fall.param.name; });

TEST_P(Entfernen, NothingStaysInTheFileThatBecomesSmaller) {
  Ordner ordner;
  Store zuschauer = ok(Store::open(ordner.datei()));  // so that the log isn't removed by the last one's end
  for (const char* konto : {"bleibt", "geht"}) ok(ensure_account(zuschauer, konto, konto));
  ok(zuschauer.gebuendelt([&]() -> Result<void> {  // side by side on the same pages
    for (int i = 0; i < 1400; ++i) {
      std::string text = "Quittengelee";
      for (int j = 0; j < GetParam().woerter; ++j) text += " wort" + std::to_string(j * i % 9973);
      fuellen(zuschauer, "geht", i, text);
      if (i < GetParam().andere) fuellen(zuschauer, "bleibt", i, "Blaubeere");
    }
    return {};
  }));
  const auto vorher = std::stol(sql(ordner.datei(), "PRAGMA page_count"));
  ok(konten_abmelden(zuschauer, {"geht"}, "bleibt"));
  {
    Store store = ok(Store::open(ordner.datei()));
    ok(store.fuer_das_entfernen());
    ok(konto_leeren(store, "geht"));
    ok(store.spuren_tilgen());
    ok(delete_account(store, "geht"));
    ok(store.protokoll_leeren());
  }
  for (const char* endung : {"", "-wal"}) {
    const std::string inhalt = bytes(ordner.datei().string() + endung);
    for (const char* wort : {"Quittengelee", "quittengelee"})
      EXPECT_EQ(inhalt.find(wort), inhalt.npos) << wort << " in tamrek.db" << endung;
  }
  EXPECT_EQ(ok(volltext_suchen(zuschauer, "Blaubeere", {}, 5, false)).gesamt,
            static_cast<uint64_t>(GetParam().andere));
  EXPECT_EQ(befund(ordner.datei()), "ok");
  EXPECT_LT(std::stol(sql(ordner.datei(), "PRAGMA page_count")), vorher * 2 / 3);
}

// The texts of an account that is being removed must not get to a model any more.
TEST(EntferntesKonto, ItsTextsNoLongerWaitForAModel) {
  Store store = ok(Store::open_in_memory());
  for (const char* konto : {"bleibt", "geht"}) {
    ok(ensure_account(store, konto, konto));
    fuellen(store, konto, 0, "Wort");
    ok(enqueue_embedding(store, std::string(konto) + "/0", konto, 1));
  }
  ok(konten_abmelden(store, {"geht"}, "bleibt"));
  const auto offen = ok(embed_pending(store, 10));
  ASSERT_EQ(offen.size(), 1u);
  EXPECT_EQ(offen.front().key, "bleibt/0");
}

// Another window, or the server that takes a shared mailbox back, may have removed it before.
TEST(EntferntesKonto, WhatIsRemovedTwiceCanComeBack) {
  Store store = ok(Store::open_in_memory());
  for (const char* geht : {"team@firma.de", "team@firma.de", "Team@firma.de"}) {
    ok(konten_abmelden(store, {geht}, ""));
    for (const AccountId& konto : ok(entfernte_konten(store))) ok(delete_account(store, konto));
    ok(ensure_account(store, "team@firma.de", ""));
    EXPECT_THAT(ok(accounts(store)), testing::ElementsAre("team@firma.de"));
  }
  // As it was left by former versions.
  ok(delete_account(store, "team@firma.de"));
  ok(set_konto_wert(store, "team@firma.de", "entfernt", "1"));
  ok(delete_account(store, "team@firma.de"));
  ok(ensure_account(store, "team@firma.de", ""));
}

// A shared mailbox goes with the right to it and comes back with it, while nobody looks.
TEST(EntferntesKonto, WhatWasSetForItHoldsWhenItComesBack) {
  Store store = ok(Store::open_in_memory());
  ok(ensure_account(store, "team@firma.de", ""));
  constexpr auto erinnerungen = "kalender.erinnerungen.v1";
  for (const auto& [key, value] : {std::pair{"ki_umfang", "aus"},
                                   {"meldungen_an", "0"},
                                   {erinnerungen, R"({"minuten":30,"quittungen":{"alt":{}}})"},
                                   {"protokoll", "ews"}})
    ok(set_konto_wert(store, "team@firma.de", key, value));
  ok(konten_abmelden(store, {"team@firma.de"}, ""));
  ok(delete_account(store, "team@firma.de"));
  EXPECT_TRUE(ok(accounts(store)).empty());

  ok(ensure_account(store, "Team@firma.de", ""));
  EXPECT_EQ(ok(konto_wert(store, "Team@firma.de", "ki_umfang")), "aus");
  EXPECT_EQ(ok(konto_wert(store, "Team@firma.de", "meldungen_an")), "0");
  EXPECT_EQ(ok(konto_wert(store, "Team@firma.de", erinnerungen)), R"({"minuten":30,"quittungen":{}})");
  EXPECT_EQ(ok(konto_wert(store, "Team@firma.de", "protokoll")), std::nullopt);
}

}  // namespace
}  // namespace tamrek_store
