#include <atomic>
#include <future>
#include <thread>

#include "app/dto/abgleich.h"
#include "app/dto/mail.h"
#include "app/kein_konto.h"
#include "base/bald.h"
#include "kern_hilfen.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"

namespace tamrek_app {
namespace {

using tamrek_core::FolderRole;
using testing::HasSubstr;
using testing::StartsWith;

struct Gesperrt : KeinKonto {
  tamrek_core::Result<std::vector<tamrek_core::Folder>> folders(std::stop_token) override {
    return std::unexpected(tamrek_core::Error::auth("entzogen"));
  }
};

template <class Anbieter>
struct KernSync : Kern<Anbieter> {
  // The text index follows in the background.
  bool im_textindex(uint64_t anzahl) {
    return bald([&] { return OK(this->api.status()).indexedDocuments == anzahl; });
  }
  std::string brief(int64_t empfangen, const std::string& betreff) {
    return this->box.deliver(
        server::letter({"bernd@kunde.example", "Bernd"}, {{anna, "Anna"}}, betreff, "Text", empfangen));
  }
};
TYPED_TEST_SUITE(KernSync, AlleAnbieter, Namen);

TYPED_TEST(KernSync, FetchesAMailboxAndItsSharedOnesWithAllNumbers) {
  server::Mailbox& team = this->site.add_mailbox("team@firma.example", "Team");
  for (int i = 0; i < 30; ++i) this->brief(this->jetzt - i, "Brief " + std::to_string(i));
  const std::string spam = this->brief(this->jetzt, "Gewonnen");
  {
    const auto sperre = this->site.lock();
    this->box.move(this->box.item(spam)->id, this->box.folder("junkemail")->id);
  }
  team.deliver("bernd@kunde.example", "An alle", "Text");
  // One that no longer lets anybody in must not keep the others waiting.
  OK(this->api.geteilt_anbinden("gesperrt@firma.example", std::make_unique<Gesperrt>()));
  OK(this->api.geteilt_anbinden(team.address, this->anbieter.backend(team.address)));
  for (const std::string& geteilt : {std::string("gesperrt@firma.example"), team.address})
    OK(set_konto_wert(this->api.store(), geteilt, "eas_haupt", anna));

  std::vector<FortschrittDto> verlauf;
  const SyncResultDto ergebnis = OK(Api::abgleichen(
      gehalten(this->api), [&](const FortschrittDto& stand) { verlauf.push_back(stand); }, this->jetzt));
  EXPECT_EQ(ergebnis.upserted, 32u);
  EXPECT_EQ(ergebnis.embedded, 31u);
  EXPECT_EQ(ergebnis.embedBacklog, 0u);
  ASSERT_TRUE(ergebnis.teilFehler);
  EXPECT_EQ(ergebnis.teilFehler->konto, "gesperrt@firma.example");
  EXPECT_EQ(ergebnis.teilFehler->klage.text, "Synchronisierung: Adapter: Anmeldung erforderlich: entzogen");

  const StatusDto status = OK(this->api.status());
  EXPECT_EQ(status.account, anna);
  EXPECT_EQ(status.messageCount, 31u);
  EXPECT_TRUE(this->im_textindex(31)) << "junk is not searched";
  EXPECT_EQ(status.indexedVectors, 31u);
  EXPECT_TRUE(status.semanticReady);
  EXPECT_EQ(status.storage, "Platte");

  ASSERT_FALSE(verlauf.empty());
  EXPECT_EQ(verlauf.front().ordnerFertig, 0u);
  EXPECT_TRUE(std::ranges::all_of(verlauf, &FortschrittDto::laeuft));
  const auto fertig = std::ranges::find(verlauf, "", &FortschrittDto::ordner);
  ASSERT_NE(fertig, verlauf.end());
  EXPECT_EQ(fertig->ordnerFertig, fertig->ordnerGesamt);
  EXPECT_EQ(fertig->geholt, 31u);
  EXPECT_EQ(verlauf.back().ordner, "team@firma.example · ");
}

TYPED_TEST(KernSync, NobodyWaitsForTheServerOfAnother) {
  struct Stumm : KeinKonto {
    Stumm(std::atomic<size_t>& zaehler, std::shared_future<void> bis)
        : gefragt(zaehler), andere(std::move(bis)) {}
    tamrek_core::Result<std::vector<tamrek_core::Folder>> folders(std::stop_token) override {
      ++gefragt;
      EXPECT_EQ(andere.wait_for(std::chrono::minutes(1)), std::future_status::ready);
      return std::unexpected(tamrek_core::Error::timeout(60'000));
    }
    std::atomic<size_t>& gefragt;
    std::shared_future<void> andere;
  };
  std::atomic<size_t> gefragt = 0, fertige = 0;
  std::promise<void> andere;
  const std::shared_future<void> alle_anderen(andere.get_future());
  server::Mailbox& bernd = this->site.add_mailbox("bernd@firma.example", "Bernd");
  bernd.deliver("carla@kunde.example", "Für Bernd", "Text");
  this->brief(this->jetzt, "Für Anna");
  for (const char* konto : {"stumm@fremd.example", "geteilt@fremd.example"}) {
    OK(this->api.geteilt_anbinden(konto, std::make_unique<Stumm>(gefragt, alle_anderen)));
    OK(set_konto_wert(this->api.store(), konto, "eas_haupt", "stumm@fremd.example"));
  }
  OK(this->api.geteilt_anbinden(bernd.address, this->anbieter.backend(bernd.address)));

  const SyncResultDto ergebnis = OK(Api::abgleichen(
      gehalten(this->api), [](const FortschrittDto&) {}, this->jetzt,
      [&](const auto&, const auto& teil) {
        if (teil && ++fertige == 2) andere.set_value();
      }));
  EXPECT_EQ(ergebnis.upserted, 2u);
  EXPECT_EQ(ergebnis.teilFehler->konto, "stumm@fremd.example");
  EXPECT_EQ(gefragt, 1u) << "the other mailbox there would wait just as long";
}

TYPED_TEST(KernSync, KeepsOnlyTheTimeThatWasWishedFor) {
  constexpr int64_t tag = 86'400'000;
  this->brief(this->jetzt - 3 * tag, "neu");
  this->brief(this->jetzt - 10 * tag, "alt");
  OK(sync_now(this->api, this->jetzt));
  EXPECT_EQ(OK(message_count(this->api.store(), anna)), 2u);
  OK(this->api.set_aufbewahrung(7));
  EXPECT_EQ(OK(sync_now(this->api, this->jetzt)).deleted, 1u);
  EXPECT_EQ(OK(this->api.status()).messageCount, 1u);
  EXPECT_TRUE(this->im_textindex(1));
  for (const char* unlesbar : {"", "-5", " 30", "30 ", "abc", "99999999999"}) {
    OK(set_konto_wert(this->api.store(), anna, "aufbewahrung_tage", unlesbar));
    EXPECT_EQ(OK(this->api.aufbewahrung()), 0u) << unlesbar;
  }
}

// Dead entries would crowd the living ones out of the search by meaning, which looks at the nearest few.
TYPED_TEST(KernSync, WhatIsDeletedLeavesTheIndexToo) {
  const std::string weg = this->brief(this->jetzt, "Weg damit");
  this->brief(this->jetzt, "Bleibt");
  OK(sync_now(this->api, this->jetzt));
  EXPECT_EQ(OK(this->api.status()).indexedVectors, 2u);
  {
    const auto sperre = this->site.lock();
    this->box.remove(this->box.item(weg)->id);
  }
  OK(sync_now(this->api, this->jetzt));
  const StatusDto status = OK(this->api.status());
  EXPECT_EQ(status.messageCount, 1u);
  EXPECT_TRUE(this->im_textindex(1));
  EXPECT_EQ(status.indexedVectors, 1u);
}

// Whatever a folder or a message does, it costs nothing but itself.
TYPED_TEST(KernSync, AFailureCostsItselfOnly) {
  using Stoerung = server::Fault;
  const server::Id projekt = this->box.create_folder("Projekt"), archiv = this->box.create_folder("Zuletzt");
  const auto nach = [&](const std::string& betreff, const server::Id& ordner) {
    const std::string id = this->brief(this->jetzt, betreff);
    const auto sperre = this->site.lock();
    this->box.move(this->box.item(id)->id, ordner);
  };
  nach("Im Projekt", projekt);
  nach("Danach", archiv);
  const auto anzahl = [&] { return OK(message_count(this->api.store(), anna)); };
  for (const int status : {403, 404, 500}) {
    this->anbieter.http.fault({.match = TypeParam::ordner_holt,
                               .about = this->box.text('F', projekt),
                               .status = status,
                               .times = -1});
    const SyncResultDto ergebnis = OK(sync_now(this->api, this->jetzt));
    EXPECT_THAT(ergebnis.teilFehler.value_or(TeilfehlerDto()).klage.text, HasSubstr("„Projekt“")) << status;
    EXPECT_EQ(anzahl(), 1u) << status;
    this->anbieter.http.clear_faults();
  }
  EXPECT_FALSE(OK(sync_now(this->api, this->jetzt)).teilFehler);
  EXPECT_EQ(anzahl(), 2u);

  // The line breaks at one message, and another has no end.
  std::vector<std::string> boese;
  for (int i = 0; i < 30; ++i) {
    const std::string id = this->brief(this->jetzt, "Brief " + std::to_string(i));
    if (i == 7 || i == 20) boese.push_back(id);
  }
  for (const auto kind : {Stoerung::Kind::hang_up, Stoerung::Kind::flood}) {
    this->anbieter.http.fault({.kind = kind,
                               .match = TypeParam::nachricht_holt,
                               .about = boese[kind == Stoerung::Kind::flood],
                               .times = -1});
  }
  const SyncResultDto ergebnis = OK(sync_now(this->api, this->jetzt));
  EXPECT_THAT(ergebnis.teilFehler.value_or(TeilfehlerDto()).klage.text,
              HasSubstr("Einzelne Nachrichten in "));
  EXPECT_EQ(anzahl(), 30u);
  this->anbieter.http.clear_faults();
  EXPECT_FALSE(OK(sync_now(this->api, this->jetzt)).teilFehler);
  EXPECT_EQ(anzahl(), 32u);
}

// What it can't hand out for a while isn't gone: neither the one that was here before, nor a new one.
TYPED_TEST(KernSync, MailThatTheServerRefusesForAWhileIsNotLost) {
  const std::string bekannt = this->brief(this->jetzt, "Bekannt"),
                    anderer = this->brief(this->jetzt, "Anderer");
  OK(sync_now(this->api, this->jetzt));
  const auto betreffe = [&] {
    std::set<std::string> alle;
    for (const auto& zeile : OK(tamrek_store::mailliste(this->api.store(), anna))) alle.insert(zeile.subject);
    return alle;
  };
  std::set<std::string> erwartet{"Anderer", "Bekannt"};
  for (const char* code : {"ErrorCorruptData", "ErrorContentConversionFailed", "ErrorMessageSizeExceeded",
                           "ErrorInternalServerError"}) {
    SCOPED_TRACE(code);
    const std::string neu = this->brief(this->jetzt, code);
    for (const std::string& id : {bekannt, neu})
      this->box.change(id, [&](server::Item& item) {
        item.damaged = true;
        item.refusal = code;
      });
    this->box.rename(anderer, "Anderer");
    const SyncResultDto ergebnis = OK(sync_now(this->api, this->jetzt));
    EXPECT_THAT(ergebnis.teilFehler.value_or(TeilfehlerDto()).klage.text,
                HasSubstr("Einzelne Nachrichten in "));
    EXPECT_EQ(ergebnis.deleted, 0u);
    EXPECT_EQ(betreffe(), erwartet);
    {
      const auto sperre = this->site.lock();  // nobody changes them, so no listing names them again
      for (const std::string& id : {bekannt, neu}) this->box.item(id)->damaged = false;
    }
    EXPECT_FALSE(OK(sync_now(this->api, this->jetzt)).teilFehler);
    erwartet.insert(code);
    EXPECT_EQ(betreffe(), erwartet);
  }
}

// A double boot, an empty battery, a journey.
TYPED_TEST(KernSync, AWrongClockCostsNoMail) {
  constexpr int64_t tag = 86'400'000;
  OK(this->api.set_aufbewahrung(30));
  this->brief(this->jetzt - 10 * tag, "zehn Tage alt");
  for (const int64_t falsch : {28 * tag, -400 * tag, 4000 * tag, int64_t{0}}) {
    this->brief(this->jetzt - 20 * tag, "neu im Ordner, aber älter");
    OK(sync_now(this->api, this->jetzt + falsch));
  }
  EXPECT_EQ(OK(message_count(this->api.store(), anna)), 5u);
}

TYPED_TEST(KernSync, AServerWhoseClockIsAheadCostsNoMail) {
  constexpr int64_t tag = 86'400'000;
  OK(this->api.set_aufbewahrung(30));
  this->brief(this->jetzt - 1001 * tag, "Von gestern");
  for (int i = 0; i < 2; ++i) OK(sync_now(this->api, this->jetzt - 1000 * tag));
  EXPECT_EQ(OK(message_count(this->api.store(), anna)), 1u);
}

TYPED_TEST(KernSync, WhatIsSlowedDownComesALittleLater) {
  this->brief(this->jetzt, "Da");
  const auto drosseln = [&] {
    for (const char* was : TypeParam::listen) this->anbieter.http.fault(TypeParam::gedrosselt(was));
  };
  drosseln();
  OK(sync_now(this->api, this->jetzt));
  drosseln();
  EXPECT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, testing::IsEmpty());
}

TYPED_TEST(KernSync, ManyFoldersAreNoObstacle) {
  for (int i = 0; i < 2'500; ++i) this->box.create_folder("Ordner " + std::to_string(i));
  OK(this->anbieter.backend()->folders());
}

using Unterordner = Kern<postfach::Graph>;  // Exchange lists all folders in one request

TEST_F(Unterordner, ThoseThatCannotBeListedStayAsTheyWere) {
  const server::Id projekt = box.create_folder("Projekt"),
                   innen = box.create_folder("Innen", box.text('F', projekt));
  const std::string darin = box.deliver("bernd@kunde.example", "Darin", "Text");
  {
    const auto sperre = site.lock();
    box.move(box.item(darin)->id, innen);
  }
  OK(sync_now(api, jetzt));
  for (const auto& stoerung : {server::Fault{.status = 500}, {.kind = server::Fault::Kind::hang_up}}) {
    server::Fault fault = stoerung;
    fault.match = "childFolders";
    fault.times = -1;
    anbieter.http.fault(fault);
    box.deliver("bernd@kunde.example", "Neu", "Text");
    EXPECT_EQ(OK(sync_now(api, jetzt)).deleted, 0u);
    anbieter.http.clear_faults();
  }
  EXPECT_EQ(OK(message_count(api.store(), anna)), 3u);
}

// A folder deleted on another device; the server never mentions its mail again. Another folder can't be read
// meanwhile, and some of the mail was filed there before.
TYPED_TEST(KernSync, WithAFolderItsMailGoes) {
  const server::Id projekt = this->box.create_folder("Projekt"), ablage = this->box.create_folder("Ablage");
  std::string gerettet;
  for (const char* betreff : {"Darin", "Gerettet"})
    gerettet = this->box.move(this->brief(this->jetzt, betreff), this->box.text('F', projekt));
  this->brief(this->jetzt, "Daneben");
  OK(sync_now(this->api, this->jetzt));
  EXPECT_EQ(OK(this->api.status()).indexedVectors, 3u);
  std::string gezeigt;
  for (const auto& zeile : OK(mailliste(this->api.store(), anna)))
    if (zeile.subject == "Gerettet") gezeigt = zeile.id;

  this->box.move(gerettet, this->box.text('F', ablage));
  this->box.remove_folder(projekt);
  this->anbieter.http.fault(
      {.match = TypeParam::ordner_holt, .about = this->box.text('F', ablage), .status = 500, .times = -1});
  EXPECT_EQ(OK(sync_now(this->api, this->jetzt)).deleted, 2u);
  EXPECT_EQ(OK(this->api.status()).messageCount, 1u);
  EXPECT_EQ(OK(this->api.status()).indexedVectors, 1u);
  EXPECT_TRUE(OK(aufgeloeste_ordner(this->api.store(), anna)).empty());

  this->anbieter.http.clear_faults();
  OK(sync_now(this->api, this->jetzt));
  const auto mail =
      OK(message_row(this->api.store(), anna, OK(heutige_kennung(this->api.store(), anna, gezeigt))));
  ASSERT_TRUE(mail) << "whoever knew it there still finds it";
  EXPECT_EQ(mail->subject, "Gerettet");
}

TYPED_TEST(KernSync, FetchesSingleFoldersMessagesAndAttachments) {
  OK(sync_now(this->api, this->jetzt));
  const std::string eingang = this->ordner(FolderRole::inbox);
  const std::string id = this->brief(this->jetzt, "Frisch");
  EXPECT_EQ(OK(Api::ordner_abgleichen(gehalten(this->api), anna, eingang, this->jetzt)), 1u);
  EXPECT_TRUE(this->im_textindex(1));
  EXPECT_EQ(OK(Api::ordner_abgleichen(gehalten(this->api), anna, "unbekannt", this->jetzt)), 0u);
  EXPECT_EQ(OK(Api::ordner_abgleichen(gehalten(this->api), "fremd@firma.example", eingang, this->jetzt)), 0u);

  const auto zeilen = OK(mailliste(this->api.store(), anna));
  ASSERT_EQ(zeilen.size(), 1u);
  OK(austragen(this->api.store(), tamrek_store::Eintragsart::mail, anna, zeilen[0].id));
  EXPECT_TRUE(OK(this->postfach("  " + std::string(anna) + " ").nachricht_auffrischen(zeilen[0].id)));
  EXPECT_EQ(OK(message_row(this->api.store(), anna, zeilen[0].id))->subject, "Frisch");
  EXPECT_FALSE(OK(this->postfach("fremd@firma.example").nachricht_auffrischen(zeilen[0].id)));

  const auto fehlt = this->postfach().anhang_holen(zeilen[0].id, "unbekannt");
  ASSERT_FALSE(fehlt);
  EXPECT_THAT(fehlt.error().text(), StartsWith("Synchronisierung: Adapter: "));
}

// Its attachments have other ids there, too, and the list of them that lies here is the one from before.
TYPED_TEST(KernSync, FetchesAFileOfMailThatWasJustMoved) {
  server::Item mail =
      server::letter({"bernd@kunde.example", "Bernd"}, {{anna, "Anna"}}, "Plan", "Anbei.", this->jetzt);
  server::Content inhalt{.text = "Anbei."};
  inhalt.files.push_back(
      {.name = "Plan.pdf", .type = "application/pdf", .data = std::make_shared<const std::string>("Plan")});
  mail.content = std::make_shared<const server::Content>(std::move(inhalt));
  const std::string id = this->box.deliver(std::move(mail));
  OK(sync_now(this->api, this->jetzt));
  const auto vorher = OK(mailliste(this->api.store(), anna)).at(0).id;
  const std::string datei = OK(message_row(this->api.store(), anna, vorher))->anhaenge.at(0).id;
  const std::string dort = this->box.move(id, "deleteditems");
  const std::string heute = std::is_same_v<TypeParam, postfach::Exchange> ? dort : vorher;
  // What the outbox notes of its own move before it reads the mail again.
  OK(umbenennen(this->api.store(), tamrek_store::Eintragsart::mail, anna, vorher, heute));
  EXPECT_EQ(OK(this->postfach().anhang_holen(vorher, datei)).bytes, "Plan");
}

TYPED_TEST(KernSync, MakesFoldersAndEmptiesOnlyTrashAndJunk) {
  OK(sync_now(this->api, this->jetzt));
  const FolderDto neu = OK(this->postfach().ordner_anlegen(" Projekte ", std::nullopt));
  EXPECT_EQ(neu.name, "Projekte");
  EXPECT_EQ(OK(mail_folders(this->api.store(), anna)).back().id, neu.id);
  EXPECT_EQ(this->postfach().ordner_anlegen("Übersicht", "weg").error().text(),
            "Diesen Ordner gibt es in diesem Postfach nicht: weg");
  const FolderDto kind = OK(this->postfach().ordner_anlegen("2025", neu.id));
  EXPECT_EQ(this->postfach().ordner_anlegen("2025", neu.id).error().text(),
            "„2025\" gibt es an dieser Stelle schon.");
  this->box.create_folder("Von unterwegs");
  EXPECT_EQ(this->postfach().ordner_anlegen("Von unterwegs", std::nullopt).error().text(),
            "„Von unterwegs\" gibt es an dieser Stelle schon.");

  const std::string papierkorb = this->ordner(FolderRole::trash);
  OK(this->postfach().ordner_anlegen("Altes", papierkorb));
  const std::string id = this->brief(this->jetzt, "Weg damit");
  {
    const auto sperre = this->site.lock();
    server::Mailbox& box = this->box;
    server::Folder* altes = nullptr;
    for (server::Folder* jeder : box.folders_below(box.folder("deleteditems")->id, true)) altes = jeder;
    ASSERT_TRUE(altes);
    box.move(box.item(id)->id, altes->id);
  }
  OK(sync_now(this->api, this->jetzt));
  EXPECT_THAT(this->postfach().ordner_leeren(this->ordner(FolderRole::inbox)).error().text(),
              HasSubstr("\" lässt sich nicht leeren. Das geht nur beim Papierkorb"));
  EXPECT_EQ(OK(message_count(this->api.store(), anna)), 1u);
  EXPECT_THAT(OK(this->postfach().ordner_leeren(papierkorb)), testing::SizeIs(1));
  EXPECT_EQ(OK(message_count(this->api.store(), anna)), 0u);
  EXPECT_EQ(this->box.count("deleteditems"), 0u);
  const auto ordner = OK(mail_folders(this->api.store(), anna));
  EXPECT_TRUE(std::ranges::none_of(ordner, [](const auto& jeder) { return jeder.name == "Altes"; }));
  EXPECT_EQ(this->ordner(FolderRole::trash), papierkorb);
}

}  // namespace
}  // namespace tamrek_app
