#include <gmock/gmock.h>

#include <thread>

#include "core/texte.h"
#include "store/einbettung.h"
#include "store/konten.h"
#include "store/liste.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "sync/engine.h"

namespace tamrek_sync {
namespace {

using namespace tamrek_core;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr const char* anna = "anna@firma.example";

Message mail(const ItemId& id, int64_t received_at = 1000) {
  Message m;
  m.id = id;
  m.folder = "eingang";
  m.subject = received_at ? "Betreff " + id : "";
  m.received_at = received_at;
  return m;
}

// Answers the pages it is given; what `fetch` may find lies in `vorhanden`.
struct Anbieter : Backend {
  Capabilities capabilities() const override { return {}; }
  tamrek_core::Result<std::vector<Folder>> folders(std::stop_token) override { return {}; }
  tamrek_core::Result<std::vector<MutationResult>> apply(const std::vector<Mutation>&,
                                                         const Anlauf&) override {
    return {};
  }
  tamrek_core::Result<std::vector<Notification>> watch(const CollectionId&, std::stop_token) override {
    return {};
  }
  tamrek_core::Result<ChangeBatch> sync(const CollectionId&, const SyncRequest& request) override {
    zeichen.push_back(request.state.value_or("-"));
    if (seiten.empty()) return ChangeBatch{.changes = {}, .state = "ende", .more = endlos, .reset = false};
    auto seite = std::move(seiten.front());
    seiten.erase(seiten.begin());
    return seite;
  }
  tamrek_core::Result<std::vector<Item>> fetch(const std::vector<ItemId>& ids) override {
    if (stoerung) return std::unexpected(Error::network("weg"));
    for (const ItemId& id : ids)
      if (kaputt.contains(id)) return std::unexpected(Error::server(500, "ErrorInternalServerError"));
    std::vector<Item> items;
    for (auto id = ids.rbegin(); id != ids.rend(); ++id)  // the order is free
      if (const auto m = vorhanden.find(*id); m != vorhanden.end() && !verleugnet.erase(*id))
        items.push_back(m->second);
    return items;
  }
  std::vector<ChangeBatch> seiten;
  std::map<ItemId, Message> vorhanden;
  std::set<ItemId> kaputt, verleugnet;  // … and said once not to be there
  std::vector<std::string> zeichen;
  bool stoerung = false, endlos = false;
};

struct Abgleichen : testing::Test {
  Abgleichen() { EXPECT_TRUE(ensure_account(engine.store, anna, "Anna")); }
  Result<SyncReport> abgleichen(std::optional<int64_t> since = {}) {
    return engine.sync_collection("eingang", since, 5, true);
  }
  std::vector<ItemId> ids() {
    std::vector<ItemId> alle;
    const auto liste = mailliste(engine.store, anna);
    for (const auto& zeile : *liste) alle.push_back(zeile.id);
    return alle;
  }
  static Change neu(const ItemId& id) { return {.art = Change::Art::upsert, .id = id, .item = {}}; }
  static Change ganz(const Message& m) { return {.art = Change::Art::upsert, .id = m.id, .item = m}; }

