#include <gmock/gmock.h>

#include <future>
#include <map>
#include <set>
#include <thread>

#include "anbieter.h"
#include "core/zeit.h"
#include "core/zeitzone.h"

namespace postfach {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

template <class Anbieter>
struct Postfach : testing::Test {
  server::Site site;
  server::Mailbox& box = site.add_mailbox(anna, "Anna Berg");
  Anbieter anbieter{site};
  std::unique_ptr<Backend> backend = anbieter.backend();

  Folder ordner(FolderRole rolle) {
    for (Folder& jeder : OK(backend->folders()))
      if (jeder.role == rolle) return jeder;
    throw std::runtime_error("no such folder");
  }
  Message holen(const ItemId& id) { return std::get<Message>(OK(backend->fetch({id})).at(0)); }
  MutationResult tun(Mutation auftrag) { return OK(backend->apply({std::move(auftrag)})).at(0); }

  // Follows the feed to its end, as the sync engine does: what lies in the folder, and the state.
  struct Stand {
    std::map<ItemId, std::string> betreffe;
    std::optional<std::string> zustand;
    bool neu = false;
  };
  void abgleichen(const FolderId& ordner, Stand& stand) {
    for (bool weiter = true, erste = true; weiter; erste = false) {
      const ChangeBatch seite = OK(backend->sync(ordner, {.since = {}, .state = stand.zustand}));
      if (erste) stand.neu = seite.reset;
      if (seite.reset) stand.betreffe.clear();
      std::vector<ItemId> ids;
      for (const Change& aenderung : seite.changes) {
        if (aenderung.art == Change::Art::remove)
          stand.betreffe.erase(aenderung.id);
        else
          ids.push_back(aenderung.id);
      }
      for (const Item& mail : OK(backend->fetch(ids)))
        stand.betreffe[*item_id(mail)] = std::get<Message>(mail).subject;
      stand.zustand = seite.state;
      weiter = seite.more;
    }
  }
};

using AlleAnbieter = testing::Types<Exchange, Graph>;
struct Namen {
  template <class Anbieter>
  static std::string GetName(int) {
    return std::is_same_v<Anbieter, Graph> ? "Graph" : "Exchange";
  }
};
TYPED_TEST_SUITE(Postfach, AlleAnbieter, Namen);

std::string brief(std::string_view kennung, std::string_view betreff) {
  return "From: anna@firma.example\r\nTo: bernd@kunde.example\r\nBcc: still@kunde.example\r\nSubject: " +
         std::string(betreff) + "\r\nDate: Thu, 01 Jan 1970 00:00:00 +0000\r\nMessage-ID: <" +
         std::string(kennung) +
         "@tamrek>\r\nMIME-Version: 1.0\r\nContent-Type: text/plain; charset=utf-8\r\n"
         "Content-Transfer-Encoding: 8bit\r\n\r\nGrüße\r\n";
}

TYPED_TEST(Postfach, FollowsAllChangesOfAFolder) {
  const FolderId eingang = this->ordner(FolderRole::inbox).id;
  std::vector<ItemId> ids;
  for (int i = 0; i < 25; ++i)
    ids.push_back(this->box.deliver("bernd@kunde.example", "Nr. " + std::to_string(i), "Text"));
  typename TestFixture::Stand stand;
  this->abgleichen(eingang, stand);
  EXPECT_TRUE(stand.neu);
  EXPECT_THAT(stand.betreffe, SizeIs(25));

  EXPECT_TRUE(this->tun(Delete{ids[0]}).ok);
  this->box.change(ids[1], [](server::Item& mail) { mail.subject = "Anders"; });
  this->box.deliver("bernd@kunde.example", "Neu", "Text");
  this->abgleichen(eingang, stand);
  EXPECT_FALSE(stand.neu);
  EXPECT_THAT(stand.betreffe, SizeIs(25));
  std::set<std::string> betreffe;
  for (const auto& [id, betreff] : stand.betreffe) betreffe.insert(betreff);
  EXPECT_TRUE(betreffe.contains("Anders") && betreffe.contains("Neu"));
  EXPECT_FALSE(betreffe.contains("Nr. 0") || betreffe.contains("Nr. 1"));

  // The server has forgotten where we were.
  ++this->box.epoch;
  this->abgleichen(eingang, stand);
  EXPECT_TRUE(stand.neu);
  EXPECT_THAT(stand.betreffe, SizeIs(25));
}

TYPED_TEST(Postfach, GivesBackAMessageWithItsAttachmentAndPictureWhole) {
  server::Item mail =
      server::letter({"bernd@kunde.example", "Bernd"}, {{anna, "Anna Berg"}}, "Angebot", "", 1714550400000);
  server::Content inhalt;
  inhalt.html = "<p>Anbei<img src=\"cid:logo\"></p>";
  const auto datei = [](std::string bytes) { return std::make_shared<const std::string>(std::move(bytes)); };
  inhalt.files = {{"Angebot.pdf", "application/pdf", "", datei("%PDF\xFF"), false},
                  {"logo.gif", "image/gif", "logo", datei("GIF89a"), true}};
  mail.content = std::make_shared<const server::Content>(inhalt);
  const ItemId id = this->box.deliver(mail);

  const Message da = this->holen(id);
  EXPECT_EQ(da.account, anna);
  EXPECT_EQ(da.folder, this->ordner(FolderRole::inbox).id);
  EXPECT_EQ(da.from, (Address{"bernd@kunde.example", "Bernd"}));
  EXPECT_THAT(da.to, ElementsAre(Address{anna, "Anna Berg"}));
  EXPECT_EQ(da.received_at, 1714550400000);
  EXPECT_EQ(da.body_html, "<p>Anbei<img src=\"data:image/gif;base64,R0lGODlh\"></p>");
  EXPECT_TRUE(da.has_attachments && !da.is_read && !da.is_flagged);
  ASSERT_THAT(da.attachments, SizeIs(1));
  const AnhangInhalt anhang = OK(this->backend->attachment(id, da.attachments[0].id));
  EXPECT_EQ(anhang.content_type, "application/pdf");
  EXPECT_EQ(anhang.bytes, "%PDF\xFF");
}

TYPED_TEST(Postfach, ChangesMovesAndDeletes) {
  const ItemId id = this->box.deliver("bernd@kunde.example", "Hallo", "Text");
  for (const MutationResult& ergebnis :
       OK(this->backend->apply({MarkRead{id, true}, Flag{id, true}, SetCategories{id, {"Rot", "Grün"}},
                                MarkAnswered{id, tamrek_core::Antwort::geantwortet}})))
    EXPECT_TRUE(ergebnis.ok) << ergebnis.text;
  const Message danach = this->holen(id);
  EXPECT_TRUE(danach.is_read && danach.is_flagged);
  EXPECT_THAT(danach.kategorien, ElementsAre("Rot", "Grün"));
  // A colleague adds one, before the user's own change is here.
  this->tun(SetCategories{id, {"Rot", "Grün", "Bernd"}, {{"Rot", "Grün"}}});
  for (int i = 0; i < 2; ++i) this->tun(SetCategories{id, {"Grün", "Neu"}, {{"Rot", "Grün"}}});
  EXPECT_THAT(this->holen(id).kategorien, UnorderedElementsAre("Grün", "Bernd", "Neu"));
  EXPECT_EQ(this->box.items("inbox").at(0).properties.at("0x1081"), "102");

  const Folder ziel =
      OK(this->backend->folder_create(" Projekte ", this->ordner(FolderRole::inbox).id, {"m"}));
  EXPECT_EQ(ziel.name, "Projekte");
  EXPECT_EQ(ziel.parent, this->ordner(FolderRole::inbox).id);
  const MutationResult verschoben = this->tun(Move{id, ziel.id});
  ASSERT_TRUE(verschoben.new_id) << verschoben.text;
  EXPECT_EQ(this->holen(*verschoben.new_id).folder, ziel.id);
  EXPECT_THAT(OK(this->backend->fetch({id})), SizeIs(verschoben.new_id == id ? 1 : 0));

  // One failure does not stop the others.
  const ItemId weg = this->box.deliver("bernd@kunde.example", "Weg", "Text");
  this->box.remove(this->box.item(weg)->id);
  const auto gemischt = OK(this->backend->apply({MarkRead{weg, false}, MarkRead{*verschoben.new_id, false}}));
  EXPECT_FALSE(gemischt[0].ok || gemischt[0].retry);
  EXPECT_TRUE(gemischt[1].ok) << gemischt[1].text;

  OK(this->backend->folder_create("Innen", ziel.id, {"m"}));
  ASSERT_TRUE(this->backend->folder_empty(ziel.id));
  for (const Folder& ordner : OK(this->backend->folders())) {
    EXPECT_NE(ordner.parent, ziel.id) << ordner.name;
    if (ordner.id == ziel.id) {
      EXPECT_EQ(ordner.total, 0);
    }
  }
}

// Whoever asked for a receipt would learn that his mail was looked at, and when.
TYPED_TEST(Postfach, ReadingTellsNobody) {
  server::Item mail =
      server::letter({"dieb@boese.example", "Dieb"}, {{anna, "Anna Berg"}}, "Hallo", "", 1000);
  mail.as<server::Mail>()->receipt = true;
  const ItemId id = this->box.deliver(mail);
  EXPECT_TRUE(this->tun(MarkRead{id, true}).ok);
  EXPECT_TRUE(this->holen(id).is_read);
  EXPECT_THAT(this->site.sent(), IsEmpty());
}

TYPED_TEST(Postfach, SendsExactlyOnceWhenAnswersGetLost) {
  using Kind = server::Fault::Kind;
  const Send auftrag{"qd-1", brief("qd-1", "Angebot")};
  for (const server::Fault& stoerung :
       {server::Fault{.kind = Kind::refuse, .match = TypeParam::sendet, .body = "", .duration = {}},
        server::Fault{.kind = Kind::hang_up, .match = TypeParam::sendet, .body = "", .duration = {}},
        server::Fault{.kind = Kind::lose, .match = TypeParam::sendet, .body = "", .duration = {}}}) {
    EXPECT_THAT(this->site.sent(), IsEmpty());
    this->anbieter.http.fault(stoerung);
    const MutationResult ergebnis = this->tun(auftrag);
    EXPECT_TRUE(!ergebnis.ok && ergebnis.retry);
  }
  this->backend = this->anbieter.backend();  // the program was closed in between
  EXPECT_TRUE(this->tun(auftrag).ok);
  EXPECT_TRUE(this->tun(auftrag).ok);
  ASSERT_THAT(this->site.sent(), SizeIs(1));
  EXPECT_THAT(this->site.sent()[0].recipients,
              UnorderedElementsAre("bernd@kunde.example", "still@kunde.example"));
  EXPECT_EQ(this->box.count("sentitems"), 1);
  EXPECT_EQ(this->box.count("drafts"), 0);
}

// The program ended while the server took its time, and the server gets to it all the same.
TYPED_TEST(Postfach, SendsOnceWhatASlowServerSendsLater) {
  const Send auftrag{"qd-1", brief("qd-1", "Angebot")};
  this->anbieter.http.fault({.kind = server::Fault::Kind::delay,
                             .match = TypeParam::sendet,
                             .duration = std::chrono::milliseconds(1500)});
  const auto danach = this->anbieter.backend();
  auto langsam = std::async(std::launch::async, [&] { return this->tun(auftrag).ok; });
  const auto sendet = [](const server::LogEntry& e) { return e.operation.contains(TypeParam::sendet); };
  while (std::ranges::none_of(this->anbieter.http.log(), sendet)) std::this_thread::yield();
  EXPECT_TRUE(OK(danach->apply({auftrag})).at(0).ok);
  EXPECT_TRUE(langsam.get());
  EXPECT_THAT(this->site.sent(), SizeIs(1));
  EXPECT_EQ(this->box.count("drafts"), 0);
}

// Another device files the draft in the moment before it is sent.
TYPED_TEST(Postfach, ADraftThatHasMovedIsSentFromThere) {
  const Send auftrag{"qd-1", brief("qd-1", "Angebot")};
  const server::Id archiv = this->box.create_folder("Archiv");
  this->anbieter.http.fault({.kind = server::Fault::Kind::delay,
                             .match = TypeParam::sendet,
                             .duration = std::chrono::milliseconds(1500)});
  auto erster = std::async(std::launch::async, [&] { return this->tun(auftrag); });
  const auto sendet = [](const server::LogEntry& e) { return e.operation.contains(TypeParam::sendet); };
  while (std::ranges::none_of(this->anbieter.http.log(), sendet)) std::this_thread::yield();
  {
    const auto entwurf = this->box.items("drafts").front().id;
    const auto guard = this->site.lock();
    this->box.move(entwurf, archiv);
  }
  const MutationResult erst = erster.get();  // where its id is another one by now, the next attempt finds it
  EXPECT_TRUE(erst.ok || erst.retry) << erst.text;
  EXPECT_TRUE(this->tun(auftrag).ok);
  EXPECT_THAT(this->site.sent(), SizeIs(1));
}

// The answers got lost, and until the program asks again another device, a rule or another program has filed
// or sent what it made.
TYPED_TEST(Postfach, FindsWhatAnEarlierAttemptMadeWhereverItIsByNow) {
  const auto verlegen = [&](const char* von, std::string_view nach, bool entwurf) {
    for (const server::Item& mail : this->box.items(von)) {
      const auto guard = this->site.lock();
      this->box.move(mail.id, this->box.folder(nach)->id).template as<server::Mail>()->draft = entwurf;
    }
  };
  const std::string archiv = this->box.text('F', this->box.create_folder("Archiv"));
  const Send brief_an_bernd{"qd-1", brief("qd-1", "Angebot")};
  const SaveDraft abgelegter{"qd-entwurf-2", brief("qd-entwurf-2", "Später")};
  const SaveDraft gesendeter{"qd-entwurf-3", brief("qd-entwurf-3", "Gleich")};
  const auto verlieren = [&](const Mutation& auftrag, const char* anfrage) {
    this->anbieter.http.fault({.kind = server::Fault::Kind::lose, .match = anfrage});
    EXPECT_FALSE(this->tun(auftrag).ok);
  };
  verlieren(brief_an_bernd, TypeParam::sendet);
  verlegen("sentitems", "deleteditems", false);
  verlieren(abgelegter, TypeParam::legt_an);
  verlegen("drafts", archiv, true);
  verlieren(gesendeter, TypeParam::legt_an);
  verlegen("drafts", "sentitems", false);

  this->backend = this->anbieter.backend();
  EXPECT_TRUE(this->tun(brief_an_bernd).ok);
  EXPECT_THAT(this->site.sent(), SizeIs(1));
  EXPECT_EQ(this->holen(this->tun(abgelegter).new_id.value_or("")).subject, "Später");
  const MutationResult ergebnis = this->tun(gesendeter);  // a newer version of it replaces no sent mail
  EXPECT_TRUE(ergebnis.ok && !ergebnis.new_id) << ergebnis.text;
  EXPECT_EQ(this->box.count("drafts"), 0);
}

// A hotel's wireless network or a proxy answers in the server's place.
TYPED_TEST(Postfach, AStrangersWebPageIsNoAnswer) {
  const Send auftrag{"qd-1", brief("qd-1", "Angebot")};
  for (const int status : {200, 302, 403, 502})
    for (const char* anfrage : {"", TypeParam::sendet}) {
      this->anbieter.http.fault({.kind = server::Fault::Kind::substitute,
                                 .match = anfrage,
                                 .status = status,
                                 .body = "<!DOCTYPE html><html><body>Bitte anmelden</body></html>"});
      const MutationResult ergebnis = this->tun(auftrag);
      EXPECT_FALSE(ergebnis.ok);
      EXPECT_TRUE(ergebnis.error && ergebnis.error->unbeantwortet()) << status << ergebnis.text;
    }
  EXPECT_TRUE(this->tun(auftrag).ok);
  EXPECT_THAT(this->site.sent(), SizeIs(1));
}

TYPED_TEST(Postfach, SavesADraftOnce) {
  const SaveDraft auftrag{"qd-entwurf-1", brief("qd-entwurf-1", "Später")};
  const MutationResult abgelegt = this->tun(auftrag);
  ASSERT_TRUE(abgelegt.new_id) << abgelegt.text;
  EXPECT_TRUE(this->tun(auftrag).ok);
  EXPECT_EQ(this->box.count("drafts"), 1);
  const Message entwurf = this->holen(*abgelegt.new_id);
  EXPECT_EQ(entwurf.subject, "Später");
  EXPECT_EQ(entwurf.folder, this->ordner(FolderRole::drafts).id);
}

TYPED_TEST(Postfach, KeepsAppointmentsAndAnswersInvitations) {
  this->site.add_mailbox("bernd@firma.example", "Bernd");
  const auto bernd = this->anbieter.backend("bernd@firma.example");
  CalendarEvent termin;
  termin.titel = "Planung";
  termin.beginn_ms = *zeit::zeit_aus_iso("2030-05-06T08:00:00Z");
  termin.ende_ms = termin.beginn_ms + 3'600'000;
  termin.ort = "Raum 1";
  termin.nachricht = "Bitte vorbereiten";
  termin.teilnehmer = {{anna, "Anna Berg"}};
  termin.wiederholung = "FREQ=WEEKLY;BYDAY=MO;COUNT=3";
  termin.id = OK(bernd->event_create(termin, {"m"}));

  const auto gespeichert = OK(bernd->event_by_id(termin.id));
  ASSERT_TRUE(gespeichert);
  EXPECT_EQ(gespeichert->titel, "Planung");
  EXPECT_EQ(gespeichert->beginn_ms, termin.beginn_ms);
  EXPECT_EQ(gespeichert->ort, "Raum 1");
  EXPECT_EQ(gespeichert->nachricht, "Bitte vorbereiten");
  EXPECT_EQ(gespeichert->wiederholung, termin.wiederholung);
  EXPECT_THAT(gespeichert->teilnehmer, ElementsAre(Address{anna, "Anna Berg"}));

  const int64_t woche = 7 * 86'400'000ll;
  const Terminliste liste = OK(bernd->events(termin.beginn_ms - woche, termin.beginn_ms + 9 * woche));
  EXPECT_THAT(liste.klagen, IsEmpty());
  ASSERT_THAT(liste.termine, SizeIs(3));
  EXPECT_EQ(liste.termine[2].beginn_ms, termin.beginn_ms + 2 * woche);

  typename TestFixture::Stand eingang;
  this->abgleichen(this->ordner(FolderRole::inbox).id, eingang);
  ASSERT_THAT(eingang.betreffe, SizeIs(1));
  const ItemId einladung = eingang.betreffe.begin()->first;
  const auto anlass = [&] { return std::get<AnlassTermin>(*this->holen(einladung).anlass); };
  EXPECT_EQ(anlass(), (AnlassTermin{termin.beginn_ms, termin.ende_ms, "Raum 1", Einladungsart::anfrage,
                                    Zusage::offen}));
  const auto beantwortet =
      this->backend->einladung_beantworten(einladung, Einladungsantwort::zusagen, "Gern", true);
  ASSERT_TRUE(beantwortet) << beantwortet.error().text();

  ASSERT_TRUE(bernd->event_delete(termin.id));
  EXPECT_FALSE(OK(bernd->event_by_id(termin.id)));
}

// The answer gets lost on the way, or the program ends before it comes: another one saves it again.
TYPED_TEST(Postfach, MakesNothingASecondTimeWithoutAnAnswer) {
  CalendarEvent termin;
  termin.titel = "Planung";
  termin.beginn_ms = *zeit::zeit_aus_iso("2030-05-06T08:00:00Z");
  termin.ende_ms = termin.beginn_ms + 3'600'000;
  termin.teilnehmer = {{"bernd@kunde.example", {}}};
  const std::pair<const char*, std::function<Result<ItemId>(const Neuanlage&)>> arten[] = {
      {"calendar", [&](const auto& anlage) { return this->backend->event_create(termin, anlage); }},
      {"contacts",
       [&](const auto& anlage) {
         return this->backend->contact_create({.display_name = "Bernd", .phones = {"1"}}, anlage);
       }},
      {"tasks", [&](const auto& anlage) { return this->backend->task_create({.title = "Anrufen"}, anlage); }},
      {"notes", [&](const auto& anlage) { return this->backend->note_create({.title = "Liste"}, anlage); }},
  };
  for (const auto& [ordner, anlegen] : arten) {
    SCOPED_TRACE(ordner);
    this->anbieter.http.fault({.kind = server::Fault::Kind::lose, .match = TypeParam::legt_an});
    EXPECT_FALSE(anlegen({"eins"}));
    this->backend = this->anbieter.backend();
    const ItemId id = OK(anlegen({"eins", true}));
    ASSERT_EQ(this->box.count(ordner), 1);
    EXPECT_TRUE(this->box.item(std::string_view(id)));
    // One that never got there is made by the repetition, and another one like it is meant as such.
    OK(anlegen({"zwei", true}));
    OK(anlegen({"drei"}));
    EXPECT_EQ(this->box.count(ordner), 3);
  }
  EXPECT_EQ(this->site.sent().size(), 3);

  // Somebody has deleted the one that got no answer.
  const ItemId weg = this->box.text(this->box.items("calendar")[0]);
  ASSERT_TRUE(this->backend->event_delete(weg));
  EXPECT_NE(OK(arten[0].second({"eins", true})), weg);
  EXPECT_EQ(this->box.count("calendar"), 3);
}

TYPED_TEST(Postfach, ChangesOnlyWhatTheUserHasChanged) {
  Task aufgabe{.title = "Anrufen"};
  aufgabe.id = OK(this->backend->task_create(aufgabe, {"m"}));
  this->box.change(aufgabe.id, [](server::Item& dort) {
    dort.subject = "Bernd anrufen";
    dort.as<server::Task>()->status = "InProgress";
  });
  Task frist = aufgabe;
  frist.due_at = *zeit::zeit_aus_iso("2030-05-02T00:00:00Z");
  EXPECT_EQ(OK(this->backend->task_save(frist, aufgabe)).title, "Bernd anrufen");
  EXPECT_EQ(this->box.items("tasks")[0].subject, "Bernd anrufen");
  EXPECT_EQ(this->box.items("tasks")[0].template as<server::Task>()->status, "InProgress");

  Contact kontakt{.display_name = "Bernd", .emails = {"bernd@kunde.example"}, .phones = {"1"}};
  kontakt.id = OK(this->backend->contact_create(kontakt, {"m"}));
  this->box.change(kontakt.id, [](server::Item& dort) {
    auto& da = *dort.as<server::Contact>();
    da.emails["EmailAddress2"] = "b@privat.example";
    da.addresses["Home"]["City"] = "Bonn";
    da.fields["JobTitle"] = "Chef";
  });
  Contact nummer = kontakt;
  nummer.phones.push_back("2");
  const Contact danach = OK(this->backend->contact_save(nummer, kontakt));
  EXPECT_THAT(danach.emails, ElementsAre("bernd@kunde.example", "b@privat.example"));
  const server::Item dort = this->box.items("contacts")[0];
  const auto& da = *dort.as<server::Contact>();
  EXPECT_THAT(da.emails, SizeIs(2));
  EXPECT_THAT(da.phones, SizeIs(2));
  EXPECT_EQ(da.addresses.at("Home").at("City"), "Bonn");
  EXPECT_EQ(da.fields.at("JobTitle"), "Chef");
  EXPECT_EQ(da.fields.at("DisplayName"), "Bernd");
}

TYPED_TEST(Postfach, KeepsWholeDays) {
  CalendarEvent feier;
  feier.titel = "Feier";
  feier.ganztaegig = true;
  feier.beginn_ms = *zeit::zeit_aus_iso("2030-07-01T00:00:00Z");
  feier.ende_ms = feier.beginn_ms + 86'400'000;
  OK(this->backend->event_create(feier, {"m"}));
  const auto termine = OK(this->backend->events(feier.beginn_ms - 86'400'000, feier.ende_ms)).termine;
  ASSERT_THAT(termine, SizeIs(1));
  EXPECT_TRUE(termine[0].ganztaegig);
  EXPECT_EQ(termine[0].beginn_ms, feier.beginn_ms);
  EXPECT_EQ(termine[0].ende_ms, feier.ende_ms);
}

// When clocks are put back, one hour comes twice; in Lord Howe only half an hour does, in Nuuk the one before
// midnight.
TYPED_TEST(Postfach, KeepsBothHoursOfAnAutumnNight) {
  const std::pair<const char*, const char*> umstellungen[] = {
      {"Europe/Berlin", "2026-10-25T01:00:00Z"},
      {"America/New_York", "2026-11-01T06:00:00Z"},
      {"America/Nuuk", "2026-10-25T01:00:00Z"},
      {"Australia/Lord_Howe", "2026-04-04T15:00:00Z"}};
  constexpr int64_t minute = 60'000, woche = 7 * 24 * 60 * minute;
  for (const auto& [zone, umstellung] : umstellungen) {
    SCOPED_TRACE(zone);
    this->anbieter.zeitzone = zone;
    const auto backend = this->anbieter.backend();
    const int64_t dann = *zeit::zeit_aus_iso(umstellung);
    for (const int64_t beginn :
         {dann - 90 * minute, dann - 20 * minute, dann + 10 * minute, dann + 90 * minute}) {
      CalendarEvent termin{.titel = "Schicht", .beginn_ms = beginn, .ende_ms = beginn + 15 * minute};
      termin.id = OK(backend->event_create(termin, {std::to_string(beginn)}));
      auto dort = OK(backend->event_by_id(termin.id)).value();
      EXPECT_EQ(dort.beginn_ms - dann, beginn - dann);
      EXPECT_EQ(dort.ende_ms - dort.beginn_ms, 15 * minute);
      CalendarEvent spaeter = dort;
      spaeter.ende_ms += 40 * minute;
      OK(backend->event_save(spaeter, dort));
      dort = OK(backend->event_by_id(termin.id)).value();
      EXPECT_EQ(dort.beginn_ms - dann, beginn - dann);
      EXPECT_EQ(dort.ende_ms - dort.beginn_ms, 55 * minute);
      ASSERT_TRUE(backend->event_delete(termin.id));
    }
    // A series keeps its wall clock over that night.
    CalendarEvent serie{.titel = "Wache", .beginn_ms = dann - woche, .ende_ms = dann - woche + 30 * minute};
    serie.wiederholung = "FREQ=WEEKLY;COUNT=3";
    serie.id = OK(backend->event_create(serie, {"serie"}));
    const auto termine = OK(backend->events(dann - 2 * woche, dann + 2 * woche)).termine;
    ASSERT_THAT(termine, SizeIs(3));
    const Zeitzone uhr(zone);
    for (const CalendarEvent& einer : termine)
      EXPECT_EQ(uhr.wanduhr(einer.beginn_ms).substr(11), uhr.wanduhr(serie.beginn_ms).substr(11));
    ASSERT_TRUE(backend->event_delete(serie.id));
  }
}

// Monday morning in Berlin is Sunday evening in Los Angeles.
TYPED_TEST(Postfach, ASeriesChangedOnAJourneyKeepsItsDays) {
  constexpr int64_t minute = 60'000, woche = 7 * 24 * 60 * minute;
  CalendarEvent serie{.titel = "Runde", .beginn_ms = *zeit::zeit_aus_iso("2030-03-04T07:45:00Z")};
  serie.ende_ms = serie.beginn_ms + 15 * minute;
  serie.wiederholung = "FREQ=WEEKLY;BYDAY=MO,FR;UNTIL=20300418T235959Z";
  serie.id = OK(this->backend->event_create(serie, {"m"}));
  const auto beginne = [&] {
    std::vector<std::string> alle;
    for (const auto& einer : OK(this->backend->events(serie.beginn_ms, serie.beginn_ms + 8 * woche)).termine)
      alle.push_back(Zeitzone("Europe/Berlin").wanduhr(einer.beginn_ms));
    return alle;
  };
  const auto vorher = beginne();
  ASSERT_THAT(vorher, SizeIs(13));

  this->anbieter.zeitzone = "America/Los_Angeles";
  const auto unterwegs = this->anbieter.backend();
  const CalendarEvent gesehen = OK(unterwegs->event_by_id(serie.id)).value();
  EXPECT_EQ(gesehen.wiederholung, "FREQ=WEEKLY;BYDAY=SU,TH;UNTIL=20300417T235959Z");
  CalendarEvent laenger = gesehen;
  laenger.ende_ms += 15 * minute;
  laenger = OK(unterwegs->event_save(laenger, gesehen));
  EXPECT_EQ(beginne(), vorher);

  // Past midnight there, which moves its days there and none in Berlin.
  CalendarEvent spaeter = laenger;
  spaeter.beginn_ms += 30 * minute;
  spaeter.ende_ms += 30 * minute;
  spaeter.wiederholung = "FREQ=WEEKLY;BYDAY=MO,FR;UNTIL=20300418T235959Z";
  OK(unterwegs->event_save(spaeter, laenger));
  auto danach = vorher;
  for (std::string& wann : danach) wann.replace(11, 5, "09:15");
  EXPECT_EQ(beginne(), danach);
}

TYPED_TEST(Postfach, SaysWhereAnAppointmentOfASeriesCannotGo) {
  constexpr int64_t tag = 86'400'000;
  CalendarEvent serie{.titel = "Runde", .beginn_ms = *zeit::zeit_aus_iso("2030-06-03T07:00:00Z")};
  serie.ende_ms = serie.beginn_ms + tag / 48;
  serie.wiederholung = "FREQ=DAILY;INTERVAL=3;COUNT=3";
  OK(this->backend->event_create(serie, {"m"}));
  const auto termine = OK(this->backend->events(serie.beginn_ms, serie.beginn_ms + 9 * tag)).termine;
  ASSERT_THAT(termine, SizeIs(3));
  for (const int tage : {-3, 3, 4, 2}) {
    CalendarEvent woanders = termine[1];
    woanders.beginn_ms += tage * tag;
    woanders.ende_ms += tage * tag;
    const auto gespeichert = this->backend->event_save(woanders, termine[1]);
    const std::string klage = gespeichert ? "" : gespeichert.error().text();
    EXPECT_EQ(klage.starts_with("Ein Termin einer Serie kann nicht"), tage != 2) << tage << klage;
  }
}

TYPED_TEST(Postfach, KeepsContacts) {
  Contact kontakt;
  kontakt.display_name = "Carla Kant";
  kontakt.emails = {"carla@kunde.example"};
  kontakt.phones = {"0221 1"};
  kontakt.organization = "Kunde GmbH";
  kontakt.address = Anschrift{.art = Anschriftsart::privat,
                              .strasse = "Weg 1",
                              .plz = "50667",
                              .ort = "Köln",
                              .region = "",
                              .land = "Deutschland"};
  kontakt.id = OK(this->backend->contact_create(kontakt, {"m"}));

  auto gelesen = OK(this->backend->contacts()).at(0);
  EXPECT_EQ(gelesen.display_name, kontakt.display_name);
  EXPECT_EQ(gelesen.emails, kontakt.emails);
  EXPECT_EQ(gelesen.phones, kontakt.phones);
  EXPECT_EQ(gelesen.organization, kontakt.organization);
  EXPECT_EQ(gelesen.address, kontakt.address);
  const auto ordner = OK(this->backend->collections(Sammlung::kontakte));
  ASSERT_THAT(ordner, SizeIs(1));
  EXPECT_TRUE(ordner[0].standard);
  EXPECT_EQ(gelesen.collection, ordner[0].id);

  // Right after it was made, so the provider has told nothing about it yet.
  Contact neu = kontakt;
  neu.phones.push_back("0221 2");
  neu.address.reset();
  OK(this->backend->contact_save(neu, kontakt));
  gelesen = OK(this->backend->contacts(ordner[0].id)).at(0);
  EXPECT_THAT(gelesen.phones, UnorderedElementsAre("0221 1", "0221 2"));
  EXPECT_FALSE(gelesen.address);
  ASSERT_TRUE(this->backend->contact_delete(gelesen.id));
  EXPECT_THAT(OK(this->backend->contacts()), IsEmpty());
}

// A contact has an address of each kind, and the user sees the first one.
TYPED_TEST(Postfach, AnAddressTakesNoOthersPlace) {
  using Adressen = std::map<std::string, std::map<std::string, std::string>>;
  const Anschrift weg{.art = Anschriftsart::privat, .strasse = "Weg 1", .ort = "Köln"};
  Anschrift nach = weg, kai = weg;
  nach.strasse = "Weg 2";
  kai.art = Anschriftsart::geschaeftlich;
  const std::map<std::string, std::string> kai_dort{{"Street", "Kai 1"}, {"City", "Bonn"}};
  const struct {
    const char* fall;
    std::optional<Anschrift> gesehen, neu;
    Adressen dort, danach;  // none: refused
  } faelle[] = {
      {"a colleague has added one",
       weg,
       nach,
       {{"Home", {{"Street", "Weg 1"}, {"City", "Köln"}}}, {"Business", kai_dort}},
       {{"Home", {{"Street", "Weg 2"}, {"City", "Köln"}}}, {"Business", kai_dort}}},
      {"… or corrected another part",
       weg,
       nach,
       {{"Home", {{"Street", "Weg 1"}, {"City", "Ulm"}}}},
       {{"Home", {{"Street", "Weg 2"}, {"City", "Ulm"}}}}},
      {"… or deleted it", weg, nach, {}, {{"Home", {{"Street", "Weg 2"}, {"City", "Köln"}}}}},
      {"it goes to a free place",
       weg,
       kai,
       {{"Home", {{"Street", "Weg 1"}, {"City", "Köln"}}}},
       {{"Business", {{"Street", "Weg 1"}, {"City", "Köln"}}}}},
      {"… or where one stands that nobody saw",
       weg,
       kai,
       {{"Home", {{"Street", "Weg 1"}, {"City", "Köln"}}}, {"Business", kai_dort}},
       {}},
      {"there was none, and a colleague has just added one", {}, kai, {{"Business", kai_dort}}, {}},
      {"… the same",
       {},
       weg,
       {{"Home", {{"Street", "Weg 1"}, {"City", "Köln"}}}},
       {{"Home", {{"Street", "Weg 1"}, {"City", "Köln"}}}}},
  };
  for (const auto& [fall, gesehen, neu, dort, danach] : faelle) {
    SCOPED_TRACE(fall);
    Contact vorher{.display_name = fall, .address = gesehen};
    vorher.id = OK(this->backend->contact_create(vorher, {fall}));
    this->box.change(vorher.id, [&](server::Item& item) { item.as<server::Contact>()->addresses = dort; });
    Contact kontakt = vorher;
    kontakt.address = neu;
    const auto gespeichert = this->backend->contact_save(kontakt, vorher);
    EXPECT_EQ(gespeichert.has_value(), !danach.empty());
    Adressen jetzt;
    this->box.change(vorher.id, [&](server::Item& item) { jetzt = item.as<server::Contact>()->addresses; });
    std::erase_if(jetzt, [](const auto& jede) { return jede.second.empty(); });
    EXPECT_EQ(jetzt, danach.empty() ? dort : danach);
  }
}

TYPED_TEST(Postfach, KeepsTasksInFolders) {
  const Sammelordner ordner = OK(this->backend->collection_create(Sammlung::aufgaben, " Haus ", {"m"}));
  EXPECT_EQ(ordner.name, "Haus");
  Task aufgabe;
  aufgabe.title = "Anrufen";
  aufgabe.due_at = *zeit::zeit_aus_iso("2030-05-02T00:00:00Z");
  aufgabe.id = OK(this->backend->task_create(aufgabe, {"m"}));
  aufgabe = OK(this->backend->tasks()).at(0);
  EXPECT_EQ(aufgabe.due_at, *zeit::zeit_aus_iso("2030-05-02T00:00:00Z"));
  EXPECT_FALSE(aufgabe.completed);

  OK(this->backend->task_move(aufgabe, ordner.id, {"m"}));
  aufgabe = OK(this->backend->tasks()).at(0);
  EXPECT_EQ(aufgabe.collection, ordner.id);
  EXPECT_EQ(this->backend->collection_delete(Sammlung::aufgaben, ordner.id).error().text(),
            "Der Ordner ist nicht leer — es liegt noch 1 Aufgabe darin. Raeume ihn erst leer.");
  Task erledigt = aufgabe;
  erledigt.completed = true;
  OK(this->backend->task_save(erledigt, aufgabe));
  EXPECT_TRUE(OK(this->backend->tasks()).at(0).completed);
  ASSERT_TRUE(this->backend->task_delete(aufgabe));
  ASSERT_TRUE(this->backend->collection_delete(Sammlung::aufgaben, ordner.id));
  EXPECT_THAT(OK(this->backend->collections(Sammlung::aufgaben)), SizeIs(1));
}

TYPED_TEST(Postfach, KeepsNotes) {
  Note notiz;
  notiz.title = "Einkauf";
  notiz.body = "Milch <frisch>";
  notiz.id = OK(this->backend->note_create(notiz, {"m"}));
  const auto notizen = OK(this->backend->notes());
  ASSERT_THAT(notizen, SizeIs(1));
  EXPECT_EQ(notizen[0].title, "Einkauf");
  EXPECT_EQ(notizen[0].body, "Milch <frisch>");
  notiz.body = "Brot";
  OK(this->backend->note_save(notiz, notizen[0]));
  EXPECT_EQ(OK(this->backend->notes()).at(0).body, "Brot");
  ASSERT_TRUE(this->backend->note_delete(notiz.id));
  EXPECT_THAT(OK(this->backend->notes()), IsEmpty());
}

TYPED_TEST(Postfach, SetsRulesAndTheAutomaticReply) {
  const FolderId archiv = OK(this->backend->folder_create("Archiv 2", std::nullopt, {"m"})).id;
  ASSERT_TRUE(this->backend->rule_create({"Kunde", "bernd@kunde.example", archiv}, {"m"}));
  const auto regeln = OK(this->backend->rules());
  ASSERT_THAT(regeln, SizeIs(1));
  EXPECT_TRUE(regeln[0].aktiv);
  EXPECT_EQ(regeln[0].name, "Kunde");
  EXPECT_THAT(regeln[0].von, ElementsAre("bernd@kunde.example"));
  EXPECT_EQ(regeln[0].ziel, archiv);
  ASSERT_TRUE(this->backend->rule_delete(regeln[0].id));
  EXPECT_THAT(OK(this->backend->rules()), IsEmpty());

  const Abwesenheit urlaub{.beginn = *zeit::zeit_aus_iso("2030-07-01T06:00:00Z"),
                           .ende = *zeit::zeit_aus_iso("2030-07-15T06:00:00Z"),
                           .innen = "Im Urlaub",
                           .aussen = "Nicht da",
                           .stand = Abwesenheitsstand::geplant,
                           .aussenkreis = Aussenkreis::alle};
  ASSERT_TRUE(this->backend->abwesenheit_setzen(urlaub));
  EXPECT_EQ(OK(this->backend->abwesenheit()), urlaub);
}

}  // namespace
}  // namespace postfach
