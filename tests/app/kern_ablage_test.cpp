#include <future>
#include <set>
#include <thread>

#include "app/dto/abgleich.h"
#include "app/dto/ablage.h"
#include "app/dto/konto.h"
#include "app/dto/signatur.h"
#include "app/kennung.h"
#include "app/leser.h"
#include "app/leser/signaturen.h"
#include "core/signaturkontakt.h"
#include "kern_hilfen.h"
#include "store/aufgaben.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/notizen.h"
#include "store/termine.h"

namespace tamrek_app {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::StartsWith;

constexpr int64_t stunde = 3'600'000, tag = 24 * stunde;

template <class Anbieter>
struct KernAblage : Kern<Anbieter> {
  std::vector<tamrek_core::CalendarEvent> termine() {
    return OK(termine_zwischen(this->api.store(), anna, this->jetzt - 30 * tag, this->jetzt + 360 * tag));
  }
  std::string termin(const std::string& titel, std::optional<std::string> serie = {}) {
    return OK(this->postfach().termin_speichern({.titel = titel,
                                                 .beginnMs = this->jetzt + tag,
                                                 .endeMs = this->jetzt + tag + stunde,
                                                 .nachricht = "Tagesordnung",
                                                 .teilnehmer = {" bernd@kunde.example ", " "},
                                                 .serie = std::move(serie)}));
  }
};
TYPED_TEST_SUITE(KernAblage, AlleAnbieter, Namen);

TYPED_TEST(KernAblage, KeepsWhatTheProviderCannotReadAnyMore) {
  const std::string id = OK(this->postfach().notiz_speichern({.titel = "Zugang", .text = "x"}, this->jetzt));
  if (ist_eigene_kennung("n", id)) GTEST_SKIP() << "keeps no notes";
  this->box.change(id, [](server::Item& item) { item.damaged = true; });
  OK(this->postfach().sync_zubehoer(this->jetzt));
  EXPECT_THAT(OK(notizen_lesen(this->api.store(), anna, 10)), SizeIs(1));
  {
    const auto sperre = this->site.lock();
    this->box.remove(this->box.item(id)->id);
  }
  OK(this->postfach().sync_zubehoer(this->jetzt));
  EXPECT_THAT(OK(notizen_lesen(this->api.store(), anna, 10)), IsEmpty());
}

// What other devices do with all the others still arrives.
TYPED_TEST(KernAblage, ADamagedEntryCostsItself) {
  auto postfach = this->postfach();
  const auto aufgabe = [&](const char* titel) { return OK(postfach.aufgabe_speichern({.titel = titel})); };
  const auto kontakt = [&](const char* name) { return OK(postfach.kontakt_speichern({.name = name})); };
  const auto termin = [&](const char* titel) {
    const int64_t beginn = this->jetzt + 86'400'000 * 3;
    return OK(postfach.termin_speichern(
        {.titel = titel, .beginnMs = beginn, .endeMs = beginn + 3'600'000, .ganztaegig = false}));
  };
  const std::string kaputte = aufgabe("Kaputt"), andere = aufgabe("Alt"), weg = aufgabe("Weg"),
                    kaputter = kontakt("Kaputt"), fort = kontakt("Weg"), unlesbar = termin("Kaputt"),
                    abgesagt = termin("Weg"), eva = kontakt("Eva"), messe = termin("Messe");
  for (const std::string& id : {kaputte, kaputter, unlesbar})
    this->box.change(id, [](server::Item& item) { item.damaged = true; });
  this->box.change(andere, [](server::Item& item) { item.subject = "Neu"; });
  for (const std::string& id : {weg, fort, abgesagt}) this->box.remove(this->box.item(id)->id);
  const auto abgleichen = [&] {
    const ZubehoerDto ergebnis = OK(postfach.sync_zubehoer(this->jetzt));
    EXPECT_THAT(ergebnis.klagen, testing::Not(IsEmpty()));
    EXPECT_TRUE(ergebnis.kalenderDa);
  };
  const auto titel = [](const auto& liste, auto titel) {
    std::set<std::string> alle;
    for (const auto& jeder : liste) alle.insert(jeder.*titel);
    return alle;
  };
  const auto aufgaben = [&] {
    return titel(OK(aufgaben_lesen(this->api.store(), anna, 9)), &tamrek_core::Task::title);
  };
  const auto kontakte = [&] {
    return titel(OK(kontakte_in(this->api.store(), anna, std::nullopt)), &tamrek_core::Contact::display_name);
  };
  const auto termine = [&] { return titel(this->termine(), &tamrek_core::CalendarEvent::titel); };
  abgleichen();
  EXPECT_THAT(aufgaben(), ElementsAre("Kaputt", "Neu"));
  EXPECT_THAT(kontakte(), ElementsAre("Eva", "Kaputt"));
  EXPECT_THAT(termine(), ElementsAre("Kaputt", "Messe"));

  // Exchange says this, too, about a single one.
  for (const std::string& id : {kaputte, kaputter, unlesbar})
    this->box.change(id, [](server::Item& item) { item.refusal = "ErrorInternalServerError"; });
  this->box.rename(andere, "Neuer");
  this->box.rename(eva, "Eva Berg");
  this->box.rename(messe, "Messe in Ulm");
  abgleichen();
  EXPECT_THAT(aufgaben(), ElementsAre("Kaputt", "Neuer"));
  EXPECT_THAT(kontakte(), ElementsAre("Eva Berg", "Kaputt"));
  EXPECT_THAT(termine(), ElementsAre("Kaputt", "Messe in Ulm"));
}

TYPED_TEST(KernAblage, AnAddressBookThatCannotBeStoredKeepsItsContacts) {
  auto postfach = this->postfach();
  const server::Id kunden = this->box.create_folder("Kunden", "contacts", "IPF.Contact");
  OK(postfach.sync_zubehoer(this->jetzt));
  OK(postfach.kontakt_speichern({.name = "Eva", .ordner = this->box.text(*this->box.folder(kunden))}));
  OK(this->api.store().db().script(
      "CREATE TRIGGER voll BEFORE INSERT ON kontaktordner WHEN new.name='Kunden' BEGIN SELECT "
      "RAISE(ABORT, 'voll'); END"));
  EXPECT_THAT(OK(postfach.sync_zubehoer(this->jetzt)).klagen, SizeIs(1));
  EXPECT_THAT(OK(kontakte_in(this->api.store(), anna, std::nullopt)), SizeIs(1));
}

TYPED_TEST(KernAblage, MovingDoesNotTakeBackTheChangesOfOthers) {
  const std::string id = this->termin("Besprechung");
  TerminEingabe verschoben{
      .id = id,
      .titel = "Besprechung",
      .beginnMs = this->jetzt + 2 * tag,
      .endeMs = this->jetzt + 2 * tag + stunde,
      .vorher = Terminblick{
          .titel = "Besprechung", .beginnMs = this->jetzt + tag, .endeMs = this->jetzt + tag + stunde}};
  this->box.change(id, [](server::Item& item) {
    item.subject = "Abnahme";
    item.template as<server::Event>()->location = "Werk 2";
  });
  const std::string danach = OK(this->postfach().termin_speichern(verschoben));
  const auto dort = OK(this->postfach().termin_holen(danach));
  ASSERT_TRUE(dort);
  EXPECT_EQ(dort->titel, "Abnahme");
  EXPECT_EQ(dort->ort, "Werk 2");
  EXPECT_EQ(dort->beginnMs, verschoben.beginnMs);
  EXPECT_EQ(this->termine().at(0).titel, "Abnahme");
}

TYPED_TEST(KernAblage, SavesAppointmentsAndLeavesTheRestAsItIs) {
  const std::string id = this->termin("Besprechung");
  // The organiser's text has its own form at the server; changing the title must not flatten it.
  {
    const auto sperre = this->site.lock();
    this->box.set_content(*this->box.item(id),
                          [](server::Content& inhalt) { inhalt.html = "<p>Zur <b>Konferenz</b></p>"; });
  }
  ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty());
  const std::string spaeter = OK(this->postfach(" " + std::string(anna) + " ")
                                     .termin_speichern({.id = id,
                                                        .titel = " Besprechung neu ",
                                                        .beginnMs = this->jetzt + tag,
                                                        .endeMs = this->jetzt + tag + stunde,
                                                        .teilnehmer = {"fremd@kunde.example"}}));
  {
    const auto sperre = this->site.lock();
    const server::Item* item = this->box.item(spaeter);
    EXPECT_EQ(item->subject, "Besprechung neu");
    EXPECT_THAT(this->box.content(*item)->html, testing::HasSubstr("<b>Konferenz</b>"));
  }
  ASSERT_THAT(this->termine(), SizeIs(1));
  EXPECT_EQ(this->termine()[0].titel, "Besprechung neu");
  ASSERT_THAT(this->termine()[0].teilnehmer, SizeIs(1));
  EXPECT_EQ(this->termine()[0].teilnehmer[0].email, "bernd@kunde.example");

