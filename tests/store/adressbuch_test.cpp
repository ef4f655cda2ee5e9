#include "hilfen.h"

// Addresses, contacts and the folders of contacts, tasks and notes.
namespace tamrek_store {
namespace {

using namespace tamrek_core;

TEST(Adressen, Key) {
  const std::pair<const char*, std::optional<std::string>> faelle[] = {
      {" Eva@Firma.DE ", "eva@firma.de"},
      {"Eva <x> <Eva@Firma.de>", "eva@firma.de"},
      {"SMTP:a@b", "a@b"},
      {"mailto: a@b ", "a@b"},
      {"smtp:mailto:a@b", "mailto:a@b"},
      {"JÜRGEN@b.de", "jÜrgen@b.de"},  // only ASCII letters are folded
      {"> a@b <", std::nullopt},
      {"a@b@c", std::nullopt},
      {"@b", std::nullopt},
      {"a@", std::nullopt},
      {"a b@c", std::nullopt},
      {"a\u00a0b@c", std::nullopt},
      {"", std::nullopt},
  };
  for (const auto& [text, schluessel] : faelle)
    EXPECT_EQ(Store::adresse_schluessel(text), schluessel) << text;
}

struct Adressbuch : testing::Test {
  Store store = ok(Store::open_in_memory());

