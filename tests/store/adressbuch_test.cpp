#include "hilfen.h"
#include "store/ablage.h"
#include "store/adressen.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/nachrichten.h"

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
  for (const auto& [text, schluessel] : faelle) EXPECT_EQ(adresse_schluessel(text), schluessel) << text;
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
  ok(upsert_message(store, message));
  ok(upsert_message(store, message));
  ok(upsert_message(store, nachricht("m2")));
  ok(gesendet_vermerken(store, {{"Max@Firma.de", "Max"}, {"unsinn", "x"}}, 5));
  ok(gesendet_vermerken(store, {{"max@firma.de", "Anders"}, {"eva@firma.de", "Eva gesendet"}}, 6));
  using Adressen = std::vector<BekannteAdresse>;
  EXPECT_EQ(ok(bekannte_adressen(store, 9)), (Adressen{{"eva@firma.de", "Eva gesendet", true},
                                                       {"max@firma.de", "Max", true},
                                                       {"ich@firma.de", std::nullopt, false}}));
  ok(kontakt_merken(store, kontakt("k1", "Eva Kontakt", {"eva@firma.de", "neu@firma.de"})));
  ok(kontakt_merken(store, kontakt("k2", "", {"max@firma.de"})));
  EXPECT_EQ(ok(bekannte_adressen(store, 2)),
            (Adressen{{"eva@firma.de", "Eva Kontakt", true}, {"max@firma.de", "Max", true}}));
  // What somebody calls himself is no name that the user has ever agreed to, also when he was written to.
  ok(gesendet_vermerken(store, {{"ich@firma.de", std::nullopt}}, 7));
  message.from = {"ich@firma.de", "Chef"};
  ok(upsert_message(store, message));
  EXPECT_THAT(ok(bekannte_adressen(store, 9)), Contains(BekannteAdresse{"ich@firma.de", "Chef", false}));
  ok(gesendet_vermerken(store, {{"ich@firma.de", "Chef"}}, 8));
  EXPECT_THAT(ok(bekannte_adressen(store, 9)), Contains(BekannteAdresse{"ich@firma.de", "Chef", true}));
}

TEST_F(Adressbuch, AStrangerWithAColleaguesNameDoesntGetBeforeTheColleague) {
  ok(store.db().script("INSERT INTO folders (id, account, role) VALUES ('raus', 'konto', 'sent')"));
  auto message = nachricht("m", 1, "raus");  // from another device
  message.from = {"ich@firma.de", std::nullopt};
  message.to = {{"Ben@firma.de", "Ben"}};
  ok(upsert_message(store, message));
  for (int i = 0; i < 5; ++i) {
    message = nachricht("f" + std::to_string(i));
    message.from = {"ben@firrna.de", "Ben"};
    ok(upsert_message(store, message));
  }
  EXPECT_EQ(ok(bekannte_adressen(store, 1)), (std::vector<BekannteAdresse>{{"ben@firma.de", "Ben"}}));
}

TEST_F(Adressbuch, AContactThatOthersMayHaveMadeIsNoneOfTheUsers) {
  ok(store.db().script("INSERT INTO kontaktordner (id, account, geteilt) VALUES ('alle', 'konto', 1)"));
  ok(kontakt_merken(store, kontakt("k1", "Eva", {"eva@firrna.de"}, "alle")));
  Contact fremder = kontakt("k2", "Ben", {"ben@firrna.de"});
  fremder.account = "team";
  ok(kontakt_merken(store, fremder));
  ok(set_konto_wert(store, "team", "protokoll", "ews-geteilt"));
  ok(kontakt_merken(store, kontakt("k3", "Zoe", {"zoe@firma.de"})));
  EXPECT_EQ(ok(bekannte_adressen(store, 9)), (std::vector<BekannteAdresse>{{"zoe@firma.de", "Zoe", true},
                                                                           {"ben@firrna.de", "Ben", false},
                                                                           {"eva@firrna.de", "Eva", false}}));
}