  OK(this->postfach().termin_entfernen(spaeter));
  EXPECT_THAT(this->termine(), IsEmpty());
  EXPECT_EQ(this->postfach().termin_speichern({.titel = " ", .beginnMs = 1}).error().text(),
            "Ein Termin braucht einen Titel.");
}

// A reminder may be due before the next sync.
TYPED_TEST(KernAblage, ADeletedSeriesLeavesNoDateBehind) {
  const std::string id = this->termin("Runde", "FREQ=DAILY;COUNT=3");
  this->termin("Bleibt");
  ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty());
  ASSERT_THAT(this->termine(), SizeIs(4));
  OK(this->postfach().termin_entfernen(id));
  ASSERT_THAT(this->termine(), SizeIs(1));
  EXPECT_EQ(this->termine()[0].titel, "Bleibt");
}

TYPED_TEST(KernAblage, ShowsTheProvidersAppointmentsAfterASync) {
  const std::string abgesagt = this->termin("Abgesagt");
  this->termin("Wöchentlich", "FREQ=WEEKLY;COUNT=3");
  this->box.remove(this->box.item(abgesagt)->id);
  ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty());
  std::set<int64_t> anfaenge;
  for (const auto& termin : this->termine()) {
    EXPECT_EQ(termin.titel, "Wöchentlich");
    EXPECT_TRUE(anfaenge.insert(termin.beginn_ms).second) << "a date of the series shows twice";
  }
  EXPECT_THAT(anfaenge, SizeIs(3));
}

