#include "app/postfach.h"
#include "app/abgleich.h"

#include <sqlite3.h>

#include <atomic>
#include <future>

#include "app/dto/abgleich.h"
#include "app/kein_konto.h"
#include "app/leser.h"
#include "app/leser/aenderungen.h"
#include "kern_hilfen.h"
#include "store/aufgaben.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"

// Edits go through while the kernel fetches. What it asked for earlier must not undo them.
namespace tamrek_app {
namespace {

using namespace tamrek_core;
using testing::ElementsAre;
using testing::IsEmpty;

// Answers with what it had when it was asked, and lets something happen before the answer arrives.
struct Langsam : KeinKonto {
  std::function<void()> unterwegs = [] {};
  std::vector<Task> aufgaben;
  bool kann_aufgaben = true;
  std::vector<Message> mails;
  bool nur_neue = false;  // are named to who has asked before
  std::set<ItemId> genannte;
  std::atomic<size_t> einzeln_gefragt = 0;  // messages

  template <class T>
  tamrek_core::Result<T> antworten(T antwort) {
    std::exchange(unterwegs, [] {})();
    return antwort;
  }
  Capabilities capabilities() const override { return {.mail = true, .tasks = kann_aufgaben}; }
  tamrek_core::Result<Liste<Task>> tasks() override { return antworten(Liste<Task>{aufgaben}); }
  tamrek_core::Result<std::vector<Sammelordner>> collections(tamrek_core::Sammlung) override {
    return std::vector<Sammelordner>();
  }
  tamrek_core::Result<TaskId> task_create(const Task& task, const Neuanlage&) override {
    if (task.title == "Viel zu lang") return std::unexpected(Error::server(400, "Titel zu lang"));
    return "neu-" + task.title;
  }
  tamrek_core::Result<Task> task_save(const Task& task, const Task&, const Anlauf&) override { return task; }
  tamrek_core::Result<void> task_delete(const Task&, const Anlauf&) override { return {}; }

  tamrek_core::Result<std::vector<Folder>> folders(std::stop_token) override {
    return std::vector{Folder{.id = "eingang", .account = anna, .name = "Eingang", .total = 1}};
  }
  tamrek_core::Result<std::vector<Item>> fetch(const std::vector<ItemId>& ids) override {
    einzeln_gefragt += ids.size();
    return {};
  }
  tamrek_core::Result<void> folder_empty(const FolderId&) override {
    mails.clear();
    return antworten(tamrek_core::Result<void>()).value();
  }
  tamrek_core::Result<ChangeBatch> sync(const CollectionId&, const SyncRequest& frage) override {
    ChangeBatch seite{.state = "s"};
    if (!nur_neue || !frage.state) genannte.clear();
    for (const Message& mail : mails)
      if (genannte.insert(mail.id).second) seite.changes.push_back({.id = mail.id, .item = mail});
    return antworten(std::move(seite));
  }
  tamrek_core::Result<std::vector<MutationResult>> apply(const std::vector<Mutation>& auftraege,
                                                         const Anlauf&) override {
    return std::vector<MutationResult>(auftraege.size(), {.ok = true});
  }
};

struct Gleichzeitig : testing::Test {
  static constexpr int64_t jetzt = 1'750'000'000'000;
  Testordner daten;
  std::shared_ptr<Postfaecher> postfaecher = std::make_shared<Postfaecher>(daten.pfad);
  Langsam* anbieter = new Langsam;
  Api api = kern();

