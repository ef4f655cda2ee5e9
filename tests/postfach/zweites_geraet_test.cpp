#include <gmock/gmock.h>

#include "anbieter.h"

// Another device does something with an entry that the program has open.
namespace postfach {
namespace {

using testing::SizeIs;

constexpr int64_t mai = 1'904'630'400'000;

template <class Anbieter>
struct ZweitesGeraet : testing::Test {
  server::Site site;
  server::Mailbox& box = site.add_mailbox(anna, "Anna Berg");
  Anbieter anbieter{site};
  std::unique_ptr<Backend> backend = anbieter.backend();
};
using AlleAnbieter = testing::Types<Exchange, Graph>;
struct Namen {
  template <class Anbieter>
  static std::string GetName(int) {
    return std::is_same_v<Anbieter, Graph> ? "Graph" : "Exchange";
  }
};
TYPED_TEST_SUITE(ZweitesGeraet, AlleAnbieter, Namen);

// Some servers still find it under its id among the deleted elements. What the user types must not vanish
// there, and what lies there must not go for good.
TYPED_TEST(ZweitesGeraet, WhatItHasDeletedIsGone) {
  const Contact kontakt{.id = OK(this->backend->contact_create({.display_name = "Eva"}, {"k"})),
                        .display_name = "Eva"};
  const CalendarEvent termin{.titel = "Planung", .beginn_ms = mai, .ende_ms = mai + 60'000};
  CalendarEvent gemacht = termin;
  gemacht.id = OK(this->backend->event_create(termin, {"t"}));
  const ItemId brief = this->box.deliver("bernd@kunde.example", "Angebot", "Text");
  for (const ItemId& id : {kontakt.id, gemacht.id, brief}) this->box.discard(id);

  Contact anders = kontakt;
  anders.display_name = "Eva Adler";
  CalendarEvent spaeter = gemacht;
  spaeter.ende_ms += 60'000;
  EXPECT_EQ(this->backend->contact_save(anders, kontakt).error().grund(), base::Grund::weg);
  EXPECT_EQ(this->backend->event_save(spaeter, gemacht).error().grund(), base::Grund::weg);
  EXPECT_FALSE(OK(this->backend->event_by_id(gemacht.id)));
  EXPECT_EQ(this->backend->contact_delete(kontakt.id).error().grund(), base::Grund::weg);
  EXPECT_EQ(this->backend->event_delete(gemacht.id).error().grund(), base::Grund::weg);
  OK(this->backend->apply({Delete{brief}}));
  EXPECT_THAT(this->box.items("deleteditems"), SizeIs(3));
  EXPECT_EQ(this->box.called("Eva Adler"), "");
}

// The first address is the one that letters go to.
TYPED_TEST(ZweitesGeraet, AnAddressThatIsChangedHereKeepsItsPlaceBesideAnotherThatIsChangedThere) {
  Contact gesehen{.display_name = "Eva", .emails = {"eva@alt.example", "privat@alt.example"}};
  gesehen.id = OK(this->backend->contact_create(gesehen, {"k"}));
  Contact am_telefon = gesehen, neu = gesehen;
  am_telefon.emails[1] = "privat@neu.example";
  OK(this->backend->contact_save(am_telefon, gesehen));
  neu.emails[0] = "eva@neu.example";
  OK(this->backend->contact_save(neu, gesehen));
  EXPECT_THAT(OK(this->backend->contacts()).at(0).emails,
              testing::ElementsAre("eva@neu.example", "privat@neu.example"));
}

// A contact has one of them.
TYPED_TEST(ZweitesGeraet, AMobileNumberThatIsChangedHereIsStillOneThoughItWasChangedThere) {
  Contact gesehen{.display_name = "Eva", .phones = {"0170 1"}};
  gesehen.set_nummernarten({"mobil"});
  gesehen.id = OK(this->backend->contact_create(gesehen, {"k"}));
  Contact am_telefon = gesehen, neu = gesehen;
  for (const auto& [kontakt, nummer] : {std::pair(&am_telefon, "0170 2"), {&neu, "0170 3"}}) {
    kontakt->phones = {nummer};
    kontakt->set_nummernarten({"mobil"});
    OK(this->backend->contact_save(*kontakt, gesehen));
  }
  auto nummern = this->box.items("contacts").at(0).template as<server::Contact>()->phones;
  EXPECT_EQ(nummern["MobilePhone"], "0170 3");
  EXPECT_FALSE(nummern.contains("BusinessPhone"));
  EXPECT_THAT(nummern, SizeIs(2)) << "nor is the other one lost";
}

TYPED_TEST(ZweitesGeraet, WhatItHasMadeOfASeriesStaysBesideAnotherChangeOfItsRule) {
  constexpr int64_t tag = 86'400'000, montag = mai + 3 * tag;
  const struct {
    const char *vorher, *dort, *hier, *danach;
    int64_t tage, danach_tage;  // that the other device has moved it by, and that it is away in the end
  } faelle[] = {
      {"BYDAY=MO;COUNT=4", "BYDAY=TU;COUNT=4", "BYDAY=MO;COUNT=6", "BYDAY=TU;COUNT=6", 1, 1},
      {"BYDAY=MO;COUNT=4", "BYDAY=MO;COUNT=9", "BYDAY=MO,TH;COUNT=4", "BYDAY=MO,TH;COUNT=9", 0, 0},
      {"BYDAY=MO;COUNT=4", "BYDAY=TU;COUNT=4", "BYDAY=MO,TH;COUNT=4", "BYDAY=MO,TH;COUNT=4", 1, 0},
      {"", "", "BYDAY=MO;COUNT=4", "BYDAY=MO;COUNT=4", 1, 0},
  };
  const auto regel = [](const char* text) {
    return *text ? std::optional("FREQ=WEEKLY;" + std::string(text)) : std::nullopt;
  };
  for (const auto& [vorher, dort, hier, danach, tage, danach_tage] : faelle) {
    SCOPED_TRACE(std::string(vorher) + " → " + hier);
    CalendarEvent gesehen{.titel = "Planung", .beginn_ms = montag, .ende_ms = montag + 60'000};
    gesehen.wiederholung = regel(vorher);
    gesehen.id = OK(this->backend->event_create(gesehen, {std::string(dort) + hier}));
    CalendarEvent am_telefon = gesehen, neu = gesehen;
    am_telefon.beginn_ms += tage * tag;
    am_telefon.ende_ms += tage * tag;
    am_telefon.wiederholung = regel(dort);
    OK(this->backend->event_save(am_telefon, gesehen));
    neu.wiederholung = regel(hier);
    OK(this->backend->event_save(neu, gesehen));
    const auto jetzt = OK(this->backend->event_by_id(gesehen.id));
    EXPECT_EQ(jetzt->wiederholung, regel(danach));
    EXPECT_EQ(jetzt->beginn_ms, montag + danach_tage * tag);
  }
}

// The program wants to replace it by a newer version.
TYPED_TEST(ZweitesGeraet, ADraftThatItHasSentStaysAmongTheSentOnes) {
  const SaveDraft entwurf{"qd-1",
                          "Message-ID: <a@x.example>\r\nTo: b@x.example\r\nSubject: Brief\r\n\r\nText"};
  const ItemId id = OK(this->backend->apply({entwurf})).at(0).new_id.value();
  this->box.change(id, [](server::Item& mail) { mail.as<server::Mail>()->draft = false; });
  this->box.move(id, "sentitems");
  OK(this->backend->apply({DropDraft{id}}));
  EXPECT_EQ(this->box.count("sentitems"), 1u);
}

// The answer to saving it got lost, and it was filed elsewhere under another name before the user saves
// again.
TYPED_TEST(ZweitesGeraet, WhatItHasMovedAndRenamedIsNotMadeASecondTime) {
  const struct {
    const char *ordner, *klasse;
    std::function<Result<ItemId>(const Neuanlage&)> anlegen;
  } arten[] = {
      {"contacts", "IPF.Contact",
       [&](const auto& anlage) { return this->backend->contact_create({.display_name = "Eins"}, anlage); }},
      {"tasks", "IPF.Task",
       [&](const auto& anlage) { return this->backend->task_create({.title = "Eins"}, anlage); }}};
  for (const auto& [ordner, klasse, anlegen] : arten) {
    SCOPED_TRACE(ordner);
    const std::string zwei = this->box.text('F', this->box.create_folder("Zwei", ordner, klasse));
    this->anbieter.http.fault({.kind = server::Fault::Kind::lose, .match = TypeParam::legt_an});
    EXPECT_FALSE(anlegen({"eins"}));
    this->box.move(this->box.called("Eins"), zwei);
    this->box.rename(this->box.called("Eins"), "Anders");
    OK(anlegen({"eins", true}));
    EXPECT_EQ(this->box.count(ordner), 0u);
    EXPECT_EQ(this->box.count(zwei), 1u);
  }
}

// The program itself has moved it before the user saves the same form again.
TYPED_TEST(ZweitesGeraet, AMoveKeepsTheMarkThatTheEntryWasMadeWith) {
  const std::string zwei = this->box.text('F', this->box.create_folder("Zwei", "contacts", "IPF.Contact")),
                    drei = this->box.text('F', this->box.create_folder("Drei", "tasks", "IPF.Task"));
  const auto kontakt = [&](bool wiederholt) {
    return this->backend->contact_create({.display_name = "Eva"}, {"k", wiederholt});
  };
  const auto aufgabe = [&](bool wiederholt) {
    return this->backend->task_create({.title = "Anrufen"}, {"a", wiederholt});
  };
  OK(kontakt(false));
  OK(aufgabe(false));
  const ItemId verschoben =
      OK(this->backend->contact_move(OK(this->backend->contacts()).at(0), zwei, {"u1"})).id;
  const ItemId verlegt = OK(this->backend->task_move(OK(this->backend->tasks()).at(0), drei, {"u2"})).id;
  EXPECT_EQ(OK(kontakt(true)), verschoben);
  EXPECT_EQ(OK(aufgabe(true)), verlegt);
}

// Where ids are to survive a move, every request has to say so, and each part of a batch as well.
TEST(Graph, AsksForLastingIdsEachTime) {
  server::Site site;
  server::Mailbox& box = site.add_mailbox(anna, "Anna Berg");
  const Graph anbieter(site);
  const auto backend = anbieter.backend();
  const ItemId id = box.deliver("bernd@kunde.example", "Angebot", "Text");
  const FolderId archiv = box.text('F', box.create_folder("Archiv"));
  const auto eingang = OK(backend->sync(box.text(*box.folder("inbox")), {}));
  EXPECT_EQ(OK(backend->apply({Move{id, archiv}})).at(0).new_id, id);
  box.move(id, "inbox");
  box.move(id, archiv);
  EXPECT_EQ(std::get<Message>(OK(backend->fetch({id})).at(0)).folder, archiv);
  const auto danach =
      OK(backend->sync(box.text(*box.folder("inbox")), {.since = {}, .state = eingang.state}));
  ASSERT_THAT(danach.changes, SizeIs(1));
  EXPECT_EQ(danach.changes[0].id, id);
  EXPECT_EQ(danach.changes[0].art, Change::Art::remove);
  // One that has left and come back is there.
  box.move(id, "inbox");
  const auto zurueck =
      OK(backend->sync(box.text(*box.folder("inbox")), {.since = {}, .state = danach.state}));
  box.move(id, archiv);
  box.move(id, "inbox");
  const auto wieder =
      OK(backend->sync(box.text(*box.folder("inbox")), {.since = {}, .state = zurueck.state}));
  ASSERT_THAT(wieder.changes, SizeIs(1));
  EXPECT_EQ(wieder.changes[0].art, Change::Art::upsert);

  // A letter is called what its draft was.
  const MutationResult entwurf =
      OK(backend->apply({SaveDraft{
             "qd-1", "Message-ID: <a@x.example>\r\nTo: b@x.example\r\nSubject: Brief\r\n\r\nText"}}))
          .at(0);
  EXPECT_EQ(std::get<Message>(OK(backend->fetch({*entwurf.new_id})).at(0)).fassung, entwurf.fassung);
  OK(backend->apply(
      {Send{"qd-2", "Message-ID: <a@x.example>\r\nTo: b@x.example\r\nSubject: Brief\r\n\r\nText"}}));
  EXPECT_EQ(std::get<Message>(OK(backend->fetch({*entwurf.new_id})).at(0)).folder,
            box.text(*box.folder("sentitems")));
}

}  // namespace
}  // namespace postfach