  Anbieter* anbieter = new Anbieter;
  SyncEngine engine{std::unique_ptr<Backend>(anbieter), *tamrek_store::Store::open_in_memory(), anna};
};

TEST_F(Abgleichen, ListingFromScratchRemovesOnlyWhatIsGoneForSure) {
  for (const char* id : {"1", "2", "3", "4"}) anbieter->vorhanden[id] = mail(id);
  anbieter->seiten = {
      {.changes = {neu("1"), neu("2")}, .state = "a", .more = true, .reset = true},
      {.changes = {neu("3"), neu("4"), neu("nie da")}, .state = "b", .more = false, .reset = false}};
  ASSERT_TRUE(abgleichen());
  EXPECT_THAT(ids(), UnorderedElementsAre("1", "2", "3", "4"));

  // The new listing names 1 only; 2 still exists, and the connection breaks while 2 to 4 are asked for.
  anbieter->vorhanden.erase("3");
  anbieter->vorhanden.erase("4");
  anbieter->seiten = {{.changes = {ganz(mail("1"))}, .state = "c", .more = false, .reset = true}};
  anbieter->stoerung = true;
  EXPECT_FALSE(abgleichen());
  EXPECT_THAT(ids(), UnorderedElementsAre("1", "2", "3", "4"));
  anbieter->stoerung = false;
  const auto report = abgleichen();
  ASSERT_TRUE(report);
  EXPECT_THAT(report->deleted_ids, UnorderedElementsAre("3", "4"));
  EXPECT_THAT(ids(), UnorderedElementsAre("1", "2"));
  EXPECT_EQ(embed_backlog(engine.store), 2u);
  EXPECT_THAT(anbieter->zeichen, ElementsAre("-", "a", "b", "c"));
}

// One that was read and then thrown away comes as changed alone, or as both.
TEST_F(Abgleichen, AChangedMessageThatIsNoLongerThereIsGone) {
  for (const char* id : {"1", "2"}) anbieter->vorhanden[id] = mail(id);
  anbieter->seiten = {{.changes = {neu("1"), neu("2")}, .state = "a", .reset = true},
                      {.changes = {neu("1"), neu("2")}, .state = "b"}};
  ASSERT_TRUE(abgleichen());
  anbieter->vorhanden.erase("1");
  ASSERT_TRUE(abgleichen());
  EXPECT_THAT(ids(), ElementsAre("2"));
}

// Some services say for a moment that they don't know a message that they have just named.
TEST_F(Abgleichen, AMessageThatIsDeniedOnceIsNotGone) {
  anbieter->vorhanden["1"] = mail("1");
  anbieter->seiten = {{.changes = {neu("1")}, .state = "a", .reset = true}};
  ASSERT_TRUE(abgleichen());
  for (const char* id : {"1", "2"}) {
    anbieter->vorhanden[id] = mail(id);
    anbieter->vorhanden[id].subject = "Neu";
    anbieter->verleugnet.insert(id);
  }
  anbieter->seiten = {{.changes = {neu("1"), neu("2")}, .state = "b"}};
  const auto report = abgleichen();
  ASSERT_TRUE(report);
  EXPECT_EQ(report->deleted, 0u);
  EXPECT_EQ(report->fehlen, 0u);
  for (const char* id : {"1", "2"}) EXPECT_EQ((*message_row(engine.store, anna, id))->subject, "Neu");
}

TEST_F(Abgleichen, AutomaticMessagesGetNoVector) {
  Message abwesend = mail("1");
  abwesend.subject = "Automatische Antwort: Urlaub";
  anbieter->seiten = {{.changes = {ganz(abwesend), ganz(mail("2"))}, .state = "a"}};
  ASSERT_TRUE(abgleichen());
  EXPECT_THAT(ids(), UnorderedElementsAre("1", "2"));
  EXPECT_EQ(embed_backlog(engine.store), 1u);
}

TEST_F(Abgleichen, MailThatComesOutOfTheBinGetsAVectorAgain) {
  ASSERT_TRUE(set_mail_folders(
      engine.store, anna,
      {{.id = "eingang"}, {.id = "reisen"}, {.id = "korb", .role = tamrek_core::FolderRole::trash}}));
  for (const auto& [id, woher] : {std::pair("1", "reisen"), std::pair("2", "korb")}) {
    Message frueher = mail(id);
    frueher.account = anna;
    frueher.folder = woher;
    ASSERT_TRUE(upsert_message(engine.store, frueher));
  }
  anbieter->seiten = {{.changes = {ganz(mail("1")), ganz(mail("2"))}, .state = "a"}};
  ASSERT_TRUE(abgleichen());
  EXPECT_EQ(embed_queued(engine.store, doc_key(anna, "1")), false);
  EXPECT_EQ(embed_queued(engine.store, doc_key(anna, "2")), true);
}

// What a slow computer had stored of a page when the program ended, and what is gone when that page comes
// again.
TEST_F(Abgleichen, APageThatWasInterruptedLeavesNothingBehind) {
  SyncEngine* langsame = nullptr;
  int gespeichert = 0;
  auto store = tamrek_store::Store::open_in_memory([&] {
    if (langsame && ++gespeichert == 2) {
      std::this_thread::sleep_for(std::chrono::milliseconds(60));
      langsame->absprache->beenden();
    }
    return int64_t{0};
  });
  engine.store = std::move(*store);
  ASSERT_TRUE(ensure_account(engine.store, anna, "Anna"));
  langsame = &engine;
  anbieter->seiten = {{.changes = {ganz(mail("1")), ganz(mail("2")), ganz(mail("3"))}, .state = "a"}};
  EXPECT_FALSE(abgleichen());
  EXPECT_THAT(ids(), UnorderedElementsAre("1", "2"));

  engine.absprache = std::make_shared<Absprache>();
  anbieter->vorhanden = {{"1", mail("1")}, {"3", mail("3")}};
  anbieter->seiten = {{.changes = {ganz(mail("1")), ganz(mail("3"))}, .state = "a"}};
  ASSERT_TRUE(abgleichen());
  EXPECT_THAT(ids(), UnorderedElementsAre("1", "3"));
  EXPECT_THAT(anbieter->zeichen, ElementsAre("-", "-"));
}

TEST_F(Abgleichen, LeavesOutOldMailAndFillsPlaceholders) {
  Message leer = mail("leer", 0);
  leer.account = anna;
  ASSERT_TRUE(upsert_message(engine.store, leer));
  anbieter->vorhanden["leer"] = mail("leer");
  anbieter->seiten = {
      {.changes = {ganz(mail("alt", 99)),
                   ganz(mail("neu", 100)),
                   {.art = Change::Art::upsert, .id = "termin", .item = CalendarEvent{.id = "termin"}}},
       .state = "a",
       .more = false,
       .reset = true}};
  const auto report = abgleichen(100);
  ASSERT_TRUE(report);
  EXPECT_THAT(report->upserted_ids, ElementsAre("neu", "leer"));
  EXPECT_EQ(message_row(engine.store, anna, "leer")->value().subject, "Betreff leer");
  EXPECT_THAT(ids(), UnorderedElementsAre("neu", "leer"));
}

TEST_F(Abgleichen, AMessageThatCannotBeDeliveredKeepsBackNoOther) {
  ChangeBatch seite{.changes = {}, .state = "a", .more = false, .reset = true};
  for (int i = 0; i < 40; ++i) {
    const std::string id = std::to_string(i);
    anbieter->vorhanden[id] = mail(id);
    seite.changes.push_back(neu(id));
  }
  anbieter->kaputt = {"7", "31"};
  anbieter->seiten = {seite};
  ASSERT_TRUE(abgleichen());
  EXPECT_EQ(ids().size(), 38u);

  // They come as soon as they can be had, though nobody names them again.
  anbieter->kaputt = {"31"};
  EXPECT_THAT(abgleichen()->upserted_ids, ElementsAre("7"));
  anbieter->kaputt = {};
  EXPECT_THAT(abgleichen()->upserted_ids, ElementsAre("31"));
  EXPECT_THAT(abgleichen()->upserted_ids, ElementsAre());

  // A stored one is not taken for deleted.
  anbieter->kaputt = {"7"};
  anbieter->seiten = {{.changes = {}, .state = "b", .more = false, .reset = true}};
  EXPECT_EQ(abgleichen()->deleted, 0u);
  EXPECT_EQ(ids().size(), 40u);
  anbieter->vorhanden.erase("7");
  anbieter->kaputt = {};
  ASSERT_TRUE(abgleichen());
  EXPECT_EQ(ids().size(), 39u) << "it was gone, and no listing names it again";

  // Bad ones often lie side by side, as a failed import leaves them.
  for (int i = 0; i < 12; ++i) anbieter->kaputt.insert(seite.changes[static_cast<size_t>(i)].id);
  anbieter->seiten = {seite};
  EXPECT_EQ(abgleichen()->fehlen, 12u);

  // When nothing comes, the server is out of order, and the page has to be asked for again.
  for (const Change& jede : seite.changes) anbieter->kaputt.insert(jede.id);
  anbieter->seiten = {seite};
  EXPECT_FALSE(abgleichen());
}

TEST_F(Abgleichen, KeepsWhatTheUserChangedAndTheProviderDoesNotKnow) {
  for (const auto& [marke, was] : std::map<std::string, Mutation>{{"1", MarkRead{"da", true}},
                                                                  {"2", SetCategories{"da", {"Wichtig"}}},
                                                                  {"3", Move{"weg", "papierkorb"}}})
    ASSERT_TRUE(enqueue(engine.store, tamrek_store::NeuerAuftrag::aus(marke, anna, was, 1)));
  anbieter->seiten = {
      {.changes = {ganz(mail("da")), ganz(mail("weg"))}, .state = "a", .more = false, .reset = false}};
  ASSERT_TRUE(abgleichen());
  EXPECT_THAT(ids(), UnorderedElementsAre("da", "weg"));
  EXPECT_EQ(message_row(engine.store, anna, "weg")->value().folder, "papierkorb");
  const auto zeile = message_row(engine.store, anna, "da")->value();
  EXPECT_TRUE(zeile.is_read);
  EXPECT_THAT(zeile.kategorien, ElementsAre("Wichtig"));
}

TEST_F(Abgleichen, FeedWithoutEndIsContinuedNextTime) {
  anbieter->endlos = true;
  EXPECT_EQ(abgleichen()->pages, 1000u);
  anbieter->endlos = false;
  EXPECT_EQ(abgleichen()->pages, 1u);
  EXPECT_EQ(anbieter->zeichen.back(), "ende");
}

}  // namespace
}  // namespace tamrek_sync