  Gleichzeitig() {
    api.postfaecher_setzen(postfaecher);
    api.bekanntgeben();
  }
  Api kern() { return OK(Api::mit_backend(daten.pfad, std::unique_ptr<Backend>(anbieter), anna, anna)); }
  Postfach postfach() { return OK(postfaecher->oeffnen({})); }
};

TEST_F(Gleichzeitig, AFetchUndoesNoEdit) {
  for (const char* id : {"umbenannt", "weg", "fremd"})
    anbieter->aufgaben.push_back({.id = id, .account = anna, .title = "alt"});
  OK(postfach().sync_zubehoer(jetzt));

  for (Task& aufgabe : anbieter->aufgaben) aufgabe.title = "vom Server";
  anbieter->unterwegs = [&] {
    OK(postfach().aufgabe_speichern({.id = "umbenannt", .titel = "neu"}));
    OK(postfach().aufgabe_entfernen("weg"));
  };
  OK(postfach().sync_zubehoer(jetzt));
  std::map<std::string, std::string> titel;
  for (const Task& aufgabe : OK(aufgaben_lesen(api.store(), anna, 9))) titel[aufgabe.id] = aufgabe.title;
  EXPECT_THAT(titel, ElementsAre(std::pair("fremd", "vom Server"), std::pair("umbenannt", "neu")));

  // The next one knows of the edits.
  OK(postfach().sync_zubehoer(jetzt));
  EXPECT_EQ(OK(aufgabe_lesen(api.store(), anna, "umbenannt"))->title, "vom Server");
}

// One time-out can take minutes, and there are as many questions as kinds of entries and address books.
TEST_F(Gleichzeitig, ASilentServerCostsOneTimeLimitOnly) {
  struct Stumm : KeinKonto {
    std::atomic<size_t> gefragt = 0;
    std::unexpected<Error> schweigen() {
      ++gefragt;
      return std::unexpected(Error::timeout(60'000));
    }
    Capabilities capabilities() const override {
      return {.mail = true, .calendar = true, .contacts = true, .tasks = true, .notes = true};
    }
    tamrek_core::Result<std::vector<Sammelordner>> collections(tamrek_core::Sammlung) override {
      return schweigen();
    }
    tamrek_core::Result<Liste<Contact>> contacts(const CollectionId&) override { return schweigen(); }
    tamrek_core::Result<Terminliste> events(int64_t, int64_t) override { return schweigen(); }
    tamrek_core::Result<Liste<Task>> tasks() override { return schweigen(); }
    tamrek_core::Result<Liste<Note>> notes() override { return schweigen(); }
  };
  const auto stumm = std::make_shared<Stumm>();
  Postfach postfach({.konto = anna, .backend = stumm},
                    OK(tamrek_store::Store::open(daten.pfad / "tamrek.db")));
  const auto ergebnis = OK(postfach.sync_zubehoer(jetzt));
  EXPECT_EQ(stumm->gefragt, 1u);
  EXPECT_FALSE(ergebnis.kalenderDa);
  EXPECT_TRUE(ergebnis.verstummt);
}

TEST_F(Gleichzeitig, WhatTheProviderRefusesCanBeMendedInTheForm) {
  const auto speichern = [&](const char* titel) {
    return postfach().aufgabe_speichern({.titel = titel, .formular = "eins"});
  };
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(speichern("Viel zu lang"));
  EXPECT_EQ(OK(speichern("Kurz")), "neu-Kurz");
}

// Where each message has to be deleted by itself, a full bin keeps the provider busy for half an hour.
TEST_F(Gleichzeitig, SyncingGoesOnWhileTheTrashIsEmptied) {
  const auto mail = [](const char* id) {
    return Message{.id = id, .account = anna, .folder = "korb", .received_at = 1};
  };
  const auto abgleichen = [&] { return OK(Api::ordner_abgleichen(gehalten(api), anna, "korb", jetzt)); };
  OK(set_mail_folders(api.store(), anna, {{.id = "korb", .account = anna, .role = FolderRole::trash}}));
  anbieter->nur_neue = true;
  anbieter->mails = {mail("alt")};
  EXPECT_EQ(abgleichen(), 1u);

  std::future<uint64_t> nebenher;
  anbieter->unterwegs = [&] {
    anbieter->mails = {mail("neu")};
    nebenher = std::async(std::launch::async, abgleichen);
    EXPECT_EQ(nebenher.wait_for(std::chrono::minutes(1)), std::future_status::ready);
    // As if it had been thrown away a moment before.
    OK(set_konto_wert(api.store(), anna, "mitgebracht korb", R"(["alt"])"));
  };
  OK(postfach().ordner_leeren("korb"));
  nebenher.wait();
  abgleichen();
  EXPECT_EQ(anbieter->einzeln_gefragt, 0u) << "there may be thousands in a bin";
  EXPECT_TRUE(OK(message_row(api.store(), anna, "neu"))) << "hidden for good";
  EXPECT_FALSE(OK(message_row(api.store(), anna, "alt")));
}

TEST_F(Gleichzeitig, WhatIsThrownAwayWhileTheTrashIsEmptiedStandsInItAndCanBeTakenBack) {
  OK(set_mail_folders(api.store(), anna,
                      {{.id = "korb", .account = anna, .role = FolderRole::trash},
                       {.id = "eingang", .account = anna, .role = FolderRole::inbox}}));
  anbieter->mails = {{.id = "neu", .account = anna, .folder = "eingang", .received_at = 1}};
  EXPECT_EQ(OK(Api::ordner_abgleichen(gehalten(api), anna, "eingang", jetzt)), 1u);
  Leser leser = OK(Leser::oeffnen(daten.pfad));
  anbieter->unterwegs = [&] {
    OK(loeschen(leser, anna, "neu", jetzt));
    EXPECT_EQ(OK(postfach().postausgang_leeren(jetzt)).sent, 0u) << "it would be gone for good";
  };
  OK(postfach().ordner_leeren("korb"));
  const auto steht_in = [&] {
    const auto zeile = OK(message_row(api.store(), anna, "neu"));
    return zeile ? zeile->folder : "nowhere";
  };
  EXPECT_EQ(steht_in(), "korb");
  OK(verschieben(leser, anna, "neu", "eingang", jetzt));
  EXPECT_EQ(steht_in(), "eingang");
}

// A busy server moves it later, and empties the bin at once.
TEST_F(Gleichzeitig, WhatWasTakenOutOfTheTrashIsNotEmptiedWithIt) {
  OK(set_mail_folders(api.store(), anna,
                      {{.id = "korb", .account = anna, .role = FolderRole::trash},
                       {.id = "altes", .account = anna, .parent = "korb"},
                       {.id = "eingang", .account = anna, .role = FolderRole::inbox}}));
  anbieter->nur_neue = true;
  anbieter->mails = {{.id = "gerettet", .account = anna, .folder = "altes", .received_at = 1}};
  EXPECT_EQ(OK(Api::ordner_abgleichen(gehalten(api), anna, "altes", jetzt)), 1u);
  Leser leser = OK(Leser::oeffnen(daten.pfad));
  OK(verschieben(leser, anna, "gerettet", "eingang", jetzt));
  EXPECT_THAT(postfach().ordner_leeren("korb").error().text(), testing::HasSubstr("herausgeholt"));
  EXPECT_EQ(anbieter->mails.size(), 1u);

  OK(postfach().postausgang_leeren(jetzt));
  OK(postfach().ordner_leeren("korb"));
}

TEST_F(Gleichzeitig, AFetchUndoesNoJob) {
  for (const char* id : {"gelesen", "verschoben", "neu"})
    anbieter->mails.push_back(
        {.id = id, .account = anna, .folder = "eingang", .subject = id, .received_at = 1});
  OK(sync_now(api, jetzt));
  Leser leser = OK(Leser::oeffnen(daten.pfad));
  anbieter->unterwegs = [&] {
    OK(gelesen_setzen(leser, anna, "gelesen", true, jetzt));
    OK(set_mail_folders(leser.store(), anna, {{.id = "eingang"}, {.id = "anderswo"}}));
    OK(verschieben(leser, anna, "verschoben", "anderswo", jetzt));
    EXPECT_EQ(OK(postfach().postausgang_leeren(jetzt)).sent, 2u);
  };
  OK(sync_now(api, jetzt));
  EXPECT_TRUE(OK(message_row(api.store(), anna, "gelesen"))->is_read);
  EXPECT_EQ(OK(message_row(api.store(), anna, "verschoben")), std::nullopt);
  EXPECT_FALSE(OK(message_row(api.store(), anna, "neu"))->is_read);
}

// Whoever is told that it failed does it again.
TEST_F(Gleichzeitig, WhatTheProviderHasIsSavedEvenWhenThereIsNoRoomHere) {
  sqlite3* db = nullptr;
  ASSERT_EQ(sqlite3_open((daten.pfad / "tamrek.db").c_str(), &db), SQLITE_OK);
  ASSERT_EQ(
      sqlite3_exec(db, "CREATE TRIGGER voll BEFORE INSERT ON aufgaben BEGIN SELECT RAISE(FAIL, 'voll'); END",
                   nullptr, nullptr, nullptr),
      SQLITE_OK);
  sqlite3_close(db);
  EXPECT_EQ(OK(postfach().aufgabe_speichern({.titel = "einmal"})), "neu-einmal");
  anbieter->kann_aufgaben = false;
  EXPECT_FALSE(postfach().aufgabe_speichern({.titel = "nur hier"}));
}

// The provider answers only after the user has removed the account.
TEST_F(Gleichzeitig, NothingIsStoredAnyMoreForARemovedAccount) {
  anbieter->aufgaben.push_back({.id = "a", .account = anna, .title = "alt"});
  anbieter->unterwegs = [&] { OK(api.konten_abmelden({anna})); };
  Postfach vorher = postfach();
  OK(vorher.sync_zubehoer(jetzt));
  EXPECT_FALSE(vorher.aufgabe_speichern({.titel = "neu"}));
  EXPECT_THAT(OK(aufgaben_lesen(api.store(), anna, 9)), IsEmpty());
}

TEST_F(Gleichzeitig, CallsWaitUntilTheAccountsAreRestored) {
  const auto neue = std::make_shared<Postfaecher>(daten.pfad);
  auto wartet = std::async(std::launch::async, [&] { return OK(neue->oeffnen({})).konto(); });
  EXPECT_EQ(wartet.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
  api.postfaecher_setzen(neue);
  api.bekanntgeben();
  EXPECT_EQ(wartet.get(), anna);
}

}  // namespace
}  // namespace tamrek_app
