#include <gmock/gmock.h>
#include <sqlite3.h>

#include <new>

#include "store/assistent.h"
#include "store/aufgaben.h"
#include "store/datenbank.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/umzug.h"
#include "sync/engine.h"
#include "sync/ordnerwechsel.h"

namespace tamrek_sync {
namespace {

using namespace tamrek_core;
using testing::ElementsAre;

constexpr const char* anna = "anna@firma.example";

// Carries out what it is told to, and notes the order.
struct Anbieter : Backend {
  Capabilities capabilities() const override { return {}; }
  tamrek_core::Result<std::vector<Folder>> folders(std::stop_token) override { return {}; }
  tamrek_core::Result<ChangeBatch> sync(const CollectionId&, const SyncRequest&) override { return {}; }
  tamrek_core::Result<std::vector<Notification>> watch(const CollectionId&, std::stop_token) override {
    return {};
  }
  tamrek_core::Result<std::vector<Item>> fetch(const std::vector<ItemId>& ids) override {
    std::vector<Item> da;
    if (vorhanden && ids.at(0) != frueher)
      da.push_back(Message{.id = ids.at(0),
                           .folder = ids.at(0) == "neu" ? "ablage" : liegt,
                           .is_flagged = markiert,
                           .fassung = "v1"});
    return da;
  }
  tamrek_core::Result<std::vector<MutationResult>> apply(const std::vector<Mutation>& mutations,
                                                         const Anlauf& anlauf) override {
    if (const auto los = anlauf.los(fassung); !los) return std::vector{MutationResult::from(los.error())};
    getan.push_back(mutation_json(mutations.at(0)));
    if (vorher) vorher();
    if (antworten.empty()) {
      std::optional<ItemId> id;
      if (std::holds_alternative<Move>(mutations.at(0))) id = "neu";
      if (const auto* entwurf = std::get_if<SaveDraft>(&mutations.at(0)))
        id = "entwurf " + entwurf->client_token;
      return std::vector{MutationResult{.ok = true, .new_id = id, .fassung = "v1", .text = {}}};
    }
    auto antwort = std::move(antworten.front());
    antworten.erase(antworten.begin());
    return antwort;
  }
  tamrek_core::Result<std::vector<Fundort>> wiederfinden(const std::string&,
                                                         const std::vector<FolderId>& ordner) override {
    auto diese = funde;
    if (!ordner.empty())
      std::erase_if(diese, [&](const Fundort& fund) { return std::ranges::count(ordner, fund.folder) == 0; });
    return diese;
  }
  tamrek_core::Result<FolderId> folder_parent(const FolderId& folder) override { return eltern[folder]; }
  std::map<FolderId, FolderId> eltern;
  bool erreichbar() override { return antwortet; }
  std::string fassung;  // of each message
  std::vector<Fundort> funde;
  std::vector<tamrek_core::Result<std::vector<MutationResult>>> antworten;  // then success
  std::function<void()> vorher;
  std::vector<std::string> getan;
  bool vorhanden = true, antwortet = true, markiert = false;
  FolderId liegt = "eingang";
  ItemId frueher;  // what a message was called that has another id now
};

struct Postausgang : testing::Test {
  Postausgang() { EXPECT_TRUE(ensure_account(engine.store, anna, "Anna")); }
  void auftrag(const std::string& marke, const std::string& json) {
    const auto mutation = mutation_from_json(json);
    EXPECT_TRUE(
        enqueue(engine.store, mutation ? tamrek_store::NeuerAuftrag::aus(marke, anna, *mutation, 1)
                                       : tamrek_store::NeuerAuftrag{.client_token = marke,
                                                                    .account = anna,
                                                                    .art = Auftragsart::Flag,
                                                                    .nachricht = "zu-" + std::string(marke),
                                                                    .payload = json,
                                                                    .created_at = 1}));
  }
  std::array<uint64_t, 3> leeren() {
    const auto report = engine.flush_outbox(50, jetzt += 3'600'000);
    EXPECT_FALSE(report.gestoert);
    return {report.sent, report.retrying, report.given_up};
  }
  int64_t jetzt = 9;
  Anbieter* anbieter = new Anbieter;
  SyncEngine engine{std::unique_ptr<Backend>(anbieter), *tamrek_store::Store::open_in_memory(), anna};
};
using Zahlen = std::array<uint64_t, 3>;
const std::string lesen = R"({"MarkRead":{"id":"1","read":true}})",
                  weg = R"({"Move":{"id":"1","to":"ablage"}})", andere = R"({"Delete":{"id":"2"}})";

// After the move the first job would not find its message any more.
TEST_F(Postausgang, EditsOfOneMessageStayInOrder) {
  auftrag("a", lesen);
  auftrag("b", weg);
  auftrag("c", andere);
  anbieter->antworten = {std::unexpected(Error::server(500, "spaeter"))};
  EXPECT_EQ(leeren(), (Zahlen{1, 1, 0}));
  EXPECT_EQ(leeren(), (Zahlen{2, 0, 0}));
  EXPECT_THAT(anbieter->getan, ElementsAre(lesen, andere, lesen, weg));
  EXPECT_EQ(outbox_stand_von(engine.store, "b")->value().new_id, "neu");
}

// Memory may be short for one large letter.
TEST_F(Postausgang, AnExceptionCostsTheJobThatItMetAndNoOther) {
  auftrag("a", lesen);
  auftrag("b", andere);
  anbieter->vorher = [versuche = 0]() mutable {
    if (versuche++ == 0) throw std::bad_alloc();
  };
  const auto report = engine.flush_outbox(50, 9);
  EXPECT_EQ(report.sent, 1u);
  EXPECT_TRUE(report.naechster_versuch) << "nobody would try again soon";
  EXPECT_EQ(leeren(), (Zahlen{1, 0, 0}));
  EXPECT_THAT(anbieter->getan, ElementsAre(lesen, andere, lesen));
}

// Its row is as large as the letter, and so nothing can be noted there either.
TEST_F(Postausgang, ALetterTooLargeForTheMemoryIsTriedAgainByItself) {
  auftrag("a", mutation_json(SaveDraft{"a", std::string(4 << 20, 'x')}));
  sqlite3_hard_heap_limit64(sqlite3_memory_used() + (1 << 20));
  const auto report = engine.flush_outbox(50, 9);
  sqlite3_hard_heap_limit64(0);
  EXPECT_EQ(report.retrying, 1u);
  EXPECT_TRUE(report.naechster_versuch);
  EXPECT_EQ(leeren(), (Zahlen{1, 0, 0}));
}

// Somebody deleted it on their telephone while it was written on here.
TEST_F(Postausgang, AFormerDraftThatIsGoneDoesNotTakeTheNewOneWithIt) {
  const std::string marke = "qd-entwurf-1-a", speichern = mutation_json(SaveDraft{marke, "Subject: Rede"}),
                    wegwerfen = mutation_json(DropDraft{"alt"});
  auftrag(marke, speichern);
  ASSERT_TRUE(entwurf_ersetzen(engine.store, anna, "alt", "v1", marke, 1));
  anbieter->vorhanden = false;
  anbieter->antworten = {
      std::vector{MutationResult{.ok = true, .new_id = "neu", .fassung = "v1", .text = {}}},
      std::vector{MutationResult{.new_id = {}, .text = "Nicht gefunden."}}};
  EXPECT_EQ(leeren(), (Zahlen{2, 0, 0}));
  EXPECT_THAT(anbieter->getan, ElementsAre(speichern, wegwerfen));
  EXPECT_EQ(*heutige_kennung(engine.store, anna, "alt"), "neu");
}

TEST_F(Postausgang, NobodyHearsOfADraftThatWasRefusedOnceTheLetterIsSent) {
  const MutationResult nein{.ok = false, .new_id = {}, .text = "nein"};
  for (const bool schon_abgelehnt : {true, false}) {
    SCOPED_TRACE(schon_abgelehnt);
    const std::string nr = std::to_string(schon_abgelehnt), entwurf = "qd-entwurf-" + nr, brief = "qd-" + nr;
    const auto ablehnen = [&] {
      for (uint32_t i = 0; i < tamrek_store::haengt_ab; ++i) {
        anbieter->antworten = {std::vector{nein}};
        leeren();
      }
    };
    auftrag(entwurf, mutation_json(SaveDraft{entwurf, "Text"}));
    ASSERT_TRUE(entwurf_ersetzen(engine.store, anna, "alt " + nr, "v1", entwurf, 1));
    if (schon_abgelehnt) ablehnen();
    auftrag(brief, mutation_json(Send{brief, "Text"}));
    ASSERT_TRUE(entwurf_ersetzen(engine.store, anna, entwurf, "", brief, 1));
    if (!schon_abgelehnt) ablehnen();
    leeren();
    leeren();
    EXPECT_TRUE(outbox_offen(engine.store, anna)->empty());
    EXPECT_THAT(anbieter->getan, testing::Contains(mutation_json(DropDraft{"alt " + nr})))
        << "the version before goes, too";
  }
}

// A letter is often sent a moment after its draft was saved. What takes the draft away then waited for ever
// for an id that had been there in between.
TEST_F(Postausgang, ADraftGetsItsIdInTheSameStepAsItsJobEnds) {
  const std::string marke = "qd-entwurf-1-a";
  ASSERT_TRUE(upsert_message(engine.store, {.id = marke, .account = anna, .folder = "entwuerfe"}));
  auftrag(marke, mutation_json(SaveDraft{marke, "Subject: Rede"}));
  anbieter->antworten = {std::vector{MutationResult{.ok = true, .new_id = "neu", .text = {}}}};
  ASSERT_TRUE(engine.store.db().script(
      "CREATE TRIGGER voll BEFORE UPDATE OF done_at ON outbox BEGIN SELECT RAISE(ABORT, 'voll'); END"));
  EXPECT_TRUE(engine.flush_outbox(50, 9).gestoert);
  EXPECT_TRUE(message_row(engine.store, anna, marke)->has_value());
}

// Somebody else writes into the database for seconds, just when the server has taken the letter.
TEST_F(Postausgang, ALetterGoesOutOnceThoughTheDatabaseCouldNotNoteIt) {
  const std::string brief = mutation_json(Send{"qd-1", "Subject: Rede"});
  auftrag("a", weg);
  auftrag("qd-0", mutation_json(Send{"qd-0", "Subject: Anfang"}));
  auftrag("qd-1", brief);
  ASSERT_TRUE(
      engine.store.db().script("CREATE TRIGGER voll BEFORE UPDATE OF done_at ON outbox "
                               "WHEN OLD.client_token = 'qd-1' BEGIN SELECT RAISE(ABORT, 'voll'); END"));
  const auto report = engine.flush_outbox(50, 9);
  EXPECT_TRUE(report.gestoert);
  EXPECT_EQ(report.sent, 1u) << "what was done before counts";
  ASSERT_TRUE(engine.store.db().script("DROP TRIGGER voll"));
  EXPECT_EQ(leeren(), (Zahlen{2, 0, 0}));
  EXPECT_EQ(std::ranges::count(anbieter->getan, brief), 1);
}

// Whoever has written last: a telephone in the draft, or the user here.
TEST_F(Postausgang, ADraftGoesOnlyInTheVersionThatTheUserSaw) {
  const std::string marke = "qd-entwurf-1-a";
  for (const char* geantwortet : {"v0", "v1"}) {
    SCOPED_TRACE(geantwortet);
    anbieter->getan.clear();
    auftrag(marke + geantwortet, mutation_json(SaveDraft{marke + geantwortet, "Subject: Rede"}));
    // Its window sends the letter before it hears that the draft was saved.
    const std::string brief = std::string("qd-2") + geantwortet;
    auftrag(brief, mutation_json(Send{brief, "Subject: Rede"}));
    ASSERT_TRUE(entwurf_ersetzen(engine.store, anna, marke + geantwortet, "", brief, 1));
    anbieter->antworten = {std::vector{MutationResult{
        .ok = true, .new_id = std::string("neu") + geantwortet, .fassung = geantwortet, .text = {}}}};
    leeren();
    EXPECT_EQ(std::ranges::count(anbieter->getan, mutation_json(DropDraft{std::string("neu") + geantwortet})),
              geantwortet == std::string("v1"));
  }
}

TEST_F(Postausgang, TasksAndPreparedAnswersFollowTheirMessageIntoItsFolder) {
  auto& store = engine.store;
  ASSERT_TRUE(aufgabe_merken(store, {.id = "t", .account = anna, .title = "Anrufen", .source_message = "1"}));
  ASSERT_TRUE(assist_ablegen(store, anna, "1", "", {"entwurf", "Gern.", "", 1}));
  auftrag("a", weg);
  leeren();
  EXPECT_EQ(aufgabe_lesen(store, anna, "t")->value().source_message, "neu");
  EXPECT_EQ(assist_alles(store, anna, "neu")->size(), 1u);

  // Windows that show it still know the old id.
  EXPECT_EQ(*heutige_kennung(store, anna, "1"), "neu");
  EXPECT_EQ(*heutige_kennung(store, anna, "fremd"), "fremd");
}

TEST_F(Postausgang, AMovedMessageIsKnownAgainWhenTheAnswerBrokeOff) {
  auto& store = engine.store;
  ASSERT_TRUE(upsert_message(store, {.id = "1", .account = anna, .folder = "eingang", .wiederkennung = "k"}));
  ASSERT_TRUE(aufgabe_merken(store, {.id = "t", .account = anna, .title = "Anrufen", .source_message = "1"}));
  auftrag("a", weg);
  anbieter->antworten = {std::vector{MutationResult{.ok = true, .new_id = {}, .text = {}}}};
  anbieter->funde = {{"kopie", "eingang"}, {"neu", "ablage"}};
  leeren();
  EXPECT_EQ(aufgabe_lesen(store, anna, "t")->value().source_message, "neu");
}

// The first attempt may have got through: then it was moved on from there, or taken out of the bin. The
// program was killed since. On some servers it has another id by then, on some its former one.
TEST_F(Postausgang, AMessageThatWasMovedOnSinceTheAnswerGotLostStaysThere) {
  for (const std::string& was : {weg, std::string(R"({"Delete":{"id":"1"}})")})
    for (const bool behaelt_id : {false, true}) {
      SCOPED_TRACE(was + (behaelt_id ? " keeps its id" : ""));
      const std::string marke = was + std::to_string(behaelt_id);
      anbieter->getan.clear();
      ASSERT_TRUE(upsert_message(engine.store,
                                 {.id = "1", .account = anna, .folder = "eingang", .wiederkennung = marke}));
      auftrag(marke, was);
      ASSERT_TRUE(umzug_zeigen(engine.store, marke));
      anbieter->fassung = "1";
      anbieter->antworten = {std::unexpected(behaelt_id ? Error::server(504, "") : Error::timeout(60'000))};
      if (!behaelt_id) anbieter->antworten.push_back(std::vector{MutationResult{.text = "Nicht gefunden."}});
      leeren();
      engine.absprache = std::make_shared<Absprache>();
      anbieter->vorhanden = behaelt_id;
      if (behaelt_id) anbieter->fassung = "2";
      anbieter->liegt = "projekte";
      anbieter->funde = {{"anderswo", "projekte"}};
      EXPECT_EQ(leeren(), (Zahlen{1, 0, 0}));
      EXPECT_EQ(anbieter->getan.size(), behaelt_id ? 1u : 2u);
      EXPECT_EQ(outbox_stand_von(engine.store, marke)->value().new_id, behaelt_id ? "1" : "anderswo");
    }
}

// … and it only looks so when the mailbox came to another server, where its folders have other ids.
TEST_F(Postausgang, AMoveIsMadeThoughASyncFindsTheMailboxElsewhereMeanwhile) {
  ASSERT_TRUE(
      upsert_message(engine.store, {.id = "1", .account = anna, .folder = "eingang", .wiederkennung = "k"}));
  auftrag("a", weg);
  ASSERT_TRUE(umzug_zeigen(engine.store, "a"));
  const std::vector nicht_da = {MutationResult{.text = "Nicht gefunden."}};
  anbieter->antworten = {std::unexpected(Error::timeout(60'000)), nicht_da, nicht_da};
  leeren();
  anbieter->frueher = "1";
  anbieter->funde = {{"2", "posteingang"}};
  anbieter->vorher = [&] {
    if (anbieter->getan.size() != 2) return;
    const auto ordner = [](const char* eingang, const char* ablage) {
      return std::vector{Folder{.id = eingang, .role = FolderRole::inbox},
                         Folder{.id = ablage, .role = FolderRole::archive}};
    };
    EXPECT_TRUE(mitziehen(engine.store, anna, ordner("eingang", "ablage"), ordner("posteingang", "archiv")));
  };
  leeren();
  leeren();
  EXPECT_EQ(anbieter->getan.back(), R"({"Move":{"id":"2","to":"archiv"}})");
  EXPECT_TRUE(outbox_offen(engine.store, anna)->empty());
}

// Either the first attempt never arrived, or somebody has undone it.
TEST_F(Postausgang, WhatMayHaveBeenDoneAndUndoneIsNotRepeatedButTold) {
  const std::string merken = R"({"Flag":{"id":"1","flagged":true}})";
  const struct {
    std::string was;
    bool geaendert;  // since the first attempt
    bool markiert;   // … and how it is now
    Zahlen erwartet;
    size_t versuche;
  } faelle[] = {{merken, false, false, {1, 0, 0}, 2}, {merken, true, false, {0, 0, 1}, 1},
                {merken, true, true, {1, 0, 0}, 1},   {weg, false, false, {1, 0, 0}, 2},
                {weg, true, false, {0, 0, 1}, 1},     {lesen, true, false, {1, 0, 0}, 1}};
  for (const auto& [was, geaendert, markiert, erwartet, versuche] : faelle) {
    SCOPED_TRACE(was + std::to_string(geaendert) + std::to_string(markiert));
    anbieter->getan.clear();
    ASSERT_TRUE(upsert_message(engine.store, {.id = "1", .account = anna, .folder = "eingang"}));
    const std::string marke = was + std::to_string(geaendert) + std::to_string(markiert);
    anbieter->fassung = "1";
    auftrag(marke, was);
    anbieter->antworten = {std::unexpected(Error::timeout(60'000))};
    leeren();
    engine.absprache = std::make_shared<Absprache>();  // the program was killed
    if (geaendert) anbieter->fassung = "2";
    anbieter->markiert = markiert;
    EXPECT_EQ(leeren(), erwartet);
    EXPECT_EQ(anbieter->getan.size(), versuche);
    if (erwartet[2] == 0) continue;
    // Who has looked at it and wants it all the same gets it.
    ASSERT_TRUE(outbox_zuruecksetzen(engine.store, marke));
    EXPECT_EQ(leeren(), (Zahlen{1, 0, 0}));
  }
}

// Another device has put it back where it was, and a sync lists it while the provider is asked for the former
// one.
TEST_F(Postausgang, AnEditReachesAMessageThatASyncHasJustFound) {
  ASSERT_TRUE(
      upsert_message(engine.store, {.id = "1", .account = anna, .folder = "eingang", .wiederkennung = "k"}));
  auftrag("a", weg);
  anbieter->frueher = "1";
  anbieter->funde = {{"2", "eingang"}};
  anbieter->antworten = {std::vector{MutationResult{.new_id = {}, .text = "Nicht gefunden."}}};
  anbieter->vorher = [&] {
    if (anbieter->getan.size() == 1) {
      EXPECT_TRUE(umbenennen(engine.store, tamrek_store::Eintragsart::mail, anna, "1", "2"));
    }
  };
  EXPECT_EQ(leeren(), (Zahlen{1, 0, 0}));
  EXPECT_THAT(anbieter->getan, ElementsAre(weg, R"({"Move":{"id":"2","to":"ablage"}})"));
}

// The one that the user meant is gone, and each of the others is another message to them.
TEST_F(Postausgang, OfSeveralCopiesNoneIsTouched) {
  ASSERT_TRUE(upsert_message(
      engine.store,
      {.id = "1", .account = anna, .folder = "eingang", .subject = "Rede", .wiederkennung = "k"}));
  auftrag("a", R"({"Delete":{"id":"1"}})");
  anbieter->vorhanden = false;
  anbieter->antworten = {std::vector{MutationResult{.new_id = {}, .text = "Nicht gefunden."}}};
  anbieter->funde = {{"2", "eingang"}, {"3", "eingang"}};
  EXPECT_EQ(leeren(), (Zahlen{0, 0, 1}));
  EXPECT_EQ(anbieter->getan.size(), 1u);
  EXPECT_EQ(outbox_offen(engine.store, anna)->at(0).betreff, "Rede");
}

// Another window still showed it where it was, and both jobs waited for the network.
TEST_F(Postausgang, AnEditReachesAMessageThatWasFiledByAnEarlierJob) {
  auftrag("a", weg);
  auftrag("b", lesen);
  EXPECT_EQ(leeren(), (Zahlen{2, 0, 0}));
  EXPECT_THAT(anbieter->getan, ElementsAre(weg, R"({"MarkRead":{"id":"neu","read":true}})"));
}

// Whatever happens to the first edit, the message ends as the user left it.
TEST_F(Postausgang, AnOlderEditNeverReplacesANewerOne) {
  const std::string ungelesen = R"({"MarkRead":{"id":"1","read":false}})";
  auftrag("a", lesen);
  auftrag("b", ungelesen);
  auftrag("c", R"({"MarkRead":{"id":"2","read":true}})");
  anbieter->antworten.assign(1, std::unexpected(Error::server(400, "nein")));
  EXPECT_EQ(leeren(), (Zahlen{1, 0, 1}));
  EXPECT_EQ(leeren(), (Zahlen{2, 0, 0}));
  EXPECT_EQ(anbieter->getan.back(), ungelesen);

  // The user tries one again that was given up long ago.
  auftrag("d", lesen);
  EXPECT_TRUE(mark_dead(engine.store, "d", "nein", tamrek_store::haengt_ab));
  auftrag("e", ungelesen);
  leeren();
  EXPECT_TRUE(outbox_zuruecksetzen(engine.store, "d"));
  leeren();
  EXPECT_EQ(anbieter->getan.back(), ungelesen);
}

TEST_F(Postausgang, JobsTakenBackMeanwhileAreNotCarriedOut) {
  auftrag("a", lesen);
  auftrag("b", andere);
  anbieter->vorher = [&] {
    EXPECT_TRUE(outbox_verwerfen(engine.store, "a") && outbox_verwerfen(engine.store, "b"));
  };
  anbieter->antworten = {std::unexpected(Error::network("weg"))};
  leeren();
  EXPECT_THAT(anbieter->getan, ElementsAre(lesen));
}

TEST_F(Postausgang, StuckJobsHoldUpNobody) {
  for (int i = 0; i < 60; ++i) auftrag("x" + std::to_string(i), "{\"Unsinn\":{}}");
  EXPECT_EQ(leeren(), (Zahlen{0, 0, 50}));
  auftrag("neu", andere);
  EXPECT_EQ(leeren(), (Zahlen{1, 0, 10}));
}

// A train, a silent server and a busy one use up nothing, and cost one request.
TEST_F(Postausgang, WithoutAnAnswerEverythingStaysAsItWas) {
  for (const char* marke : {"a", "b", "c"}) auftrag(marke, lesen);
  for (const Error& stoerung : {Error::network("weg"), Error::timeout(60'000), Error::server(503, "voll"),
                                Error::auth("abgelaufen"), Error::rate_limited(600)}) {
    anbieter->antworten = {std::unexpected(stoerung)};
    anbieter->getan.clear();
    for (int i = 0; i < 6; ++i) {
      if (i) anbieter->antworten = {std::vector{MutationResult::from(stoerung)}};
      EXPECT_EQ(leeren(), (Zahlen{0, 0, 0}));
    }
    EXPECT_EQ(anbieter->getan.size(), stoerung.wartezeit().count() ? 1u : 6u);
    const auto offene = outbox_offen(engine.store, anna);
    for (const auto& offen : *offene) EXPECT_EQ(offen.attempts, 0u);
  }
  // It may be back long before the time that it has asked for.
  EXPECT_LE(engine.absprache->ruhe_bis, tamrek::laufzeit_ms() + 5 * 60'000);
  engine.absprache->ruhe_bis = {};
  anbieter->antworten.clear();
  EXPECT_EQ(leeren(), (Zahlen{3, 0, 0}));
}

TEST_F(Postausgang, AMailThatNeverGetsAnAnswerHoldsUpNoOther) {
  const std::string gross = mutation_json(SaveDraft{"qd-1", "gross"});
  auftrag("qd-1", mutation_json(Send{"qd-1", "gross"}));
  auftrag("b", lesen);
  anbieter->antworten = {std::unexpected(Error::timeout(5))};
  leeren();
  anbieter->antworten = {std::vector{MutationResult{.ok = true, .new_id = {}, .text = {}}},
                         std::unexpected(Error::timeout(5))};
  EXPECT_EQ(leeren(), (Zahlen{1, 0, 0}));
  EXPECT_THAT(anbieter->getan, ElementsAre(gross, lesen, gross));
}

// "The contract", then "The contract, corrected".
TEST_F(Postausgang, MailWrittenDuringAnOutageGoesOutInItsOrder) {
  const auto ablegen = [](const char* text) { return mutation_json(SaveDraft{text, text}); };
  const auto senden = [](const char* text) { return mutation_json(Send{text, text}); };
  for (const char* jeder : {"a", "b", "c"}) auftrag(jeder, senden(jeder));
  anbieter->antwortet = false;
  for (const Error& stoerung :
       {Error::network("weg"), Error::timeout(5), Error::server(503, "voll"), Error::auth("abgelaufen")}) {
    anbieter->antworten = {std::unexpected(stoerung)};
    leeren();
    anbieter->getan.clear();
    anbieter->antworten = {std::unexpected(stoerung)};
    leeren();
    EXPECT_THAT(anbieter->getan, ElementsAre(ablegen("a"))) << stoerung.text();
  }
  anbieter->getan.clear();
  anbieter->antwortet = true;
  EXPECT_EQ(leeren(), (Zahlen{3, 0, 0}));
  EXPECT_THAT(anbieter->getan,
              ElementsAre(ablegen("a"), senden("a"), ablegen("b"), senden("b"), ablegen("c"), senden("c")));
}

// An attempt goes on where the last one ended. It sends the draft that it has made, and never makes another.
TEST_F(Postausgang, ALetterIsSentAsTheDraftThatWasMadeOfIt) {
  const std::string ablegen = mutation_json(SaveDraft{"qd-1", "Brief"}),
                    senden = mutation_json(Send{"qd-1", "Brief"});
  auftrag("qd-1", senden);
  const std::vector entwurf{MutationResult{.ok = true, .new_id = "e", .fassung = "v1", .text = {}}};
  const auto stand = [&] { return outbox_inhalt(engine.store, "qd-1")->value(); };
  anbieter->antworten = {entwurf, std::unexpected(Error::timeout(5))};
  leeren();
  EXPECT_EQ(stand().new_id, "e");
  anbieter->antworten = {std::unexpected(Error::server(500, "Störung"))};
  leeren();
  EXPECT_THAT(anbieter->getan, ElementsAre(ablegen, senden, senden));

  // Refused: the provider has thrown the draft away.
  anbieter->antworten = {std::unexpected(Error::server(400, "nein"))};
  leeren();
  EXPECT_EQ(stand().new_id, std::nullopt);

  // It is nowhere. The server may be slow to show it; it may also have been sent and deleted, so only the
  // user can say whether it is to go again.
  ASSERT_TRUE(outbox_zuruecksetzen(engine.store, "qd-1"));
  anbieter->antworten = {entwurf, std::unexpected(Error::server(500, "Störung"))};
  leeren();
  const std::unexpected weg{Error::not_found("weg")};
  anbieter->antworten = {weg, weg, weg};
  anbieter->getan.clear();
  EXPECT_EQ(leeren(), (Zahlen{0, 1, 0}));
  EXPECT_EQ(leeren(), (Zahlen{0, 1, 0}));
  EXPECT_EQ(leeren(), (Zahlen{0, 0, 1}));
  EXPECT_EQ(leeren(), (Zahlen{0, 0, 0}));
  EXPECT_THAT(anbieter->getan, ElementsAre(senden, senden, senden));
  // Who saw that it is still being tried hasn't read this yet.
  ASSERT_TRUE(outbox_zuruecksetzen(engine.store, "qd-1", /*auch_angehalten=*/false));
  EXPECT_EQ(leeren(), (Zahlen{0, 0, 0}));
  ASSERT_TRUE(outbox_zuruecksetzen(engine.store, "qd-1"));
  EXPECT_EQ(leeren(), (Zahlen{1, 0, 0}));
  EXPECT_THAT(anbieter->getan, ElementsAre(senden, senden, senden, ablegen, senden));
}

TEST_F(Postausgang, AMessageStandsWhereItsJobHasLeftIt) {
  const auto ordner_von = [&](const char* id) {
    const auto zeile = message_row(engine.store, anna, id);
    return *zeile ? (*zeile)->folder : "";
  };
  auftrag("a", weg);
  leeren();
  EXPECT_EQ(ordner_von("neu"), "ablage");

  auftrag("b", R"({"Move":{"id":"2","to":"ablage"}})");
  for (uint32_t i = 0; i < tamrek_store::haengt_ab; ++i) {
    EXPECT_EQ(ordner_von("2"), "");
    anbieter->antworten = {std::unexpected(Error::server(400, "nein"))};
    leeren();
  }
  EXPECT_EQ(ordner_von("2"), "eingang") << "given up";
  ASSERT_TRUE(outbox_zuruecksetzen(engine.store, "b"));
  leeren();
  EXPECT_EQ(ordner_von("2"), "") << "moved after all";

  auftrag("c", R"({"Move":{"id":"3","to":"weg"}})");
  anbieter->antworten = {std::vector{MutationResult::from(Error::not_found("ErrorToFolderNotFound"))}};
  EXPECT_EQ(leeren(), (Zahlen{0, 0, 1}));
  EXPECT_EQ(ordner_von("3"), "eingang") << "at once, for that folder won't come back";
  EXPECT_EQ(outbox_offen(engine.store, anna)->at(0).last_error, "Den Zielordner gibt es nicht mehr.");
}

// The user has seen its folder in its place. What he puts into the bin himself goes there.
TEST_F(Postausgang, AMessageIsNotFiledInAFolderThatAnotherDeviceHasThrownAway) {
  const auto ordner = [](const char* id, FolderRole role, std::optional<FolderId> parent = {}) {
    Folder neu{.id = id, .account = anna, .name = id};
    neu.role = role;
    neu.parent = std::move(parent);
    return neu;
  };
  const std::vector bisher{ordner("korb", FolderRole::trash), ordner("alt", FolderRole::other, "korb"),
                           ordner("kunden", FolderRole::other),
                           ordner("ablage", FolderRole::other, "kunden")};
  auto jetzt = bisher;
  jetzt[2].parent = "korb";
  for (const bool beim_abgleich : {true, false}) {
    ASSERT_TRUE(set_mail_folders(engine.store, anna, bisher));
    auftrag("a", weg);
    auftrag("b", R"({"Move":{"id":"2","to":"alt"}})");
    anbieter->eltern = {{"alt", "korb"}, {"ablage", "kunden"}, {"kunden", "korb"}};
    if (beim_abgleich) {
      ASSERT_TRUE(weggeworfenes_meiden(engine.store, anna, bisher, jetzt));
    }
    EXPECT_EQ(leeren(), (Zahlen{1, 0, !beim_abgleich}));
    EXPECT_EQ(outbox_offen(engine.store, anna)->at(0).last_error, "Den Zielordner gibt es nicht mehr.");
    ASSERT_TRUE(engine.store.db().run("DELETE FROM outbox"));
  }
}

// The folder's state is older than the message, so the provider has nothing to report.
TEST_F(Postausgang, AMessageThatAnotherDeviceDeletesRightAfterAMoveIsGoneHereToo) {
  const auto abgleichen = [&] { return engine.sync_collection("ablage", {}, 9, false).value().reported_ids; };
  auftrag("a", weg);
  leeren();
  EXPECT_THAT(abgleichen(), ElementsAre());
  ASSERT_TRUE(*message_row(engine.store, anna, "neu"));

  auftrag("b", weg);
  leeren();
  anbieter->vorhanden = false;
  EXPECT_THAT(abgleichen(), ElementsAre("neu"));
  EXPECT_FALSE(*message_row(engine.store, anna, "neu"));
}

TEST_F(Postausgang, OutcomesOfOneJob) {
  using Antwort = tamrek_core::Result<std::vector<MutationResult>>;
  const auto abgelehnt = [](bool retry) {
    return std::vector{MutationResult{.ok = false, .new_id = {}, .text = "nein", .retry = retry}};
  };
  const struct {
    Antwort antwort;
    Zahlen erwartet;
    std::string fehler;
  } faelle[] = {
      {std::unexpected(Error::server(500, "x")), {0, 1, 0}, "Der Server hat gerade eine Störung."},
      {std::unexpected(Error::other("Geht nicht.")), {0, 0, 1}, "Geht nicht."},
      {std::vector<MutationResult>{}, {0, 0, 1}, "Der Server hat unverständlich geantwortet."},
      {abgelehnt(false), {0, 0, 1}, "nein"},
      {abgelehnt(true), {0, 0, 1}, "nein"},  // the fifth
  };
  const Message nachricht{.id = "1", .account = anna, .folder = "eingang", .wiederkennung = "k"};
  ASSERT_TRUE(upsert_message(engine.store, nachricht));
  auftrag("a", weg);
  for (const auto& fall : faelle) {
    anbieter->antworten = {fall.antwort};
    EXPECT_EQ(leeren(), fall.erwartet);
    EXPECT_EQ(outbox_offen(engine.store, anna)->at(0).last_error, fall.fehler);
  }
  EXPECT_EQ(leeren(), (Zahlen{0, 0, 0}));
  EXPECT_EQ(anbieter->getan.size(), 5u);

  // The message is gone: moved by the first try, or deleted on another device.
  ASSERT_TRUE(outbox_zuruecksetzen(engine.store, "a"));
  ASSERT_TRUE(upsert_message(engine.store, nachricht));
  auftrag("b", lesen);
  anbieter->vorhanden = false;
  anbieter->antworten = {abgelehnt(false), abgelehnt(false)};
  EXPECT_EQ(leeren(), (Zahlen{2, 0, 0}));
  EXPECT_FALSE(*message_row(engine.store, anna, "1"));
}

}  // namespace
}  // namespace tamrek_sync