TYPED_TEST(KernAblage, SaysWhetherTheSyncHasChangedAnything) {
  const std::string kontakt = OK(this->postfach().kontakt_speichern(
      {.name = "Bernd Huber", .adressen = {"bernd@kunde.example", "huber@kunde.example"}}));
  const std::string aufgabe = OK(this->postfach().aufgabe_speichern({.titel = "Bericht"}));
  const std::string termin = this->termin("Besprechung");
  OK(this->postfach().notiz_speichern({.titel = "Zugang", .text = "x"}, this->jetzt));
  OK(this->postfach().sync_zubehoer(this->jetzt));
  const ZubehoerDto unveraendert = OK(this->postfach().sync_zubehoer(this->jetzt));
  EXPECT_FALSE(unveraendert.neues);
  EXPECT_EQ(unveraendert.kontakte + unveraendert.termine + unveraendert.aufgaben + unveraendert.notizen, 4u);
  for (const std::string& id : {kontakt, aufgabe, termin}) {
    this->box.change(id, [](server::Item& item) {
      item.subject = "Anders";
      if (auto* dort = item.template as<server::Contact>())
        dort->emails["EmailAddress1"] = "neu@kunde.example";
    });
    EXPECT_TRUE(OK(this->postfach().sync_zubehoer(this->jetzt)).neues) << id;
    EXPECT_FALSE(OK(this->postfach().sync_zubehoer(this->jetzt)).neues) << id;
  }
  EXPECT_EQ(this->termine().at(0).titel, "Anders");
}

TYPED_TEST(KernAblage, WhatTheProviderHasNoLongerGoesHereToo) {
  auto postfach = this->postfach();
  const std::string aufgabe = OK(postfach.aufgabe_speichern({.titel = "Weg"}));
  OK(postfach.aufgabe_speichern({.titel = "Bleibt"}));
  OK(aufgabe_merken(this->api.store(), {.id = "a12-34", .account = anna, .title = "Nur hier"}));
  this->box.remove(this->box.item(aufgabe)->id);
  ASSERT_THAT(OK(postfach.sync_zubehoer(this->jetzt)).klagen, IsEmpty());
  EXPECT_EQ(OK(aufgabe_lesen(this->api.store(), anna, aufgabe)), std::nullopt);
  EXPECT_THAT(OK(aufgaben_lesen(this->api.store(), anna, 9)), SizeIs(2));
}

// The phone moved an appointment far away and back. The others were missing in a listing, as when the mailbox
// was on another server for a while.
TYPED_TEST(KernAblage, WhatWasAwayIsBackUnderItsId) {
  using enum tamrek_store::Eintragsart;
  auto postfach = this->postfach();
  const std::string messe = this->termin("Messe");
  const std::pair<tamrek_store::Eintragsart, std::string> eintraege[] = {
      {termin, messe},
      {kontakt, OK(postfach.kontakt_speichern({.name = "Eva"}))},
      {aufgabe, OK(postfach.aufgabe_speichern({.titel = "Anrufen"}))},
      {notiz, OK(postfach.notiz_speichern({.titel = "Zugang", .text = "x"}, this->jetzt))}};
  OK(postfach.sync_zubehoer(this->jetzt));
  for (const int64_t tage : {500, -500}) {
    this->box.change(messe, [&](server::Item& item) {
      item.template as<server::Event>()->start += tage * tag;
      item.template as<server::Event>()->end += tage * tag;
    });
    OK(postfach.sync_zubehoer(this->jetzt));
    EXPECT_THAT(this->termine(), SizeIs(tage > 0 ? 0 : 1));
  }
  for (const auto& [art, id] : eintraege) OK(austragen(this->api.store(), art, anna, id));
  OK(postfach.sync_zubehoer(this->jetzt));
  for (const auto& [art, id] : eintraege)
    EXPECT_TRUE(OK(steht_hier(this->api.store(), art, anna, id))) << base::text_of(art);
}

using Kopien = KernAblage<postfach::Graph>;  // Exchange moves entries by itself

// The connection breaks when the copy stands, and the phone shows both until the next sync.
TEST_F(Kopien, WhatIsChangedInTheOldOneIsKeptInTheNewOne) {
  const std::string kunden = box.text('F', box.create_folder("Kunden", "contacts", "IPF.Contact")),
                    projekt = box.text('F', box.create_folder("Projekt", "tasks", "IPF.Task"));
  auto postfach = this->postfach();
  const std::string kontakt = OK(postfach.kontakt_speichern({.name = "Eva"})),
                    aufgabe = OK(postfach.aufgabe_speichern({.titel = "Einkaufen"}));
  const auto schritt = [&](const char* wie) {
    box.change(aufgabe, [&](server::Item& item) {
      item.members["/checklistItems"] =
          R"([{"id":"1","displayName":"Brot","isChecked":)" + std::string(wie) + "}]";
    });
  };
  schritt("false");
  OK(postfach.sync_zubehoer(jetzt));
  anbieter.http.fault({.kind = server::Fault::Kind::hang_up, .match = "DELETE ", .times = 2});
  EXPECT_FALSE(postfach.kontakt_verschieben(kontakt, kunden));
  EXPECT_FALSE(postfach.aufgabe_ablegen(aufgabe, projekt));
  ASSERT_EQ(box.count("contacts") + box.count(kunden) + box.count("tasks") + box.count(projekt), 4u);

  box.rename(kontakt, "Eva Berg");
  box.rename(aufgabe, "Heute einkaufen");
  schritt("true");
  ASSERT_THAT(OK(postfach.sync_zubehoer(jetzt)).klagen, IsEmpty());
  EXPECT_EQ(box.count("contacts") + box.count("tasks"), 0u);
  EXPECT_EQ(box.items(kunden).at(0).title(), "Eva Berg");
  EXPECT_EQ(box.items(projekt).at(0).title(), "Heute einkaufen");
  EXPECT_THAT(box.items(projekt).at(0).members.at("/checklistItems"), testing::HasSubstr("true"));
}

