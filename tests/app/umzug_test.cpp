#include "app/abgleich.h"
#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "app/dto/mail.h"
#include "app/dto/sendung.h"
#include "app/leser.h"
#include "app/leser/aenderungen.h"
#include "app/leser/mail.h"
#include "app/leser/senden.h"
#include "app/leser/suche.h"
#include "kern_hilfen.h"
#include "store/entwuerfe.h"
#include "store/konten.h"
#include "store/ordner.h"
#include "store/postausgang.h"

// Mail that is moved or deleted without a connection stands where it goes, and arrives there later.
namespace tamrek_app {
namespace {

using tamrek_core::FolderRole;
using testing::ElementsAre;
using testing::IsEmpty;

template <class Anbieter>
struct Umzug : Kern<Anbieter> {
  void SetUp() override {
    for (const char* betreff : {"Angebot", "Rechnung"})
      this->box.deliver("bernd@kunde.example", betreff, "Preis");
    this->box.create_folder("Projekte");
    OK(sync_now(this->api, this->jetzt));
    leser.emplace(OK(Leser::oeffnen(this->daten.pfad)));
    OK(set_meta(leser->store(), "ms_konto", anna));
    eingang = this->ordner(FolderRole::inbox);
    papierkorb = this->ordner(FolderRole::trash);
    for (const auto& ordner : OK(mail_folders(leser->store(), anna)))
      if (ordner.name == "Projekte") projekte = ordner.id;
  }
  void offline() { this->anbieter.http.fault({.kind = server::Fault::Kind::hang_up, .times = -1}); }
  void online() { this->anbieter.http.clear_faults(); }
  void abgleichen() { (void)sync_now(this->api, this->jetzt); }

  std::vector<std::string> in(const std::string& ordner) {
    std::vector<std::string> betreffe;
    for (const auto& mail : OK(messages(*leser, anna, ordner, 10))) betreffe.push_back(mail.subject);
    std::ranges::sort(betreffe);
    return betreffe;
  }
  std::string id(std::string_view betreff) {
    for (const auto& mail : OK(messages(*leser, anna, std::nullopt, 10)))
      if (mail.subject == betreff) return mail.id;
    return "";
  }
  uint32_t ungelesen(const std::string& ordner) {
    for (const auto& jeder : OK(folders(*leser, anna)))
      if (jeder.id == ordner) return jeder.unread;
    return 0;
  }

