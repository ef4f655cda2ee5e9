#include <sqlite3.h>

#include <algorithm>
#include <future>
#include <thread>

#include "app/abgleich.h"
#include "app/dto/abgleich.h"
#include "app/dto/mail.h"
#include "app/dto/sendung.h"
#include "app/entwurf.h"
#include "app/leser.h"
#include "app/leser/aenderungen.h"
#include "app/leser/antwortempfaenger.h"
#include "app/leser/senden.h"
#include "core/auftrag.h"
#include "kern_hilfen.h"
#include "store/adressen.h"
#include "store/entwuerfe.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/rettung.h"
#include "store/suche.h"

// What the user does to mail goes through the read view and the outbox; the kernel brings it to the provider.
namespace tamrek_app {
namespace {

using tamrek_core::FolderRole;
using testing::ElementsAre;
using testing::MatchesRegex;
using testing::StartsWith;

template <class Anbieter>
struct Auftraege : Kern<Anbieter> {};
TYPED_TEST_SUITE(Auftraege, AlleAnbieter, Namen);

TYPED_TEST(Auftraege, QueueUpDuringASyncAndArrive) {
  for (const char* betreff : {"Gelesen", "Gemerkt", "Weg", "Verschoben"})
    this->box.deliver("bernd@kunde.example", betreff, "Text");
  const std::string projekte = this->box.text('F', this->box.create_folder("Projekte"));
  OK(sync_now(this->api, this->jetzt));
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  OK(set_meta(leser.store(), "ms_konto", anna));
  const auto id = [&](std::string_view betreff) {
    for (const auto& zeile : OK(mailliste(leser.store(), anna)))
      if (zeile.subject == betreff) return zeile.id;
    return std::string();
  };

  const auto alle = OK(mail_folders(leser.store(), anna));
  const std::string ordner = std::ranges::find(alle, "Projekte", &tamrek_core::Folder::name)->id;

  this->anbieter.http.clear_log();
  auto steht = this->site.lock();  // the server waits for it
  auto abgleich = std::async(std::launch::async, [&] { return OK(sync_now(this->api, this->jetzt)); });
  while (this->anbieter.http.log().empty()) std::this_thread::yield();

  OK(gelesen_setzen(leser, {}, id("Gelesen"), true, this->jetzt));
  OK(markiert_setzen(leser, {}, id("Gemerkt"), true, this->jetzt));
  OK(kategorien_setzen(leser, {}, id("Gemerkt"), {"Wichtig"}, this->jetzt));
  OK(loeschen(leser, {}, id("Weg"), this->jetzt));
  OK(antwort_setzen(leser, {}, id("Verschoben"), tamrek_core::Antwort::geantwortet, this->jetzt));
  OK(verschieben(leser, {}, id("Verschoben"), ordner, this->jetzt));
  const std::string gesendet = OK(senden_voll(leser, {},
                                              {.an = {"Bernd <bernd@kunde.example>"},
                                               .bcc = {"still@kunde.example"},
                                               .betreff = "Übersicht",
                                               .html = "<p>Grüße</p>",
                                               .anhaenge = {{"Köln.txt", "text/plain", "Anhang"}}},
                                              this->jetzt));
  OK(entwurf_speichern(leser, {}, {.betreff = "Entwurf", .html = "Später"}, this->jetzt));
  EXPECT_EQ(OK(message_row(leser.store(), anna, id("Weg")))->folder,
            this->ordner(tamrek_core::FolderRole::trash));
  EXPECT_EQ(OK(postausgang(leser)).size(), 8u);
  EXPECT_EQ(abgleich.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
  steht.unlock();
  EXPECT_EQ(abgleich.get().versandt, 8u);

  EXPECT_TRUE(OK(postausgang(leser)).empty());
  EXPECT_TRUE(OK(auftrag_stand(leser, gesendet))->erledigt);
  EXPECT_EQ(this->box.count("inbox"), 2u);
  EXPECT_EQ(this->box.items("deleteditems").at(0).subject, "Weg");
  EXPECT_EQ(this->box.items(projekte).at(0).subject, "Verschoben");
  EXPECT_EQ(this->box.items("drafts").at(0).subject, "Entwurf");
  for (const auto& brief : this->box.items("inbox")) {
    EXPECT_EQ(std::get<server::Mail>(brief.data).read, brief.subject == "Gelesen");
    EXPECT_EQ(brief.categories.size(), brief.subject == "Gemerkt" ? 1u : 0u);
  }
  // It has another id there, and one of the providers isn't asked for this state.
  OK(sync_now(this->api, this->jetzt));
  EXPECT_EQ(OK(message_row(leser.store(), anna, id("Verschoben")))->antwort,
            tamrek_core::Antwort::geantwortet);

  const auto versandt = this->site.sent();
  ASSERT_EQ(versandt.size(), 1u);
  EXPECT_EQ(versandt[0].subject, "Übersicht");
  EXPECT_THAT(versandt[0].recipients, ElementsAre("bernd@kunde.example", "still@kunde.example"));
  const auto kopie = this->box.content(this->box.items("sentitems").at(0));
  ASSERT_EQ(kopie->files.size(), 1u);
  EXPECT_EQ(kopie->files[0].name, "Köln.txt");
}

// Other programs keep the conversation together by these lines.
TYPED_TEST(Auftraege, ADraftGoesOnAnsweringWhatItAnswered) {
  this->box.deliver("bernd@kunde.example", "Kran", "Passt Montag?");
  OK(sync_now(this->api, this->jetzt));
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  const auto in = [&](FolderRole rolle) {
    return OK(mailliste(leser.store(), anna, this->ordner(rolle))).at(0).id;
  };
  const std::string frage = in(FolderRole::inbox), bezug = OK(verweise(leser.store(), anna, frage)).at(0);
  NeueSendung antwort{.an = {"bernd@kunde.example"}, .betreff = "AW: Kran", .html = "Montag"};
  antwort.antwort_auf = {anna, frage};
  OK(entwurf_speichern(leser, anna, antwort, this->jetzt));
  antwort.antwort_auf = {};
  for (const char* text :
       {"Montag passt", "Montag passt."}) {  // first from here, then as the provider has it
    const std::string entwurf = in(FolderRole::drafts);
    antwort.ersetzt = {anna, entwurf, OK(heutige_fassung(leser.store(), anna, entwurf))};
    antwort.html = text;
    OK(entwurf_speichern(leser, anna, antwort, this->jetzt));
    OK(sync_now(this->api, this->jetzt));
  }
  const std::string entwurf = in(FolderRole::drafts);
  antwort.ersetzt = {anna, entwurf, OK(heutige_fassung(leser.store(), anna, entwurf))};
  OK(senden_voll(leser, anna, antwort, this->jetzt));
  OK(sync_now(this->api, this->jetzt));
  ASSERT_EQ(this->site.sent().size(), 1u);
  EXPECT_THAT(this->site.sent().at(0).mime, testing::AllOf(testing::HasSubstr("In-Reply-To: " + bezug),
                                                           testing::HasSubstr("References: " + bezug)));
}

// The answered message, or the draft that goes on answering it.
TYPED_TEST(Auftraege, WhatGoesOnWithSomethingDeletedMeanwhileStaysInItsConversation) {
  this->box.deliver("bernd@kunde.example", "Kran", "Passt Montag?");
  OK(sync_now(this->api, this->jetzt));
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  const auto offen = OK(mailliste(leser.store(), anna, this->ordner(FolderRole::inbox))).at(0).id;
  const std::string bezug = OK(antwort_empfaenger(leser, anna, offen, false)).verweise.at(0);
  const auto loeschen = [&](const char* ordner) {
    this->box.remove(this->box.items(ordner).at(0).id);
    OK(sync_now(this->api, this->jetzt));
  };
  loeschen("inbox");
  NeueSendung antwort{.an = {"bernd@kunde.example"}, .betreff = "AW: Kran", .html = "Montag"};
  antwort.antwort_auf = {anna, offen};
  antwort.verweise = {"<a@b>\r\nBcc: x@fremd.example", bezug};
  OK(senden_voll(leser, anna, antwort, this->jetzt));
  OK(entwurf_speichern(leser, anna, antwort, this->jetzt));
  OK(sync_now(this->api, this->jetzt));
  const auto entwurf = OK(mailliste(leser.store(), anna, this->ordner(FolderRole::drafts))).at(0).id;
  antwort.antwort_auf = {};
  antwort.ersetzt = {anna, entwurf, OK(heutige_fassung(leser.store(), anna, entwurf))};
  antwort.verweise = OK(verweise(leser.store(), anna, entwurf));
  loeschen("drafts");
  OK(senden_voll(leser, anna, antwort, this->jetzt));
  OK(sync_now(this->api, this->jetzt));
  ASSERT_EQ(this->site.sent().size(), 2u);
  for (const auto& brief : this->site.sent())
    EXPECT_THAT(brief.mime, testing::HasSubstr("References: " + bezug + "\r\n"));
}

// The window has opened the draft, or has saved it itself and never heard how the provider calls that
// version. Whatever is done to it elsewhere, the letter goes out once and as it was written here, and nothing
// is lost.
TYPED_TEST(Auftraege, ADraftBelongsToWhoeverHasWrittenInItLast) {
  enum class Telefon { nichts, schreibt, sendet, loescht };
  OK(sync_now(this->api, this->jetzt));
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  size_t gesendet = 0;
  for (const bool selbst_gespeichert : {false, true})
    for (const Telefon telefon : {Telefon::nichts, Telefon::schreibt, Telefon::sendet, Telefon::loescht}) {
      SCOPED_TRACE(std::to_string(selbst_gespeichert) + " " + std::to_string(static_cast<int>(telefon)));
      NeueSendung brief{.an = {"bernd@kunde.example"}, .betreff = "Kran", .html = "<p>Lieber</p>"};
      const std::string marke = OK(entwurf_speichern(leser, anna, brief, this->jetzt));
      OK(sync_now(this->api, this->jetzt));
      const std::string id = OK(heutige_kennung(leser.store(), anna, marke)),
                        fassung = OK(heutige_fassung(leser.store(), anna, id));
      const server::Id dort = this->box.items("drafts").at(0).id;
      if (telefon == Telefon::schreibt)
        this->box.change(id, [](server::Item& entwurf) { entwurf.subject = "Vom Telefon"; });
      if (telefon == Telefon::loescht) this->box.remove(dort);
      if (telefon == Telefon::sendet) {
        ++gesendet;
        const auto antwort =
            OK(this->anbieter.backend()->apply({tamrek_core::Send{"telefon", "", id, fassung}}));
        ASSERT_TRUE(antwort.at(0).ok) << antwort.at(0).text;
      }
      // The window asks what became of the draft, and the user sends the letter all the same.
      if (telefon != Telefon::nichts) OK(this->postfach().entwurf_auffrischen(id));

      brief.html = "<p>Lieber Bernd</p>";
      brief.ersetzt = selbst_gespeichert ? Vorgaenger{anna, marke, ""} : Vorgaenger{anna, id, fassung};
      OK(senden_voll(leser, anna, brief, this->jetzt));
      OK(sync_now(this->api, this->jetzt));
      OK(sync_now(this->api, this->jetzt));
      EXPECT_EQ(this->site.sent().size(), ++gesendet);
      EXPECT_THAT(this->site.sent().back().mime, testing::HasSubstr("Lieber Bernd"));
      const auto entwuerfe = OK(mailliste(leser.store(), anna, this->ordner(FolderRole::drafts)));
      ASSERT_EQ(entwuerfe.size(), telefon == Telefon::schreibt);
      EXPECT_EQ(this->box.count("drafts"), entwuerfe.size());
      if (telefon != Telefon::schreibt) continue;
      EXPECT_EQ(entwuerfe.at(0).subject, "Vom Telefon");
      this->box.remove(dort);
      OK(sync_now(this->api, this->jetzt));
    }
}

// On a train. Each letter is one entry of the outbox, and whoever discards it has everything back at once.
TYPED_TEST(Auftraege, WhatWaitsForAConnectionIsTakenBackWithoutOne) {
  this->box.deliver("bernd@kunde.example", "Kran", "Passt Montag?");
  OK(sync_now(this->api, this->jetzt));
  std::optional<Leser> leser = OK(Leser::oeffnen(this->daten.pfad));
  const auto in = [&](FolderRole rolle) {
    return OK(mailliste(leser->store(), anna, this->ordner(rolle))).at(0);
  };
  const auto entwuerfe = [&] {
    std::vector<std::string> alle;
    for (const auto& jeder : OK(mailliste(leser->store(), anna, this->ordner(FolderRole::drafts))))
      alle.push_back(jeder.subject);
    return alle;
  };
  const std::string frage = in(FolderRole::inbox).id;
  OK(entwurf_vermerken(*leser, anna, frage, "AW: Kran", "Montag passt.", this->jetzt));
  NeueSendung brief{.an = {"bernd@kunde.example"}, .betreff = "Zuhause", .html = "Montag"};
  OK(entwurf_speichern(*leser, anna, brief, this->jetzt));
  OK(sync_now(this->api, this->jetzt));
  const std::string zuhause = in(FolderRole::drafts).id;
  const auto ohne_netz = [&] {
    this->anbieter.http.fault({.kind = server::Fault::Kind::hang_up, .times = -1});
    (void)sync_now(this->api, this->jetzt);
    leser = OK(Leser::oeffnen(this->daten.pfad));
  };
  const auto verwerfen = [&] {
    OK(postausgang_verwerfen(*leser, OK(postausgang(*leser)).at(0).marke));
    (void)sync_now(this->api, this->jetzt);
  };
  for (const char* wie_oft : {"once", "and again"}) {
    SCOPED_TRACE(wie_oft);
    ohne_netz();
    brief.ersetzt = {anna, zuhause, OK(heutige_fassung(leser->store(), anna, zuhause))};
    for (const char* betreff : {"Im Zug", "Im Zug, besser", "Im Zug, fertig"}) {
      brief.betreff = betreff;
      brief.ersetzt = {anna, OK(entwurf_speichern(*leser, anna, brief, this->jetzt)), ""};
      (void)sync_now(this->api, this->jetzt);
      ASSERT_EQ(OK(postausgang(*leser)).size(), 1u);
      EXPECT_EQ(OK(postausgang(*leser)).at(0).text, betreff);
      EXPECT_THAT(entwuerfe(), ElementsAre(betreff));
    }
    const std::string marke = OK(senden_voll(*leser, anna, brief, this->jetzt));
    OK(antwort_setzen(*leser, anna, frage, tamrek_core::Antwort::geantwortet, this->jetzt, marke));
    EXPECT_THAT(entwuerfe(), ElementsAre());
    EXPECT_EQ(OK(volltext_suchen(leser->store(), "Montag Zug", {}, 9, true)).gesamt, 0u);
    EXPECT_FALSE(OK(entwurf_vermerk(*leser, anna, frage)));
    ASSERT_EQ(OK(postausgang(*leser)).size(), 1u);
    EXPECT_EQ(OK(postausgang(*leser)).at(0).marke, marke);

    verwerfen();
    EXPECT_THAT(entwuerfe(), ElementsAre("Im Zug, fertig"));
    EXPECT_EQ(in(FolderRole::inbox).antwort, tamrek_core::Antwort::keine);
    EXPECT_EQ(OK(entwurf_vermerk(*leser, anna, frage))->text, "Montag passt.");
    ASSERT_EQ(OK(postausgang(*leser)).size(), 1u);
    verwerfen();
    EXPECT_THAT(entwuerfe(), ElementsAre("Zuhause"));
    EXPECT_TRUE(OK(postausgang(*leser)).empty());
    EXPECT_EQ(OK(heutige_kennung(leser->store(), anna, zuhause)), zuhause);
  }
  this->anbieter.http.clear_faults();
  for (int i = 0; i < 2; ++i) OK(sync_now(this->api, this->jetzt));
  EXPECT_THAT(entwuerfe(), ElementsAre("Zuhause"));
  EXPECT_EQ(this->box.count("drafts"), 1u);
  EXPECT_TRUE(this->site.sent().empty());
  EXPECT_TRUE(OK(outbox_offen(leser->store(), anna)).empty());
}

// Nobody waits for the first sync to write and save a letter.
TYPED_TEST(Auftraege, ADraftIsReplacedAlsoInAMailboxWhoseFoldersAreNotKnownYet) {
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  NeueSendung brief{.an = {"bernd@kunde.example"}, .betreff = "Kran", .html = "<p>Lieber</p>"};
  for (int i = 0; i < 2; ++i)
    brief.ersetzt = Vorgaenger{anna, OK(entwurf_speichern(leser, anna, brief, this->jetzt)), ""};
  OK(senden_voll(leser, anna, brief, this->jetzt));
  OK(sync_now(this->api, this->jetzt));
  OK(sync_now(this->api, this->jetzt));
  EXPECT_EQ(this->site.sent().size(), 1u);
  EXPECT_EQ(this->box.count("drafts"), 0u);
}

// The user's phone has filed a message that a window still shows, and a sync has brought that.
TYPED_TEST(Auftraege, WhatIsDoneToAMessageThatWentElsewhereFollowsIt) {
  this->box.deliver("bernd@kunde.example", "Kran", "Passt Montag?");
  OK(sync_now(this->api, this->jetzt));
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  const std::string gezeigt = OK(mailliste(leser.store(), anna)).at(0).id;
  const server::Id projekt = this->box.create_folder("Projekt");
  {
    const auto lock = this->site.lock();
    this->box.move(this->box.folder("inbox")->items.begin()->second, projekt);
  }
  OK(sync_now(this->api, this->jetzt));

  OK(markiert_setzen(leser, anna, gezeigt, true, this->jetzt));
  EXPECT_EQ(OK(postausgang(leser)).at(0).text, "Kran");
  OK(sync_now(this->api, this->jetzt));
  EXPECT_TRUE(OK(mailliste(leser.store(), anna)).at(0).is_flagged);
  OK(loeschen(leser, anna, gezeigt, this->jetzt));
  OK(sync_now(this->api, this->jetzt));
  EXPECT_EQ(this->box.count("deleteditems"), 1u);
  EXPECT_TRUE(OK(postausgang(leser)).empty());
}

TYPED_TEST(Auftraege, AnInvitationThatAnotherDeviceHasDeletedIsAnsweredForAsLongAsItIsInTheBin) {
  constexpr const char* bernd = "bernd@firma.example";
  this->site.add_mailbox(bernd, "Bernd");
  for (const bool endgueltig : {false, true}) {
    tamrek_core::CalendarEvent termin{
        .titel = "Planung", .beginn_ms = this->jetzt, .ende_ms = this->jetzt + 3'600'000};
    termin.teilnehmer = {{anna, {}}};
    OK(this->anbieter.backend(bernd)->event_create(termin, {endgueltig ? "b" : "a"}));
    OK(sync_now(this->api, this->jetzt));
    const server::Item einladung = this->box.items("inbox").at(0);
    const std::string gezeigt =
        OK(mailliste(this->api.store(), anna, this->ordner(FolderRole::inbox))).at(0).id;
    if (endgueltig)
      this->box.remove(einladung.id);
    else
      this->box.discard(gezeigt);
    const size_t versandt = this->site.sent().size();
    const auto beantwortet = this->postfach().einladung_beantworten(
        gezeigt, tamrek_core::Einladungsantwort::zusagen, "Gern", true);
    EXPECT_EQ(beantwortet ? "" : beantwortet.error().text().substr(0, 32),
              endgueltig ? "Die Mail mit dieser Einladung wu" : "");
    EXPECT_EQ(this->site.sent().size(), versandt + !endgueltig);
  }
}

// Before the user tries again, the bin is read: there the server has put it, under another id.
TYPED_TEST(Auftraege, AnInvitationWhoseAnswerWasNeverConfirmedIsAnsweredOnce) {
  constexpr const char* bernd = "bernd@firma.example";
  this->site.add_mailbox(bernd, "Bernd");
  tamrek_core::CalendarEvent termin{
      .titel = "Planung", .beginn_ms = this->jetzt, .ende_ms = this->jetzt + 3'600'000};
  termin.teilnehmer = {{anna, {}}};
  OK(this->anbieter.backend(bernd)->event_create(termin, {"a"}));
  OK(sync_now(this->api, this->jetzt));
  const std::string gezeigt =
      OK(mailliste(this->api.store(), anna, this->ordner(FolderRole::inbox))).at(0).id;
  const size_t versandt = this->site.sent().size();
  const auto zusagen = [&] {
    return this->postfach().einladung_beantworten(gezeigt, tamrek_core::Einladungsantwort::zusagen, "Gern",
                                                  true);
  };
  const bool exchange = std::is_same_v<TypeParam, postfach::Exchange>;
  this->anbieter.http.fault(
      {.kind = server::Fault::Kind::lose, .match = exchange ? "CreateItem" : "/accept"});
  EXPECT_FALSE(zusagen());
  OK(sync_now(this->api, this->jetzt));
  OK(zusagen());
  EXPECT_EQ(this->site.sent().size(), versandt + 1);
}

// The calendar doesn't tell: its entry was deleted, or the telephone has accepted without a remark.
TYPED_TEST(Auftraege, AnInvitationIsAnsweredWhenItsOrganiserHasHeardIt) {
  constexpr const char* bernd = "bernd@firma.example";
  this->site.add_mailbox(bernd, "Bernd");
  const bool exchange = std::is_same_v<TypeParam, postfach::Exchange>;
  for (const bool absage : {true, false}) {
    SCOPED_TRACE(absage);
    tamrek_core::CalendarEvent termin{
        .titel = "Planung", .beginn_ms = this->jetzt, .ende_ms = this->jetzt + 3'600'000};
    termin.teilnehmer = {{anna, {}}};
    OK(this->anbieter.backend(bernd)->event_create(termin, {absage ? "a" : "b"}));
    OK(sync_now(this->api, this->jetzt));
    const std::string gezeigt =
        OK(mailliste(this->api.store(), anna, this->ordner(FolderRole::inbox))).at(0).id;
    const std::string eintrag = this->box.text(this->box.items("calendar").at(0));
    if (absage)
      this->box.discard(eintrag);
    else
      this->box.change(eintrag, [](auto& dort) { dort.template as<server::Event>()->response = "Accept"; });
    const size_t versandt = this->site.sent().size();
    const auto antworten = [&] {
      using enum tamrek_core::Einladungsantwort;
      return this->postfach().einladung_beantworten(gezeigt, absage ? absagen : zusagen, "Bin krank", true);
    };
    this->anbieter.http.fault(
        {.kind = server::Fault::Kind::hang_up, .match = exchange ? "CreateItem" : "POST /me/events"});
    EXPECT_FALSE(antworten());
    this->anbieter.http.clear_faults();
    // Microsoft 365 answers by the entry alone, and the user hears each time that it is gone.
    const bool geht = exchange || !absage;
    if (!geht) {
      EXPECT_FALSE(antworten());
    }
    EXPECT_EQ(antworten().has_value(), geht);
    EXPECT_EQ(this->site.sent().size(), versandt + geht);
  }
}

TYPED_TEST(Auftraege, AClockThatIsSetBackTurnsNoEditsRound) {
  this->box.deliver("bernd@kunde.example", "Kran", "Passt Montag?");
  OK(sync_now(this->api, this->jetzt));
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  const std::string kran = OK(mailliste(leser.store(), anna)).at(0).id;
  OK(gelesen_setzen(leser, anna, kran, true, this->jetzt));
  OK(gelesen_setzen(leser, anna, kran, false, this->jetzt - 3'600'000));
  OK(sync_now(this->api, this->jetzt));
  EXPECT_FALSE(std::get<server::Mail>(this->box.items("inbox").at(0).data).read);
}

// ---- without provider

constexpr int64_t jetzt = 1'750'000'000'000;

struct Postausgang : testing::Test {
  Leser leser = *Leser::fluechtig();
  void SetUp() override {
    OK(ensure_account(leser.store(), anna, "Anna"));
    OK(set_meta(leser.store(), "ms_konto", anna));
    for (const char* id : {"m1", "m2"})
      OK(upsert_message(leser.store(), {.id = id, .account = anna, .folder = "eingang", .subject = id}));
  }
  std::vector<std::string> auftraege() {
    std::vector<std::string> liste;
    for (const auto& auftrag : OK(outbox_aenderungen(leser.store(), anna)))
      liste.push_back(mutation_json(auftrag));
    return liste;
  }
};

TEST_F(Postausgang, TakesChangesAndLetsThemBeTakenBack) {
  const std::string rand = "  " + std::string(anna) + " ";
  OK(antwort_setzen(leser, rand, "m1", tamrek_core::Antwort::weitergeleitet, jetzt));
  EXPECT_EQ(OK(message_row(leser.store(), anna, "m1"))->antwort, tamrek_core::Antwort::weitergeleitet);
  EXPECT_EQ(OK(loeschen(leser, {}, "m1", jetzt)), "") << "deleted for good: there is no trash";
  OK(set_mail_folders(leser.store(), anna,
                      {{.id = "korb", .account = anna, .name = "Korb", .role = FolderRole::trash}}));
  const std::string marke = OK(loeschen(leser, {}, "m2", jetzt));
  EXPECT_THAT(marke, MatchesRegex("weg-1750000000000-[0-9]+-[0-9]+"));
  EXPECT_EQ(OK(message_row(leser.store(), anna, "m2"))->folder, "korb");
  EXPECT_THAT(auftraege(), ElementsAre(R"({"MarkAnswered":{"id":"m1","antwort":"weitergeleitet"}})",
                                       R"({"Delete":{"id":"m1"}})", R"({"Move":{"id":"m2","to":"korb"}})"));
  const auto ausgang = OK(postausgang(leser));
  EXPECT_EQ(ausgang[1].text, "m1") << "the outbox names what is gone from here";
  EXPECT_FALSE(OK(message_row(leser.store(), anna, "m1")));
  EXPECT_TRUE(OK(auftrag_verwerfen_falls_offen(leser, ausgang[1].marke)));
  EXPECT_EQ(OK(message_row(leser.store(), anna, "m1"))->folder, "eingang");

  EXPECT_TRUE(OK(auftrag_verwerfen_falls_offen(leser, marke)));
  EXPECT_EQ(OK(message_row(leser.store(), anna, "m2"))->folder, "eingang");
  EXPECT_EQ(OK(auftrag_stand(leser, marke)), std::nullopt);
  EXPECT_FALSE(OK(auftrag_verwerfen_falls_offen(leser, marke)));

  OK(set_meta(leser.store(), "ms_konto", " "));
  EXPECT_EQ(OK(verschieben(leser, {}, "m3", "korb", jetzt)), "");
  OK(gelesen_setzen(leser, " ", "m3", true, jetzt));
  EXPECT_EQ(OK(outbox_stand(leser.store(), 0)).offen, 1u) << "nobody's mail";

  // As it was written before the mailbox was connected anew.
  OK(gelesen_setzen(leser, "Anna@Firma.EXAMPLE", "m2", true, jetzt));
  EXPECT_EQ(OK(outbox_stand(leser.store(), 0)).offen, 2u);
}

TEST_F(Postausgang, ShowsWhatWaitsAndWhatIsStuck) {
  const std::string marke = OK(senden_voll(leser, {},
                                           {.an = {"\"Berg, Eva\" <eva@firma.de>"},
                                            .cc = {"  "},
                                            .betreff = "Grüße",
                                            .html = "<p>Text</p>",
                                            .anhaenge = {{"gross.bin", "", std::string(200'000, 'x')}}},
                                           jetzt));
  OK(gelesen_setzen(leser, {}, "m1", true, jetzt + 1));
  for (int i = 0; i < 5; ++i) OK(mark_failed(leser.store(), marke, "besetzt"));
  auto liste = OK(postausgang(leser));
  ASSERT_EQ(liste.size(), 2u);
  EXPECT_EQ(
      base::to_json(liste[0]),
      R"({"marke":")" + marke +
          R"(","konto":"anna@firma.example","text":"Text","betreff":"Grüße","an":"Berg, Eva <eva@firma.de>","versuche":5,)"
          R"("fehler":"besetzt","haengt":true,"nachricht":"","eingereihtMs":1750000000000,"vielleichtGesendet":false})");
  EXPECT_EQ(liste[1].betreff + ": " + liste[1].text, "Gelesen-Markierung: m1");
  const auto bekannt = OK(bekannte_adressen(leser.store(), 10));
  ASSERT_EQ(bekannt.size(), 1u);
  EXPECT_EQ(bekannt[0].name, "Berg, Eva");

  OK(postausgang_erneut(leser, marke));
  EXPECT_FALSE(OK(postausgang(leser))[0].haengt);
  const std::string gelesen = liste[1].marke;
  {
    const auto brief = OK(outbox_beginnen(leser.store(), marke)),
               aenderung = OK(outbox_beginnen(leser.store(), gelesen));
    OK(postausgang_verwerfen(leser, marke));
    EXPECT_EQ(postausgang_verwerfen(leser, gelesen).error().text(), "Der Auftrag wird gerade ausgeführt.");
  }
  EXPECT_EQ(OK(postausgang(leser)).size(), 1u);
}

TEST_F(Postausgang, RefusesWhatCannotArrive) {
  EXPECT_EQ(senden_voll(leser, {}, {.cc = {"a@b.de"}}, jetzt).error().text(),
            "Ablage: Es fehlt ein Empfänger.");
  for (const std::string adresse :
       {"eva", "eva@", "jörg@firma.de", "a b@firma.de", "a@b.de\r\nBcc:c@d.de", "a@b.de,c@d.de"}) {
    EXPECT_EQ(
        senden_voll(leser, {}, {.an = {"a@b.de"}, .bcc = {"X <" + adresse + ">"}}, jetzt).error().text(),
        "Ablage: „" + adresse + "“ ist keine E-Mail-Adresse.");
    EXPECT_FALSE(entwurf_speichern(leser, {}, {.an = {adresse}}, jetzt));
  }
  OK(set_meta(leser.store(), "ms_konto", ""));
  EXPECT_EQ(senden_voll(leser, {}, {.an = {"a@b.de"}}, jetzt).error().text(),
            "Ablage: Ohne verbundenes Postfach gibt es keinen Absender.");
  EXPECT_TRUE(OK(postausgang(leser)).empty());
}

TEST_F(Postausgang, RemembersTheDraftedAnswerWithAMessageUntilItIsAnswered) {
  EXPECT_EQ(entwurf_vermerken(leser, {}, "weg", "b", "t", jetzt).error().text(),
            "Nachricht weg nicht gefunden");
  EXPECT_FALSE(OK(entwurf_vermerk(leser, {}, "m1")));
  for (const char* text : {"alt", "neu"}) OK(entwurf_vermerken(leser, {}, "m1", "AW: m1", text, jetzt));
  EXPECT_EQ(OK(entwurf_vermerk(leser, {}, "m1"))->text, "neu");
  EXPECT_THAT(OK(entwuerfe_vorhanden(leser, {}, "eingang")), ElementsAre("m1"));
  using enum tamrek_core::Antwort;
  OK(antwort_setzen(leser, {}, "m1", weitergeleitet, jetzt));
  EXPECT_TRUE(OK(entwurf_vermerk(leser, {}, "m1")));
  OK(antwort_setzen(leser, {}, "m1", geantwortet, jetzt));
  EXPECT_FALSE(OK(entwurf_vermerk(leser, {}, "m1")));

  // Whoever goes on with it in a draft finds that one, not the text as it was.
  OK(entwurf_vermerken(leser, {}, "m2", "AW: m2", "neu", jetzt));
  NeueSendung antwort{.an = {"a@b.de"}, .betreff = "AW: m2", .html = "neu, und mehr"};
  antwort.antwort_auf = {anna, "m2"};
  const std::string marke = OK(entwurf_speichern(leser, {}, antwort, jetzt));
  OK(entwurf_speichern(leser, {}, antwort, jetzt));
  EXPECT_EQ(OK(entwurf_vermerk(leser, {}, "m2"))->entwurf, marke);
  EXPECT_EQ(OK(entwurf_vermerk(leser, {}, "m2"))->text, "neu");
  OK(antwort_setzen(leser, {}, "m2", geantwortet, jetzt));

  // Another device answers the message, or sends the very draft.
  const auto liest = [&](tamrek_core::Message nachricht) {
    nachricht.account = anna;
    nachricht.folder = "eingang";
    OK(upsert_message(leser.store(), nachricht));
  };
  for (const tamrek_core::Message& dort : {tamrek_core::Message{.id = "m1", .antwort = allen_geantwortet},
                                           tamrek_core::Message{.id = "entwurf"}}) {
    SCOPED_TRACE(dort.id);
    liest({.id = "entwurf", .fassung = "1"});
    OK(entwurf_vermerken(leser, {}, "m1", "AW: m1", "neu", jetzt, "entwurf"));
    EXPECT_THAT(OK(entwuerfe_vorhanden(leser, {}, "eingang")), ElementsAre("m1"));
    liest(dort);
    EXPECT_FALSE(OK(entwurf_vermerk(leser, {}, "m1")));
    EXPECT_THAT(OK(entwuerfe_vorhanden(leser, {}, "eingang")), ElementsAre());
  }
}

// A mail that is queued must not be reported as failed, or the user sends it twice.
TEST(Senden, SucceedsEvenWhenTheRecipientsAreNotRemembered) {
  Testordner daten;
  Leser leser = OK(Leser::oeffnen(daten.pfad));
  OK(ensure_account(leser.store(), anna, "Anna"));
  sqlite3* db = nullptr;
  ASSERT_EQ(sqlite3_open((daten.pfad / "tamrek.db").c_str(), &db), SQLITE_OK);
  ASSERT_EQ(sqlite3_exec(db, "DROP TABLE gesendet_an", nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(db);
  testing::internal::CaptureStderr();
  EXPECT_THAT(OK(senden_voll(leser, anna, {.an = {"a@b.de"}}, jetzt)), StartsWith("qd-"));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("Empfänger nicht gemerkt: "));
  EXPECT_EQ(OK(outbox_offen(leser.store(), anna)).size(), 1u);
}

TEST(Geschriebenes, OutlivesItsDatabase) {
  const Testordner daten;
  const auto datei = daten.pfad / "tamrek.db";
  const int64_t jetzt = 1'767'225'600'000;
  {
    Leser leser = OK(Leser::oeffnen(daten.pfad));
    OK(ensure_account(leser.store(), anna, "Anna"));
    OK(senden_voll(leser, anna, {.an = {"bernd@kunde.example"}, .betreff = "Brief"}, jetzt));
    OK(entwurf_speichern(leser, anna, {.betreff = "Entwurf"}, jetzt + 1));
  }
  std::filesystem::resize_file(datei, 0);
  ASSERT_TRUE(OK(tamrek_store::datenbank_retten(datei, jetzt + 2)));
  std::vector<std::string> offene;
  for (const auto& auftrag : OK(postausgang(OK(Leser::oeffnen(daten.pfad)))))
    if (!auftrag.haengt) offene.push_back(auftrag.betreff);
  EXPECT_THAT(offene, ElementsAre("Brief", "Entwurf ablegen"));
}

}  // namespace
}  // namespace tamrek_app