TYPED_TEST(KernAblage, KeepsTheProvidersAddressBookAsWell) {
  ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty());
  const std::string id =
      OK(this->postfach().kontakt_speichern({.name = " Bernd Huber ",
                                             .adressen = {" ", "bernd@kunde.example", ""},
                                             .telefone = {"030 123"},
                                             .anschrift = tamrek_core::Anschrift{.strasse = " "}}));
  EXPECT_EQ(OK(kontakt_lesen(this->api.store(), anna, id))->address, std::nullopt);
  const auto zuviel = this->postfach().kontakt_speichern({.adressen = {"a", "b", "c", "d"}});
  EXPECT_EQ(zuviel.error().text(),
            "Ein Kontakt fuehrt hoechstens 3 Mailadressen; dieser hat 4. Entferne eine, dann laesst er sich "
            "speichern.");

  // A signature completes the contact that has its address, and says what found no place.
  const tamrek_core::Signaturkontakt signatur{.name = "Dr. B. Huber",
                                              .firma = "Kunde GmbH",
                                              .rolle = "Einkauf",
                                              .telefon = "030-123",
                                              .mobil = "+49 170 1",
                                              .email = "Bernd <BERND@kunde.example>",
                                              .ort = "Köln"};
  Leser leser = OK(Leser::oeffnen(this->daten.pfad));
  const auto lagen = [&](const std::string& mail) {
    std::string alle;
    for (const auto& feld : OK(signaturkontakt_abgleich(leser, anna, mail, signatur)).felder)
      alle += feld.schluessel + "=" + std::string(base::text_of(feld.lage)) + " ";
    return alle;
  };
  EXPECT_EQ(lagen(""),
            "name=vorhanden firma=neu rolle=kein email=vorhanden telefon=vorhanden mobil=neu ort=neu ");
  // A stranger who signs with it would get his own address into the contact.
  for (const char* von : {"bernd@kunde.example", "fremd@dieb.example"})
    this->box.deliver(von, "Neue Nummer", "Text");
  OK(sync_now(this->api, this->jetzt));
  const auto mails = OK(mailliste(this->api.store(), anna, this->ordner(tamrek_core::FolderRole::inbox)));
  ASSERT_THAT(mails, SizeIs(2));
  for (const auto& mail : mails)
    EXPECT_EQ(lagen(mail.id).contains("email=vorhanden absender=neu "),
              mail.from_email == "fremd@dieb.example");

  const auto uebernahme = OK(this->postfach().signaturkontakt_uebernehmen("", signatur, {}));
  EXPECT_FALSE(uebernahme.angelegt);
  EXPECT_EQ(uebernahme.kontakt.name, "Bernd Huber");
  EXPECT_THAT(uebernahme.ergaenzt, ElementsAre("Firma „Kunde GmbH“", "Mobil +49 170 1", "Anschrift Köln"));
  EXPECT_THAT(uebernahme.uebergangen,
              ElementsAre("Funktion „Einkauf“ — dafuer gibt es am Kontakt kein Feld."));

  // Another device deletes it; so does the next sync here.
  {
    const auto sperre = this->site.lock();
    this->box.remove(this->box.item(uebernahme.kontakt.id)->id);
  }
  ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty());
  EXPECT_EQ(OK(kontakt_lesen(this->api.store(), anna, uebernahme.kontakt.id)), std::nullopt);
}

// Some providers have room for more than the program fills in.
TYPED_TEST(KernAblage, AContactWithManyNumbersKeepsThem) {
  const std::string id = OK(this->postfach().kontakt_speichern({.name = "Bernd", .telefone = {"1"}}));
  this->box.change(id, [](server::Item& item) {
    item.as<server::Contact>()->phones = {{"BusinessPhone", "1"},
                                          {"BusinessPhone2", "2"},
                                          {"MobilePhone", "3"},
                                          {"HomePhone", "4"},
                                          {"HomePhone2", "5"}};
  });
  OK(this->postfach().sync_zubehoer(this->jetzt));
  const auto stand = OK(kontakt_lesen(this->api.store(), anna, id));
  KontaktEingabe neu{.id = id,
                     .name = "Bernd",
                     .telefone = stand->phones,
                     .telefonarten = stand->nummernarten(),
                     .firma = "Kunde GmbH"};
  OK(this->postfach().kontakt_speichern(neu));
  EXPECT_THAT(this->box.item(id)->template as<server::Contact>()->phones, SizeIs(5));
  neu.telefone.push_back("6");
  EXPECT_FALSE(this->postfach().kontakt_speichern(neu));
}