  Contact kontakt(std::string id, std::string name, std::vector<std::string> emails = {},
                  std::string ordner = "") {
    Contact contact;
    contact.account = "konto";
    contact.id = std::move(id);
    contact.display_name = std::move(name);
    contact.emails = std::move(emails);
    contact.collection = std::move(ordner);
    return contact;
  }
};

TEST_F(Adressbuch, SuggestionsCountEachMessageOnceAndPreferTheContactsName) {
  auto message = nachricht("m1");  // from Eva to ich
  message.cc = {{"EVA@firma.de", "Eva M."}, {"kein Schlüssel", std::nullopt}};
  ok(store.upsert_message(message));
  ok(store.upsert_message(message));
  ok(store.upsert_message(nachricht("m2")));
  ok(store.gesendet_vermerken({{"Max@Firma.de", "Max"}, {"unsinn", "x"}}, 5));
  ok(store.gesendet_vermerken({{"max@firma.de", "Anders"}, {"eva@firma.de", "Eva gesendet"}}, 6));
  using Adressen = std::vector<Address>;
  EXPECT_EQ(
      ok(store.bekannte_adressen(9)),
      (Adressen{{"eva@firma.de", "Eva gesendet"}, {"ich@firma.de", std::nullopt}, {"max@firma.de", "Max"}}));
  ok(store.kontakt_merken(kontakt("k1", "Eva Kontakt", {"eva@firma.de", "neu@firma.de"})));
  ok(store.kontakt_merken(kontakt("k2", "", {"max@firma.de"})));
  EXPECT_EQ(ok(store.bekannte_adressen(2)),
            (Adressen{{"eva@firma.de", "Eva Kontakt"}, {"max@firma.de", "Max"}}));

  // What is stored already is counted anew only once, and never twice.
  ok(store.adressen_nachtragen());
  ok(store.adressen_nachtragen());
  EXPECT_EQ(ok(store.bekannte_adressen(1)), (Adressen{{"eva@firma.de", "Eva Kontakt"}}));
}

TEST_F(Adressbuch, OwnAddressesAndCategories) {
  ok(store.eigene_adresse_setzen(" Ich@FIRMA.de ", 1));
  ok(store.eigene_adresse_setzen("ich@firma.de", 2));
  EXPECT_THAT(ok(store.eigene_adressen()), ElementsAre("ich@firma.de"));
  ok(store.eigene_adresse_vergessen("ICH@firma.de"));
  EXPECT_THAT(ok(store.eigene_adressen()), IsEmpty());
  auto message = nachricht("m1");
  message.kategorien = {"Rot", "Blau"};
  ok(store.upsert_message(message));
  ok(store.kategorien_nachtragen());
  EXPECT_THAT(ok(store.kategorien_in_gebrauch()), ElementsAre("Blau", "Rot"));
}

TEST_F(Adressbuch, SalutationsSetByTheUserWinOverInferredOnes) {
  EXPECT_TRUE(ok(store.anrede_vormerken("k", "Eva <eva@b.de>", Anrede::sie, 10)));
  EXPECT_FALSE(ok(store.anrede_vormerken("k", "eva@b.de", Anrede::du, 9)));  // older
  EXPECT_TRUE(ok(store.anrede_vormerken("k", "eva@b.de", Anrede::du, 10)));
  EXPECT_TRUE(ok(store.anrede_setzen("k", "EVA@b.de", Anrede::sie, 5)));
  EXPECT_FALSE(ok(store.anrede_vormerken("k", "eva@b.de", Anrede::du, 99)));
  const auto eintrag = ok(store.anrede_lesen("k", "eva@b.de")).value();
  EXPECT_EQ(eintrag.anrede, Anrede::sie);
  EXPECT_EQ(eintrag.herkunft, AnredeHerkunft::gesetzt);
  EXPECT_EQ(ok(store.anreden("k")).size(), 1u);
  EXPECT_FALSE(ok(store.anrede_setzen("k", "niemand", Anrede::du, 1)));
  EXPECT_TRUE(ok(store.anrede_vergessen("k", "eva@b.de")));
  EXPECT_FALSE(ok(store.anrede_lesen("k", "eva@b.de")));
}

TEST_F(Adressbuch, ContactsAreKeptSortedAndFound) {
  Contact voll = kontakt("k1", " Özgür Yıldız", {"Oe@b.de", "kein Schlüssel", "a@b.de", "oe@B.de"});
  voll.phones = {"+49 1"};
  voll.organization = "Groß & Söhne";
  voll.address = Anschrift{Anschriftsart::privat, "Weg 1", "1", "Ort", "", "DE"};
  voll.extensions = {{"x", "y"}};
  EXPECT_EQ(ok(store.kontakt_merken(voll)), 2u);
  voll.emails = {"Oe@b.de", "a@b.de"};
  EXPECT_EQ(ok(store.kontakt("konto", "k1")), voll);
  ok(store.kontakt_merken(kontakt("k2", "", {"pia@b.de", "a@b.de"})));
  ok(store.kontakt_merken(kontakt("k3", "Zoe")));
  ok(store.kontakt_merken(kontakt("k4", "nina")));
  EXPECT_THAT(ids(ok(store.kontakte_in("konto", std::nullopt))), ElementsAre("k4", "k1", "k2", "k3"));
  EXPECT_THAT(ids(ok(store.kontakte_suchen("konto", "SÖHNE", std::nullopt, 9))), ElementsAre("k1"));
  EXPECT_THAT(ids(ok(store.kontakte_suchen("konto", "", std::nullopt, 2))), ElementsAre("k4", "k1"));
  for (const char* worte : {"Yıldız,  Özgür", "söhne özgür", " GROSS ", "oezguer", "ozgur yildiz", "soehne"})
    EXPECT_THAT(ids(ok(store.kontakte_suchen("konto", worte, std::nullopt, 9))), ElementsAre("k1")) << worte;
  EXPECT_THAT(ids(ok(store.kontakte_suchen("konto", "Özgür Schmidt", std::nullopt, 9))), IsEmpty());
  EXPECT_EQ(ok(store.kontakt_zu_adresse("konto", "A@B.de"))->id, "k1");
  ok(store.kontakt_loeschen("konto", "k1"));
  EXPECT_EQ(ok(store.kontakt_zu_adresse("konto", "A@B.de"))->id, "k2");
  EXPECT_EQ(store.kontakt_merken({}).error().text(), "Beschädigter Datensatz: Kontakt ohne Kennung");
}

TEST_F(Adressbuch, ContactsWithoutFolderBelongToTheDefaultFolder) {
  ok(store.kontaktordner_merken({"std", "konto", "Kontakte", true}));
  ok(store.kontaktordner_merken({"vip", "konto", "VIP", false}));
  ok(store.kontakt_merken(kontakt("k1", "A")));
  ok(store.kontakt_merken(kontakt("k2", "B", {}, "std")));
  ok(store.kontakt_merken(kontakt("k3", "C", {}, "vip")));
  EXPECT_THAT(ids(ok(store.kontakte_in("konto", "std"))), ElementsAre("k1", "k2"));
  EXPECT_THAT(ok(store.kontaktbestand("konto", "vip")), ElementsAre("k3"));
  // Only what lay in the folder before and is gone now; what came meanwhile stays.
  EXPECT_EQ(ok(store.kontaktbestand_abgleichen("konto", "std", {"k1", "k2", "k3"}, {"k2"})), 1u);
  EXPECT_EQ(ok(store.kontaktordner_ausser("konto", {})), 0u);
  EXPECT_EQ(ok(store.kontaktordner_ausser("konto", {"std"})), 1u);
  EXPECT_THAT(ids(ok(store.kontakte_in("konto", std::nullopt))), ElementsAre("k2"));
}

TEST_F(Adressbuch, FoldersKeepTheUsersOrder) {
  for (const char* id : {"a", "b", "c"}) {
    ok(store.aufgabenordner_merken({id, "konto", std::string("Liste ") + id, false}));
    ok(store.notizordner_merken({id, "konto", "Notizen", false}));
  }
  ok(store.aufgabenordner_rang("konto", {"c", "a"}));
  ok(store.aufgabenordner_merken({"c", "konto", "Umbenannt", true}));
  EXPECT_THAT(ids(ok(store.aufgabenordner("konto"))), ElementsAre("c", "a", "b"));
  EXPECT_EQ(ok(store.aufgabenordner("konto"))[0], (Sammelordner{"c", "konto", "Umbenannt", true}));
  ok(store.aufgabenordner_ausser("konto", {"a", "b"}));
  ok(store.aufgabenordner_entfernen("konto", "a"));
  EXPECT_THAT(ids(ok(store.aufgabenordner("konto"))), ElementsAre("b"));
  ok(store.notizordner_rang("konto", {"b"}));
  ok(store.notizordner_entfernen("konto", "a"));
  ok(store.notizordner_ausser("konto", {}));
  EXPECT_THAT(ids(ok(store.notizordner("konto"))), ElementsAre("b", "c"));
  ok(store.kontaktordner_rang("konto", {"x"}));
  EXPECT_THAT(ok(store.kontaktordner("konto")), IsEmpty());
  EXPECT_EQ(store.notizordner_merken({}).error().meldung(), "notizordner ohne Kennung");
  EXPECT_EQ(store.kontaktordner_merken({}).error().meldung(), "Kontaktordner ohne Kennung");
}

}  // namespace
}  // namespace tamrek_store