TEST_F(Adressbuch, OwnAddressesAndCategories) {
  ok(eigene_adresse_setzen(store, " Ich@FIRMA.de ", 1));
  ok(eigene_adresse_setzen(store, "ich@firma.de", 2));
  EXPECT_THAT(ok(vermerkte_adressen(store)), ElementsAre("ich@firma.de"));
  ok(eigene_adresse_vergessen(store, "ICH@firma.de"));
  EXPECT_THAT(ok(vermerkte_adressen(store)), IsEmpty());
  auto message = nachricht("m1");
  message.kategorien = {"Rot", "Blau"};
  ok(upsert_message(store, message));
  EXPECT_THAT(ok(kategorien_in_gebrauch(store)), ElementsAre("Blau", "Rot"));
}

TEST_F(Adressbuch, SalutationsSetByTheUserWinOverInferredOnes) {
  EXPECT_TRUE(ok(anrede_vormerken(store, "k", "Eva <eva@b.de>", Anrede::sie, 10)));
  EXPECT_FALSE(ok(anrede_vormerken(store, "k", "eva@b.de", Anrede::du, 9)));  // older
  EXPECT_TRUE(ok(anrede_vormerken(store, "k", "eva@b.de", Anrede::du, 10)));
  EXPECT_TRUE(ok(anrede_eintragen(store, "k", "EVA@b.de", Anrede::sie, 5)));
  EXPECT_FALSE(ok(anrede_vormerken(store, "k", "eva@b.de", Anrede::du, 99)));
  const auto eintrag = ok(anrede_lesen(store, "k", "eva@b.de")).value();
  EXPECT_EQ(eintrag.anrede, Anrede::sie);
  EXPECT_EQ(eintrag.herkunft, AnredeHerkunft::gesetzt);
  EXPECT_EQ(ok(gemerkte_anreden(store, "k")).size(), 1u);
  EXPECT_FALSE(ok(anrede_eintragen(store, "k", "niemand", Anrede::du, 1)));
  EXPECT_TRUE(ok(anrede_streichen(store, "k", "eva@b.de")));
  EXPECT_FALSE(ok(anrede_lesen(store, "k", "eva@b.de")));
}

TEST_F(Adressbuch, ContactsAreKeptSortedAndFound) {
  Contact voll = kontakt("k1", " Özgür Yıldız", {"Oe@b.de", "kein Schlüssel", "a@b.de", "oe@B.de"});
  voll.phones = {"+49 1"};
  voll.organization = "Groß & Söhne";
  voll.address = Anschrift{Anschriftsart::privat, "Weg 1", "1", "Ort", "", "DE"};
  voll.extensions = {{"x", "y"}};
  EXPECT_EQ(ok(kontakt_merken(store, voll)), 2u);
  voll.emails = {"Oe@b.de", "a@b.de"};
  EXPECT_EQ(ok(kontakt_lesen(store, "konto", "k1")), voll);
  ok(kontakt_merken(store, kontakt("k2", "", {"pia@b.de", "a@b.de"})));
  ok(kontakt_merken(store, kontakt("k3", "Zoe")));
  ok(kontakt_merken(store, kontakt("k4", "nina")));
  EXPECT_THAT(ids(ok(kontakte_in(store, "konto", std::nullopt))), ElementsAre("k4", "k1", "k2", "k3"));
  EXPECT_THAT(ids(ok(kontakte_finden(store, "konto", "SÖHNE", std::nullopt, 9))), ElementsAre("k1"));
  EXPECT_THAT(ids(ok(kontakte_finden(store, "konto", "", std::nullopt, 2))), ElementsAre("k4", "k1"));
  for (const char* worte : {"Yıldız,  Özgür", "söhne özgür", " GROSS ", "oezguer", "ozgur yildiz", "soehne"})
    EXPECT_THAT(ids(ok(kontakte_finden(store, "konto", worte, std::nullopt, 9))), ElementsAre("k1")) << worte;
  EXPECT_THAT(ids(ok(kontakte_finden(store, "konto", "Özgür Schmidt", std::nullopt, 9))), IsEmpty());
  EXPECT_EQ(ok(kontakt_mit_adresse(store, "konto", "A@B.de"))->id, "k1");
  ok(austragen(store, tamrek_store::Eintragsart::kontakt, "konto", "k1"));
  EXPECT_EQ(ok(kontakt_mit_adresse(store, "konto", "A@B.de"))->id, "k2");
  EXPECT_EQ(kontakt_merken(store, {}).error().text(), "Beschädigter Datensatz: Kontakt ohne Kennung");
}