TYPED_TEST(KernAblage, KeepsTasksAndNotesAtTheProviderOrOnlyHere) {
  const bool notizen = OK(this->postfach().backend())->capabilities().notes;
  const std::string aufgabe =
      OK(this->postfach().aufgabe_speichern({.titel = "Angebot", .quelle = "mail-1"}));
  EXPECT_FALSE(ist_eigene_kennung("a", aufgabe));
  const auto neuer_ordner = OK(this->postfach().aufgabenordner_anlegen("Projekt"));
  const std::string abgelegt = OK(this->postfach().aufgabe_ablegen(aufgabe, neuer_ordner.id));
  ASSERT_THAT(OK(aufgaben_lesen(this->api.store(), anna, 10)), SizeIs(1));
  EXPECT_EQ(OK(aufgabe_lesen(this->api.store(), anna, abgelegt))->collection, neuer_ordner.id);
  EXPECT_EQ(OK(aufgabe_lesen(this->api.store(), anna, abgelegt))->source_message, "mail-1");

  const std::string hier =
      OK(this->postfach().notiz_speichern({.titel = "Geheim", .text = "x", .nurLokal = true}, this->jetzt));
  EXPECT_TRUE(ist_eigene_kennung("n", hier));
  const std::string dort = OK(this->postfach().notiz_speichern({.titel = "Offen", .text = "y"}, this->jetzt));
  EXPECT_EQ(ist_eigene_kennung("n", dort), !notizen);
  EXPECT_EQ(OK(this->postfach().notiz_ablegen(hier, "ordner")), hier);

  const auto verlust = OK(this->postfach().verlust());
  EXPECT_EQ(verlust.notizen, 2u);
  EXPECT_EQ(verlust.notizenBeimAnbieter, notizen);
  EXPECT_TRUE(verlust.aufgabenBeimAnbieter);
  EXPECT_EQ(verlust.notizenNurHier, notizen ? 1u : 2u);
  EXPECT_EQ(verlust.aufgabenNurHier, 0u);

  EXPECT_TRUE(OK(this->postfach().notiz_entfernen(hier)).weg);
  EXPECT_FALSE(OK(this->postfach().notiz_entfernen(hier)).weg);
  EXPECT_TRUE(OK(this->postfach().aufgabe_entfernen(abgelegt)));
  EXPECT_FALSE(OK(this->postfach().aufgabe_entfernen(abgelegt)));
}

TYPED_TEST(KernAblage, WhatOthersWroteInANoteStaysBesideWhatGrewFromItsOldText) {
  for (const bool hier : {true, false}) {
    const std::string titel = hier ? "Geheim" : "Offen";
    const auto schreiben = [&](std::optional<std::string> id, const std::string& text,
                               std::optional<Notizblick> vorher = {}) {
      return OK(this->postfach().notiz_speichern(
          {.id = std::move(id), .titel = titel, .text = text, .nurLokal = hier, .vorher = std::move(vorher)},
          this->jetzt));
    };
    const std::string id = schreiben({}, "alt");
    schreiben(id, "vom Assistenten");
    schreiben(id, "getippt", Notizblick{.titel = titel, .html = "<p>alt</p>"});
    std::vector<std::string> texte;
    for (const auto& jede : OK(notizen_lesen(this->api.store(), anna, 99)))
      if (jede.title.starts_with(titel)) {
        texte.push_back(jede.body);
        EXPECT_EQ(ist_eigene_kennung("n", jede.id), ist_eigene_kennung("n", id)) << jede.body;
      }
    EXPECT_THAT(texte, testing::UnorderedElementsAre("vom Assistenten", "getippt"));
  }
}

// The record has room for one address, the provider for three. Who was shown none means none of those.
TYPED_TEST(KernAblage, AnAddressThatNobodySawHereStaysBesideANewOne) {
  using tamrek_core::Anschrift, tamrek_core::Anschriftsart;
  const std::string id = OK(this->postfach().kontakt_speichern(
      {.name = "Olga Orlow", .anschrift = Anschrift{.strasse = "Kai 1", .plz = "20095", .ort = "Hamburg"}}));
  const auto adressen = [&] {
    const auto sperre = this->site.lock();
    auto alle = this->box.item(id)->template as<server::Contact>()->addresses;
    return alle["Business"]["Street"] + ", " + alle["Home"]["Street"] + " " + alle["Home"]["City"];
  };
  const Kontaktblick ohne{.name = "Olga Orlow"};
  const auto privat = [&](const char* strasse, const char* ort) {
    OK(this->postfach().kontakt_speichern(
        {.id = id,
         .name = ohne.name,
         .anschrift = Anschrift{.art = Anschriftsart::privat, .strasse = strasse, .ort = ort},
         .vorher = ohne}));
  };
  privat("Weg 1", "Bonn");
  EXPECT_EQ(adressen(), "Kai 1, Weg 1 Bonn");
  privat("Weg 2", "");
  EXPECT_EQ(adressen(), "Kai 1, Weg 2 Bonn");
  privat("", "Kiel");
  EXPECT_EQ(adressen(), "Kai 1,  Kiel");
}