  std::optional<Leser> leser;
  std::string eingang, papierkorb, projekte;
};
TYPED_TEST_SUITE(Umzug, AlleAnbieter, Namen);

TYPED_TEST(Umzug, ShowsWhereItGoesAndStaysOpenOnceItIsThere) {
  this->offline();
  const std::string angebot = this->id("Angebot"), rechnung = this->id("Rechnung");
  OK(verschieben(*this->leser, {}, angebot, this->projekte, this->jetzt));
  OK(loeschen(*this->leser, {}, rechnung, this->jetzt));
  const auto richtig = [&](uint64_t gefunden) {
    EXPECT_THAT(this->in(this->eingang), IsEmpty());
    EXPECT_THAT(this->in(this->projekte), ElementsAre("Angebot"));
    EXPECT_THAT(this->in(this->papierkorb), ElementsAre("Rechnung"));
    EXPECT_EQ(this->ungelesen(this->eingang), 0u);
    EXPECT_EQ(this->ungelesen(this->projekte), 1u);
    EXPECT_EQ(OK(suche(*this->leser, {.anfrage = "Preis", .weite = "alles", .grenze = 10})).gesamt, gefunden);
    EXPECT_EQ(OK(message(*this->leser, {}, angebot))->subject, "Angebot");
  };
  richtig(2);
  this->abgleichen();
  richtig(2);
  this->online();
  for (int i = 0; i < 3; ++i) {
    this->abgleichen();
    richtig(1);  // no longer what is in the bin
  }
  EXPECT_EQ(this->box.count("inbox"), 0u);
  EXPECT_EQ(this->box.count("deleteditems"), 1u);
  EXPECT_THAT(OK(postausgang(*this->leser)), IsEmpty());
}

TYPED_TEST(Umzug, CanBeMovedOnAndTakenBackInAnyOrder) {
  this->offline();
  const std::string angebot = this->id("Angebot");
  const std::string erst = OK(verschieben(*this->leser, {}, angebot, this->projekte, this->jetzt)),
                    dann = OK(loeschen(*this->leser, {}, angebot, this->jetzt));
  EXPECT_THAT(this->in(this->papierkorb), ElementsAre("Angebot"));
  EXPECT_TRUE(OK(auftrag_verwerfen_falls_offen(*this->leser, erst)));
  EXPECT_THAT(this->in(this->papierkorb), ElementsAre("Angebot")) << "the later step still counts";
  EXPECT_TRUE(OK(auftrag_verwerfen_falls_offen(*this->leser, dann)));
  EXPECT_THAT(this->in(this->eingang), ElementsAre("Angebot", "Rechnung"));
  this->online();
  this->abgleichen();
  EXPECT_THAT(this->in(this->eingang), ElementsAre("Angebot", "Rechnung"));
  EXPECT_EQ(this->box.count("inbox"), 2u);
}

// The answer gets lost, and the folders are read anew before the job is tried again.
TYPED_TEST(Umzug, ALostAnswerNeitherDoublesNorHidesIt) {
  this->anbieter.http.fault({.kind = server::Fault::Kind::lose, .match = TypeParam::verschiebt});
  OK(verschieben(*this->leser, {}, this->id("Angebot"), this->projekte, this->jetzt));
  for (int i = 0; i < 3; ++i) {
    this->abgleichen();
    EXPECT_THAT(this->in(this->projekte), ElementsAre("Angebot"));
    EXPECT_THAT(this->in(this->eingang), ElementsAre("Rechnung"));
  }
  EXPECT_THAT(OK(postausgang(*this->leser)), IsEmpty());
}

// On another server all messages and folders have other ids.
TYPED_TEST(Umzug, WaitingEditsFindTheirMessagesInAMailboxThatWasMoved) {
  this->offline();
  OK(markiert_setzen(*this->leser, {}, this->id("Rechnung"), true, this->jetzt));
  OK(verschieben(*this->leser, {}, this->id("Angebot"), this->projekte, this->jetzt));
  OK(folder_favorit(*this->leser, anna, this->projekte, true));
  OK(favoriten_reihe_setzen(*this->leser, {this->eingang, this->projekte}));
  this->box.move_away();
  this->online();
  for (int i = 0; i < 4; ++i) this->abgleichen();
  std::vector<std::string> favoriten, reihe;
  for (const auto& ordner : OK(folders(*this->leser, anna)))
    if (ordner.favorit) favoriten.push_back(ordner.name);
  EXPECT_THAT(favoriten, ElementsAre("Projekte"));
  for (const std::string& jeder : OK(favoriten_reihe(*this->leser)))
    for (const auto& ordner : OK(folders(*this->leser, anna)))
      if (ordner.id == jeder) reihe.push_back(ordner.role == "inbox" ? ordner.role : ordner.name);
  EXPECT_THAT(reihe, ElementsAre("inbox", "Projekte"));
  EXPECT_THAT(OK(postausgang(*this->leser)), IsEmpty());
  EXPECT_EQ(this->box.items("inbox").size(), 1u);
  EXPECT_EQ(this->box.items("inbox").at(0).properties.at("0x1090"), "2") << "flagged";
  EXPECT_EQ(OK(messages(*this->leser, anna, std::nullopt, 10)).size(), 2u);
}

// Also on another kind of server, whose ids say nothing to this one. Who writes to himself has two mails with
// the same key.
TYPED_TEST(Umzug, NoWaitingEditIsLostOrMeetsAnotherMailOnAnotherServer) {
  constexpr bool graph = std::is_same_v<TypeParam, postfach::Graph>;
  std::conditional_t<graph, postfach::Exchange, postfach::Graph> anderer{this->site};
  anderer.http.set_time(this->jetzt);
  struct Fall {
    const char* wohin;
    bool andere_art, zurueck, erst_gelesen;
  };
  for (const Fall& fall : {Fall{"the same kind", false, false, false},
                           {"the same kind, its folders are read first", false, false, true},
                           {"another kind", true, false, false},
                           {"and back, its folders are read first", true, true, true}}) {
    SCOPED_TRACE(fall.wohin);
    const auto ueberall = [&](const server::Fault& fault) {
      this->anbieter.http.fault(fault);
      anderer.http.fault(fault);
    };
    const auto online = [&] {
      this->online();
      anderer.http.clear_faults();
    };
    const auto alle_mails = [&](auto&& was) {
      const auto sperre = this->site.lock();
      for (const server::Folder* ordner :
           this->box.folders_below(this->box.folder("msgfolderroot")->id, true))
        for (const auto items = ordner->items; const auto& [stelle, id] : items)
          if (this->box.item(id)->template as<server::Mail>()) was(*ordner, *this->box.item(id));
    };
    alle_mails([&](const auto&, const server::Item& item) { this->box.remove(item.id); });
    for (const char* betreff : {"Lesen", "Merken", "Ablegen", "Loeschen", "An mich"})
      this->box.deliver("bernd@kunde.example", betreff, "Preis");
    this->box.copy(this->box.called("An mich"), "sentitems");
    this->box.change(this->box.deliver("bernd@kunde.example", "Ohne Message-ID", "Preis"),
                     [](server::Item& item) { item.template as<server::Mail>()->message_id.clear(); });
    this->abgleichen();

    ueberall({.kind = server::Fault::Kind::hang_up, .times = -1});
    auto& leser = *this->leser;
    std::string projekte;
    for (const auto& ordner : OK(mail_folders(leser.store(), anna)))
      if (ordner.name == "Projekte") projekte = ordner.id;
    OK(gelesen_setzen(leser, {}, this->id("Lesen"), true, this->jetzt));
    OK(markiert_setzen(leser, {}, this->id("Merken"), true, this->jetzt));
    OK(verschieben(leser, {}, this->id("Ablegen"), projekte, this->jetzt));
    OK(loeschen(leser, {}, this->id("Loeschen"), this->jetzt));
    OK(gelesen_setzen(leser, {}, this->id("An mich"), true, this->jetzt));
    OK(gelesen_setzen(leser, {}, this->id("Ohne Message-ID"), true, this->jetzt));
    this->box.move_away();
    if (fall.andere_art) {
      OK(konto_leeren(leser.store(), anna));
      auto backend = fall.zurueck ? this->anbieter.backend() : anderer.backend();
      this->api = OK(Api::mit_backend(this->daten.pfad, std::move(backend), anna, anna));
    }
    online();
    if (fall.erst_gelesen) {
      for (const char* was : {"UpdateItem", "MoveItem", "PATCH", "/move"})
        ueberall({.kind = server::Fault::Kind::hang_up, .match = was, .times = -1});
      this->abgleichen();
      online();
    }
    for (int i = 0; i < 3; ++i) this->abgleichen();

    std::vector<std::string> dort;
    alle_mails([&](const server::Folder& ordner, const server::Item& item) {
      dort.push_back(ordner.name + ": " + item.subject +
                     (item.template as<server::Mail>()->read ? ", gelesen" : "") +
                     (item.properties.contains("0x1090") ? ", Merker" : ""));
    });
    const bool nach_suchschluessel = !graph && !fall.andere_art;
    EXPECT_THAT(dort,
                testing::UnorderedElementsAre(
                    "Posteingang: Lesen, gelesen", "Posteingang: Merken, Merker", "Projekte: Ablegen",
                    "Gelöschte Elemente: Loeschen", "Posteingang: An mich", "Gesendete Elemente: An mich",
                    std::string("Posteingang: Ohne Message-ID") + (nach_suchschluessel ? ", gelesen" : "")));
    std::vector<std::string> gesagt;
    for (const auto& auftrag : OK(postausgang(leser))) {
      if (auftrag.haengt) gesagt.push_back(auftrag.text + ": " + auftrag.fehler.value_or(""));
      OK(postausgang_verwerfen(leser, auftrag.marke));
    }
    std::vector<testing::Matcher<std::string>> erwartet{
        testing::MatchesRegex("An mich: .*gibt sie mehrfach.*")};
    if (!nach_suchschluessel)
      erwartet.push_back(testing::MatchesRegex("Ohne Message-ID: .*nicht wiederzuerkennen.*"));
    EXPECT_THAT(gesagt, testing::UnorderedElementsAreArray(erwartet));
  }
}

// It was made, its answer got lost, and the mailbox goes to another kind of server before the form is saved
// again.
TYPED_TEST(Umzug, AnAppointmentIsMadeOnceThoughItsMailboxHasChangedItsServer) {
  constexpr bool graph = std::is_same_v<TypeParam, postfach::Graph>;
  std::conditional_t<graph, postfach::Exchange, postfach::Graph> anderer{this->site};
  anderer.http.set_time(this->jetzt);
  const TerminEingabe eingabe{.titel = "Abnahme",
                              .beginnMs = this->jetzt + 3'600'000,
                              .endeMs = this->jetzt + 7'200'000,
                              .teilnehmer = {"bernd@kunde.example"},
                              .formular = "f1"};
  this->anbieter.http.fault(
      {.kind = server::Fault::Kind::lose, .match = graph ? "POST " : "CreateItem", .times = -1});
  EXPECT_FALSE(this->postfach().termin_speichern(eingabe));
  this->online();
  ASSERT_EQ(this->box.count("calendar"), 1u);
  OK(konto_leeren(this->leser->store(), anna));
  this->api = OK(Api::mit_backend(this->daten.pfad, anderer.backend(), anna, anna));
  OK(this->postfach().termin_speichern(eingabe));
  EXPECT_EQ(this->box.count("calendar"), 1u);
}

// The folder is read before the job is tried again, and has the draft under an id that nobody here knows.
TYPED_TEST(Umzug, ADraftWhoseAnswerIsLostIsSeenOnce) {
  const bool exchange = std::is_same_v<TypeParam, postfach::Exchange>;
  this->anbieter.http.fault(
      {.kind = server::Fault::Kind::lose, .match = exchange ? "CreateItem" : "POST /me/messages"});
  OK(entwurf_speichern(*this->leser, anna, {.betreff = "Rede", .html = "<p>eins</p>"}, this->jetzt));
  for (int i = 0; i < 3; ++i) {
    this->abgleichen();
    EXPECT_EQ(this->box.count("drafts"), 1u);
    EXPECT_EQ(OK(messages(*this->leser, anna, std::nullopt, 10)).size(), 3u) << "with the two in the inbox";
  }
  EXPECT_THAT(OK(postausgang(*this->leser)), IsEmpty());
}

// The provider still has the older version, under another id.
TYPED_TEST(Umzug, ADraftThatWasReplacedGoesAlsoWhenTheMailboxHasMoved) {
  NeueSendung brief{.an = {"bernd@kunde.example"}, .betreff = "Rede", .html = "<p>eins</p>"};
  OK(entwurf_speichern(*this->leser, anna, brief, this->jetzt));
  for (int i = 0; i < 2; ++i) this->abgleichen();
  ASSERT_EQ(this->box.count("drafts"), 1u);
  this->offline();
  for (const char* text : {"<p>zwei</p>", "<p>drei</p>"}) {
    const std::string id = this->id("Rede");
    brief.ersetzt = Vorgaenger{anna, id, OK(heutige_fassung(this->leser->store(), anna, id))};
    brief.html = text;
    OK(entwurf_speichern(*this->leser, anna, brief, this->jetzt));
  }
  this->box.move_away();
  this->online();
  for (int i = 0; i < 4; ++i) this->abgleichen();
  EXPECT_EQ(this->box.count("drafts"), 1u);
  EXPECT_THAT(OK(postausgang(*this->leser)), IsEmpty());
}

// Its window goes on with it meanwhile.
TYPED_TEST(Umzug, ADraftHasOneVersionThoughItsMailboxWasOnAnotherServerAndIsBack) {
  std::conditional_t<std::is_same_v<TypeParam, postfach::Graph>, postfach::Exchange, postfach::Graph> anderer{
      this->site};
  anderer.http.set_time(this->jetzt);
  NeueSendung brief{.an = {"bernd@kunde.example"}, .betreff = "Rede", .html = "<p>eins</p>"};
  brief.ersetzt = Vorgaenger{anna, OK(entwurf_speichern(*this->leser, anna, brief, this->jetzt)), ""};
  this->abgleichen();
  for (const bool zurueck : {false, true}) {
    OK(konto_leeren(this->leser->store(), anna));
    auto backend = zurueck ? this->anbieter.backend() : anderer.backend();
    this->api = OK(Api::mit_backend(this->daten.pfad, std::move(backend), anna, anna));
    this->abgleichen();
  }
  brief.html = "<p>zwei</p>";
  OK(entwurf_speichern(*this->leser, anna, brief, this->jetzt));
  for (int i = 0; i < 2; ++i) this->abgleichen();
  EXPECT_EQ(this->box.count("drafts"), 1u);
}

// Its window goes on with the draft as it was called when it was saved.
TYPED_TEST(Umzug, ASentDraftIsGoneThoughTheFirstSyncOfAMovedMailboxBrokeOff) {
  NeueSendung brief{.an = {"bernd@kunde.example"}, .betreff = "Rede", .html = "<p>eins</p>"};
  brief.ersetzt = Vorgaenger{anna, OK(entwurf_speichern(*this->leser, anna, brief, this->jetzt)), ""};
  for (int i = 0; i < 2; ++i) this->abgleichen();
  const auto oeffnen = [&] {
    (void)this->postfach().entwurf_auffrischen(this->id("Rede"));
    EXPECT_NE(this->id("Rede"), "") << "it would be told to be gone";
  };
  this->box.move_away();
  oeffnen();
  this->anbieter.http.fault(
      {.kind = server::Fault::Kind::hang_up, .match = TypeParam::ordner_holt, .times = -1});
  this->abgleichen();
  this->online();
  oeffnen();
  this->abgleichen();
  OK(senden_voll(*this->leser, {}, brief, this->jetzt));
  for (int i = 0; i < 2; ++i) this->abgleichen();
  EXPECT_EQ(this->site.sent().size(), 1u);
  EXPECT_EQ(this->box.count("drafts"), 0u);
}

// After damage to the database the list of folders comes later than the user's next click.
TYPED_TEST(Umzug, WhatIsDeletedWhileTheFoldersAreUnknownLiesInTheBin) {
  const std::string angebot = this->id("Angebot");
  OK(set_mail_folders(this->leser->store(), anna, {}));
  OK(loeschen(*this->leser, {}, angebot, this->jetzt));
  for (int i = 0; i < 2; ++i) this->abgleichen();
  EXPECT_EQ(this->box.count("deleteditems"), 1u);
  EXPECT_THAT(this->in(this->papierkorb), ElementsAre("Angebot"));
}

// The mailbox is full, so the answers stay in the outbox.
TYPED_TEST(Umzug, AMessageIsAnsweredOnceItsAnswerIsThrough) {
  const auto antworten = [&](const char* betreff) {
    const std::string marke =
        OK(senden_voll(*this->leser, {}, {.an = {"bernd@kunde.example"}, .betreff = betreff}, this->jetzt));
    OK(antwort_setzen(*this->leser, {}, this->id(betreff), tamrek_core::Antwort::geantwortet, this->jetzt,
                      marke));
    return marke;
  };
  const auto beantwortete = [&] {  // at the provider and here, which must be the same
    std::vector<std::string> dort, hier;
    for (const auto& mail : this->box.items("inbox"))
      if (mail.properties.contains("0x1081")) dort.push_back(mail.subject);
    for (const auto& mail : OK(messages(*this->leser, anna, this->eingang, 10)))
      if (!mail.antwort.empty()) hier.push_back(mail.subject);
    return std::pair(dort, hier);
  };
  this->box.full = true;
  const std::string verworfen = antworten("Angebot");
  antworten("Rechnung");
  this->abgleichen();
  EXPECT_THAT(beantwortete().first, IsEmpty());
  EXPECT_EQ(OK(postausgang(*this->leser)).size(), 2u) << "the marks are nothing to see to";

  OK(postausgang_verwerfen(*this->leser, verworfen));
  this->box.full = false;
  for (int i = 0; i < 2; ++i) this->abgleichen();
  EXPECT_THAT(beantwortete(), testing::Pair(ElementsAre("Rechnung"), ElementsAre("Rechnung")));
  EXPECT_EQ(this->site.sent().size(), 1u);
  EXPECT_EQ(OK(outbox_stand(this->leser->store(), 1)).offen, 0u);
}

TYPED_TEST(Umzug, AFullMailboxKeepsMailWaitingUntilThereIsRoom) {
  this->box.full = true;
  OK(senden_voll(*this->leser, {}, {.an = {"bernd@kunde.example"}, .betreff = "Angebot 2"}, this->jetzt));
  for (int i = 0; i < 7; ++i) this->abgleichen();
  const auto wartet = OK(postausgang(*this->leser));
  ASSERT_EQ(wartet.size(), 1u);
  EXPECT_FALSE(wartet[0].haengt);
  EXPECT_THAT(*wartet[0].fehler, testing::StartsWith("Dein Postfach ist voll."));
  this->box.full = false;
  this->abgleichen();
  EXPECT_EQ(this->site.sent().size(), 1u);
}

}  // namespace
}  // namespace tamrek_app