TEST_F(Adressbuch, ContactsWithoutFolderBelongToTheDefaultFolder) {
  ok(sammelordner_merken(store, Sammlung::kontakte, {"std", "konto", "Kontakte", true}));
  ok(sammelordner_merken(store, Sammlung::kontakte, {"vip", "konto", "VIP", false}));
  ok(kontakt_merken(store, kontakt("k1", "A")));
  ok(kontakt_merken(store, kontakt("k2", "B", {}, "std")));
  ok(kontakt_merken(store, kontakt("k3", "C", {}, "vip")));
  EXPECT_THAT(ids(ok(kontakte_in(store, "konto", "std"))), ElementsAre("k1", "k2"));
  EXPECT_THAT(ids(ok(kontakte_in(store, "konto", "vip"))), ElementsAre("k3"));
  ok(austragen(store, tamrek_store::Eintragsart::kontakt, "konto", "k1"));
  EXPECT_EQ(ok(sammelordner_ausser(store, Sammlung::kontakte, "konto", {})), 0u);
  EXPECT_EQ(ok(sammelordner_ausser(store, Sammlung::kontakte, "konto", {"std"})), 1u);
  EXPECT_THAT(ids(ok(kontakte_in(store, "konto", std::nullopt))), ElementsAre("k2"));
}

TEST_F(Adressbuch, FoldersKeepTheUsersOrder) {
  for (const char* id : {"a", "b", "c"}) {
    ok(sammelordner_merken(store, Sammlung::aufgaben, {id, "konto", std::string("Liste ") + id, false}));
    ok(sammelordner_merken(store, Sammlung::notizen, {id, "konto", "Notizen", false}));
  }
  ok(sammelordner_rang(store, Sammlung::aufgaben, "konto", {"c", "a"}));
  ok(sammelordner_merken(store, Sammlung::aufgaben, {"c", "konto", "Umbenannt", true}));
  EXPECT_THAT(ids(ok(sammelordner_lesen(store, Sammlung::aufgaben, "konto"))), ElementsAre("c", "a", "b"));
  EXPECT_EQ(ok(sammelordner_lesen(store, Sammlung::aufgaben, "konto"))[0],
            (Sammelordner{"c", "konto", "Umbenannt", true}));
  ok(sammelordner_ausser(store, Sammlung::aufgaben, "konto", {"a", "b"}));
  ok(sammelordner_entfernen(store, Sammlung::aufgaben, "konto", "a"));
  EXPECT_THAT(ids(ok(sammelordner_lesen(store, Sammlung::aufgaben, "konto"))), ElementsAre("b"));
  ok(sammelordner_rang(store, Sammlung::notizen, "konto", {"b"}));
  ok(sammelordner_entfernen(store, Sammlung::notizen, "konto", "a"));
  ok(sammelordner_ausser(store, Sammlung::notizen, "konto", {}));
  EXPECT_THAT(ids(ok(sammelordner_lesen(store, Sammlung::notizen, "konto"))), ElementsAre("b", "c"));
  ok(sammelordner_rang(store, Sammlung::kontakte, "konto", {"x"}));
  EXPECT_THAT(ok(sammelordner_lesen(store, Sammlung::kontakte, "konto")), IsEmpty());
  EXPECT_EQ(sammelordner_merken(store, Sammlung::notizen, {}).error().meldung(), "notizordner ohne Kennung");
  EXPECT_EQ(sammelordner_merken(store, Sammlung::kontakte, {}).error().meldung(),
            "Kontaktordner ohne Kennung");
}

}  // namespace
}  // namespace tamrek_store