// Another device has put them into another folder, where they have another id, while a form is open here.
TYPED_TEST(KernAblage, WhatIsMovedElsewhereWhileItIsEditedStaysOne) {
  const server::Id buch = this->box.create_folder("Kunden", "contacts", "IPF.Contact"),
                   liste = this->box.create_folder("Projekt", "tasks", "IPF.Task"),
                   fach = this->box.create_folder("Zugänge", "notes", "IPF.StickyNote");
  const auto verschieben = [&](const std::string& id, server::Id ordner) {
    const auto sperre = this->site.lock();
    this->box.move(this->box.item(id)->id, ordner);
  };
  tamrek_store::Store& store = this->api.store();
  for (const bool nach_abgleich : {false, true}) {
    const std::string nr = nach_abgleich ? "2" : "1";
    const Kontaktblick bernd{
        .name = "Bernd " + nr, .adressen = {"bernd@kunde.example"}, .telefone = {"030 1"}};
    const std::string kontakt = OK(this->postfach().kontakt_speichern(
        {.name = bernd.name, .adressen = bernd.adressen, .telefone = bernd.telefone}));
    const std::string aufgabe =
        OK(this->postfach().aufgabe_speichern({.titel = "Angebot " + nr, .quelle = "mail-" + nr}));
    // Said twice, and still another one.
    OK(this->postfach().aufgabe_speichern({.titel = "Angebot " + nr, .formular = nr}));
    const std::string notiz =
        OK(this->postfach().notiz_speichern({.titel = "Zugang " + nr, .text = "x"}, this->jetzt));
    ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty());

    verschieben(kontakt, buch);
    // Microsoft 365 knows no moved task again, and shows notes of the standard folder only.
    if (std::is_same_v<TypeParam, postfach::Exchange>) {
      verschieben(aufgabe, liste);
      verschieben(notiz, fach);
    }
    if (nach_abgleich) {
      ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty());
    }

    OK(this->postfach().kontakt_speichern({.id = kontakt,
                                           .name = bernd.name,
                                           .adressen = bernd.adressen,
                                           .telefone = bernd.telefone,
                                           .firma = "Werft",
                                           .vorher = bernd}));
    OK(this->postfach().aufgabe_speichern(
        {.id = aufgabe, .titel = "Bis Freitag " + nr, .vorher = Aufgabenblick{.titel = "Angebot " + nr}}));
    OK(this->postfach().notiz_speichern({.id = notiz, .titel = "Zugang " + nr, .text = "y"}, this->jetzt));

    ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty());
    const auto kontakte = OK(kontakte_finden(store, anna, bernd.name, {}, 9));
    ASSERT_THAT(kontakte, SizeIs(1));
    EXPECT_EQ(kontakte[0].organization, "Werft");
    std::vector<std::string> titel;
    for (const auto& jede : OK(aufgaben_lesen(store, anna, 99)))
      if (jede.title.ends_with(nr)) titel.push_back(jede.title);
    EXPECT_THAT(titel, testing::UnorderedElementsAre("Angebot " + nr, "Bis Freitag " + nr));
    const auto aus_der_mail = OK(aufgaben_der_nachricht(store, anna, "mail-" + nr));
    ASSERT_THAT(aus_der_mail, SizeIs(1));
    EXPECT_EQ(aus_der_mail[0].title, "Bis Freitag " + nr);
    std::vector<std::string> texte;
    for (const auto& jede : OK(notizen_lesen(store, anna, 99)))
      if (jede.title.ends_with(nr)) texte.push_back(jede.body);
    EXPECT_THAT(texte, ElementsAre("y"));
  }
}

// The sync finds nothing of the first attempt and gives it up while the user is trying again.
TYPED_TEST(KernAblage, WhatIsMovedAgainDuringASyncStaysOne) {
  using enum server::Fault::Kind;
  constexpr bool kopiert = std::is_same_v<TypeParam, postfach::Graph>;
  constexpr const char* umzug = kopiert ? TypeParam::legt_an : TypeParam::verschiebt;
  constexpr const char* suche = kopiert ? "tasks?" : "";
  server::HttpServer& http = this->anbieter.http;
  auto hier = this->postfach(), abgleich = this->postfach();
  const std::string liste = OK(hier.aufgabenordner_anlegen("Projekt")).id;
  const std::string aufgabe = OK(hier.aufgabe_speichern({.titel = "Angebot"}));
  http.fault({.kind = hang_up, .match = umzug});
  EXPECT_FALSE(hier.aufgabe_ablegen(aufgabe, liste));

  http.clear_log();
  http.fault({.kind = delay, .match = suche, .duration = std::chrono::milliseconds(500)});
  auto laeuft =
      std::async(std::launch::async, [&] { return abgleich.sync_zubehoer(this->jetzt).has_value(); });
  const auto sucht = [&](const server::LogEntry& anfrage) { return anfrage.target.contains(suche); };
  while (std::ranges::none_of(http.log(), sucht)) std::this_thread::yield();
  http.fault({.kind = lose, .match = umzug});
  (void)hier.aufgabe_ablegen(aufgabe, liste);
  EXPECT_TRUE(laeuft.get());
  (void)hier.aufgabe_ablegen(aufgabe, liste);
  ASSERT_THAT(OK(hier.sync_zubehoer(this->jetzt)).klagen, IsEmpty());
  const auto alle = OK(aufgaben_lesen(this->api.store(), anna, 9));
  ASSERT_THAT(alle, SizeIs(1));
  EXPECT_EQ(alle[0].collection, liste);
}

// Another device has just made them, or a search told their ids.
TYPED_TEST(KernAblage, WhatNeverStoodHereIsDeletedAtItsProvider) {
  const auto dort = this->anbieter.backend();
  const std::string liste = this->box.text('F', this->box.create_folder("Projekt", "tasks", "IPF.Task"));
  const std::string kontakt = OK(dort->contact_create({.display_name = "Carla"}, {"k"}));
  const std::string aufgabe = OK(dort->task_create({.title = "Angebot", .collection = liste}, {"a"}));
  const std::string notiz = OK(dort->note_create({.title = "Zugang"}, {"n"}));
  OK(this->postfach().kontakt_entfernen(kontakt));
  EXPECT_TRUE(OK(this->postfach().aufgabe_entfernen(aufgabe)));
  EXPECT_TRUE(OK(this->postfach().notiz_entfernen(notiz)).weg);
  for (const std::string& ordner : {std::string("contacts"), std::string("notes"), liste})
    EXPECT_THAT(this->box.items(ordner), IsEmpty()) << ordner;
}

TYPED_TEST(KernAblage, ANoteThatItsProviderDoesNotKnowIsGoneWithAWord) {
  const std::string notiz =
      OK(this->postfach().notiz_speichern({.titel = "Zugang", .text = "x"}, this->jetzt));
  {
    const auto sperre = this->site.lock();
    this->box.remove(this->box.item(notiz)->id);
  }
  const auto antwort = OK(this->postfach().notiz_entfernen(notiz));
  EXPECT_TRUE(antwort.weg);
  EXPECT_THAT(antwort.hinweis.value_or(""), StartsWith("Der Anbieter kennt diese Notiz nicht ("));
}

// They have other ids since, because somebody has moved one of them, or the provider all of them.
TYPED_TEST(KernAblage, WhatIsDeletedStaysDeletedWhereverItLiesByNow) {
  const server::Id buch = this->box.create_folder("Kunden", "contacts", "IPF.Contact"),
                   liste = this->box.create_folder("Projekt", "tasks", "IPF.Task");
  const auto sync = [&] { ASSERT_THAT(OK(this->postfach().sync_zubehoer(this->jetzt)).klagen, IsEmpty()); };
  tamrek_store::Store& store = this->api.store();
  enum { einzeln, bemerkt, alles, geloescht };
  for (const auto wie : {einzeln, bemerkt, alles, geloescht}) {
    SCOPED_TRACE(wie);
    if (wie == alles && std::is_same_v<TypeParam, postfach::Graph>) continue;  // ids are for good there
    auto postfach = this->postfach();
    const std::string kontakt = OK(postfach.kontakt_speichern({.name = "Bernd"})),
                      aufgabe = OK(postfach.aufgabe_speichern({.titel = "Angebot"})),
                      notiz = OK(postfach.notiz_speichern({.titel = "Zugang", .text = "x"}, this->jetzt)),
                      termin = this->termin("Abnahme");
    OK(postfach.kontakt_speichern({.name = "Carla"}));
    sync();
    if (wie == alles) {
      this->box.move_away();
    } else {
      const auto sperre = this->site.lock();
      for (const auto& [id, ordner] : {std::pair(kontakt, buch), std::pair(aufgabe, liste)})
        if (wie == geloescht || (id == aufgabe && std::is_same_v<TypeParam, postfach::Graph>))
          this->box.remove(this->box.item(id)->id);
        else
          this->box.move(this->box.item(id)->id, ordner);
    }
    if (wie == bemerkt) sync();
    OK(postfach.kontakt_entfernen(kontakt));
    OK(postfach.aufgabe_entfernen(aufgabe));
    OK(postfach.notiz_entfernen(notiz));
    OK(postfach.termin_entfernen(termin));
    sync();
    const auto kontakte = OK(kontakte_finden(store, anna, "", {}, 9));
    ASSERT_THAT(kontakte, SizeIs(1));
    EXPECT_EQ(kontakte[0].display_name, "Carla");
    EXPECT_THAT(OK(aufgaben_lesen(store, anna, 9)), IsEmpty());
    EXPECT_THAT(OK(notizen_lesen(store, anna, 9)), IsEmpty());
    EXPECT_THAT(this->termine(), IsEmpty());
    OK(postfach.kontakt_entfernen(kontakte[0].id));
  }
}

// Kept here alone it would look saved, and the next sync would undo it.
TYPED_TEST(KernAblage, TakesNothingThatTheProviderWillNotLearnOf) {
  auto verbunden = this->postfach();
  const std::string aufgabe = OK(verbunden.aufgabe_speichern({.titel = "Angebot"}));
  const std::string notiz = OK(verbunden.notiz_speichern({.titel = "Liste", .text = "Brot"}, this->jetzt));
  const std::string hier =
      OK(verbunden.notiz_speichern({.titel = "Geheim", .text = "x", .nurLokal = true}, this->jetzt));
  const auto vorher = base::to_json(OK(verbunden.verlust()));

  Postfach getrennt({.konto = anna, .backend = nullptr},
                    OK(tamrek_store::Store::open(this->daten.pfad / "tamrek.db")));
  const auto abgelehnt = [](const auto& versuch, const char* was) {
    ASSERT_FALSE(versuch) << was;
    EXPECT_EQ(versuch.error().text(), "Ablage: anna@firma.example ist hier nicht angebunden.") << was;
  };
  abgelehnt(getrennt.aufgabe_speichern({.titel = "Neu"}), "new task");
  abgelehnt(getrennt.aufgabe_speichern({.titel = "Neu", .formular = "f"}), "new task of a form");
  abgelehnt(getrennt.aufgabe_speichern({.id = aufgabe, .titel = "Absage"}), "changed task");
  abgelehnt(getrennt.aufgabe_ablegen(aufgabe, "ordner"), "moved task");
  abgelehnt(getrennt.aufgabe_entfernen(aufgabe), "deleted task");
  if (!ist_eigene_kennung("n", notiz)) {
    abgelehnt(getrennt.notiz_speichern({.titel = "Neu", .text = "x"}, this->jetzt), "new note");
    abgelehnt(getrennt.notiz_speichern({.id = notiz, .titel = "Liste", .text = "Milch"}, this->jetzt),
              "changed note");
    abgelehnt(getrennt.notiz_ablegen(notiz, "ordner"), "moved note");
    abgelehnt(getrennt.notiz_entfernen(notiz), "deleted note");
  }
  EXPECT_EQ(base::to_json(OK(getrennt.verlust())), vorher);
  EXPECT_EQ(OK(aufgabe_lesen(getrennt.store(), anna, aufgabe))->title, "Angebot");

  // What the user keeps on this computer alone needs no connection.
  EXPECT_EQ(OK(getrennt.notiz_speichern({.id = hier, .titel = "Geheimer", .text = "x"}, this->jetzt)), hier);
  EXPECT_TRUE(OK(getrennt.notiz_entfernen(hier)).weg);
}

TYPED_TEST(KernAblage, SetsRulesAndTheAutomaticReply) {
  OK(sync_now(this->api, this->jetzt));
  const std::string papierkorb = this->ordner(tamrek_core::FolderRole::trash);
  const auto werbung_weg = [&](const char* name) {
    OK(this->postfach().regel_anlegen({name, "werbung@kunde.example", papierkorb}));
    return OK(this->postfach().regeln());
  };
  werbung_weg("Werbung");
  auto regeln = werbung_weg("Noch einmal");
  ASSERT_THAT(regeln, SizeIs(1));
  EXPECT_EQ(regeln[0].ziel, papierkorb);

  // One that is there already may hold for some of their mail only.
  this->box.rules[0].about = "Rabatt";
  ASSERT_THAT(werbung_weg("Alles"), SizeIs(2));
  std::erase_if(this->box.rules, [](const server::Rule& regel) { return regel.about.empty(); });
  this->box.rules[0].about = "";
  this->box.rules[0].but_not_about = "Rechnung";
  ASSERT_THAT(regeln = werbung_weg("Alles"), SizeIs(2));
  for (const auto& jede : regeln) OK(this->postfach().regel_loeschen(jede.id));
  EXPECT_THAT(OK(this->postfach().regeln()), IsEmpty());

  // The last word on where their mail goes holds, whatever was said before. What others have set up stays.
  werbung_weg("Werbung");
  this->box.rules.push_back(this->box.rules[0]);
  this->box.rules.back().id = "rechnungen";
  this->box.rules.back().about = "Rechnung";
  const std::string spam = this->ordner(tamrek_core::FolderRole::junk);
  OK(this->postfach().regel_anlegen({"Doch zum Spam", "Werbung@kunde.example", spam}));
  ASSERT_THAT(regeln = OK(this->postfach().regeln()), SizeIs(2));
  EXPECT_THAT(regeln, testing::Contains(testing::Field(&tamrek_core::Regel::ziel, spam)));
  ASSERT_THAT(regeln = werbung_weg("Nun doch"), SizeIs(2));
  EXPECT_THAT(regeln, testing::Each(testing::Field(&tamrek_core::Regel::ziel, papierkorb)));

  // A rule for several senders stays for the others.
  this->box.rules[0].from = {"presse@kunde.example", "werbung@kunde.example"};
  this->box.rules[0].about = "";
  this->box.rules.resize(1);
  OK(this->postfach().regel_anlegen({"Zum Spam", "werbung@kunde.example", spam}));
  this->box.deliver("werbung@kunde.example", "Rabatt", "Text");
  this->box.deliver("presse@kunde.example", "Neues", "Text");
  EXPECT_EQ(this->box.items("junkemail").at(0).title(), "Rabatt");
  EXPECT_EQ(this->box.items("deleteditems").at(0).title(), "Neues");

  const AbwesenheitDto urlaub{.stand = "geplant",
                              .vonMs = this->jetzt + tag,
                              .bisMs = this->jetzt + 2 * tag,
                              .innen = "Bin weg.",
                              .aussen = "Bin nicht da.",
                              .aussenkreis = "alle"};
  OK(this->postfach().abwesenheit_setzen(urlaub));
  EXPECT_EQ(base::to_json(OK(this->postfach().abwesenheit())), base::to_json(urlaub));
  const std::pair<AbwesenheitDto, const char*> abgelehnt[] = {
      {{.stand = "An", .aussenkreis = "alle"}, "„An“ ist kein Stand des Abwesenheits-Assistenten."},
      {{.stand = "aus", .aussenkreis = "keine"}, "„keine“ ist kein Kreis fuer die Antwort nach draussen."},
      {{.stand = "an", .innen = "  ", .aussenkreis = "alle"},
       "Ohne Text verschickt der Assistent leere Antworten. Schreib wenigstens einen Satz."}};
  for (const auto& [einstellung, text] : abgelehnt)
    EXPECT_EQ(this->postfach().abwesenheit_setzen(einstellung).error().text(), text);
}

}  // namespace
}  // namespace tamrek_app
