// The tools that sort: folders of every kind, what moves between them, conversations and invitations.
#include "app/abgleich.h"
#include "werkzeuge/pruefstand.h"

namespace tamrek::werkzeuge {
namespace {

using testing::ElementsAre;

struct Ablage : Werkzeuge {
  std::vector<std::string> namen(const Json& liste, const char* feld = "name") {
    std::vector<std::string> namen;
    for (size_t i = 0; i < liste.size(); ++i) namen.push_back(liste.at(i)[feld].text_or());
    return namen;
  }
};

TEST_F(Ablage, OfContactsTasksAndNotesIsKeptInFolders) {
  OK(postfach().sync_zubehoer(now_ms()));
  const Json mappe = rufen("aufgaben.ordner_anlegen", {{"name", "Abnahme"}})["ordner"]["id"];
  const Json aufgabe = rufen("aufgaben.speichern", {{"titel", "Prüfbuch"}})["kennung"];
  const Json verschoben = rufen("aufgaben.verschieben", {{"kennung", aufgabe}, {"ordner", mappe}})["kennung"];
  EXPECT_EQ(rufen("aufgaben.liste")["aufgaben"].at(0)["kennung"], verschoben);
  EXPECT_THAT(namen(rufen("aufgaben.ordner")["ordner"]), testing::Contains("Abnahme"));
  const auto voll = versuchen("aufgaben.ordner_entfernen", Json::object({{"kennung", mappe}}));
  ASSERT_FALSE(voll) << "it is not empty";
  EXPECT_FALSE(voll.error().unklar) << voll.error().text;
  rufen("aufgaben.entfernen", {{"kennung", verschoben}});
  rufen("aufgaben.ordner_entfernen", {{"kennung", mappe}});
  EXPECT_THAT(namen(rufen("aufgaben.ordner")["ordner"]), testing::Not(testing::Contains("Abnahme")));

  const Json fach = rufen("notizen.ordner_anlegen", {{"name", "Ideen"}})["ordner"]["id"];
  const Json notiz = rufen("notizen.speichern", {{"titel", "Kran"}, {"text", "Blau?"}})["kennung"];
  const Json abgelegt = rufen("notizen.verschieben", {{"kennung", notiz}, {"ordner", fach}})["kennung"];
  EXPECT_EQ(rufen("notizen.suchen", {{"frage", "Kran"}})["notizen"].at(0)["ordner"], fach);
  rufen("notizen.entfernen", {{"kennung", abgelegt}});
  EXPECT_EQ(rufen("notizen.suchen")["notizen"].size(), 0u);
  rufen("notizen.ordner_entfernen", {{"kennung", fach}});

  box.create_folder("Kunden", "contacts", "IPF.Contact");
  OK(postfach().sync_zubehoer(now_ms()));
  const Json ordner = rufen("kontakte.ordner")["ordner"];
  Json kunden;
  for (size_t i = 0; i < ordner.size(); ++i)
    if (ordner.at(i)["name"] == Json("Kunden")) kunden = ordner.at(i)["id"];
  const Json kontakt = rufen("kontakte.speichern", {{"name", "Bernd Huber"}})["kennung"];
  rufen("kontakte.verschieben", {{"kennung", kontakt}, {"ordner", kunden}});
  EXPECT_THAT(namen(rufen("kontakte.liste", {{"ordner", kunden}})["kontakte"]), ElementsAre("Bernd Huber"));
}

// Whoever ticks a task off says nothing of its name, and a name said again from memory is often shorter.
TEST_F(Ablage, OfAnEntryChangesOnlyWhatIsNamed) {
  const auto eintrag = [&](const std::string& bereich, const Json& kennung) {
    return rufen(bereich + ".lesen", {{"kennung", kennung}})["eintrag"];
  };
  const Json aufgabe =
      rufen("aufgaben.speichern", {{"titel", "Drucker bestellen"}, {"faelligMs", "2031-05-04"}})["kennung"];
  const Json faellig = eintrag("aufgaben", aufgabe)["due_at"];
  rufen("aufgaben.speichern", {{"kennung", aufgabe}, {"erledigt", true}});
  EXPECT_EQ(eintrag("aufgaben", aufgabe)["title"], Json("Drucker bestellen"));
  EXPECT_EQ(eintrag("aufgaben", aufgabe)["due_at"], faellig);
  EXPECT_EQ(eintrag("aufgaben", aufgabe)["completed"], Json(true));

  const Json notiz =
      rufen("notizen.speichern", {{"titel", "Einkauf am Montag"}, {"text", "Brot"}})["kennung"];
  rufen("notizen.speichern", {{"kennung", notiz}, {"text", "Milch"}, {"ergaenzen", true}});
  rufen("notizen.speichern", {{"kennung", notiz}, {"titel", "Einkauf am Dienstag"}});
  EXPECT_EQ(eintrag("notizen", notiz)["title"], Json("Einkauf am Dienstag"));
  EXPECT_EQ(eintrag("notizen", notiz)["body"], Json("Brot\nMilch"));

  const Json kontakt =
      rufen("kontakte.speichern", {{"name", "Petra Huber"}, {"adressen", "petra@kunde.example"}})["kennung"];
  rufen("kontakte.speichern", {{"kennung", kontakt}, {"firma", "Kranbau"}});
  EXPECT_EQ(eintrag("kontakte", kontakt)["display_name"], Json("Petra Huber"));
  EXPECT_EQ(eintrag("kontakte", kontakt)["emails"], Json::list({"petra@kunde.example"}));

  // A model sees the words of a note alone. The table around them stays.
  box.change(notiz.text_or(), [&](server::Item& item) {
    box.set_content(item, [](server::Content& inhalt) {
      inhalt.html = "<p>Kran</p><table><tr><td>32 t</td></tr></table>";
    });
  });
  OK(postfach().sync_zubehoer(now_ms()));
  rufen("notizen.speichern", {{"kennung", notiz}, {"text", "Hafenkran\n32 t"}});
  {
    const auto sperre = site.lock();
    EXPECT_EQ(box.content(*box.item(notiz.text_or()))->html,
              "<p>Hafenkran</p><table><tr><td>32 t</td></tr></table>");
  }

  const auto anschrift = [&](std::vector<Json::Member> neue) {
    rufen("kontakte.speichern", {{"kennung", kontakt}, {"anschrift", Json::object(std::move(neue))}});
    const auto sperre = site.lock();
    auto alle = box.item(kontakt.text_or())->as<server::Contact>()->addresses;
    return alle["Business"]["Street"] + " " + alle["Business"]["PostalCode"] + ", " + alle["Home"]["Street"] +
           " " + alle["Home"]["PostalCode"];
  };
  EXPECT_EQ(anschrift({{"strasse", "Kai 1"}, {"plz", "20095"}}), "Kai 1 20095,  ");
  EXPECT_EQ(anschrift({{"strasse", "Kai 2"}}), "Kai 2 20095,  ");
  EXPECT_EQ(anschrift({{"art", "privat"}, {"strasse", "Weg 1"}}), "Kai 2 20095, Weg 1 ")
      << "another one, which takes nothing from the first";

  for (const char* neues : {"aufgaben.speichern", "notizen.speichern", "kontakte.speichern"})
    EXPECT_FALSE(passend(finden(neues)->argumente, Json::object())) << neues << " needs a name";
}

TEST_F(Ablage, OfMailShowsFoldersConversationsAndWhatWaits) {
  box.deliver("bernd@kunde.example", "Angebot", "Zu teuer.");
  box.deliver("bernd@kunde.example", "AW: Angebot", "Einverstanden.");
  OK(sync_now(api, now_ms()));
  const Json nachrichten = rufen("mail.liste")["nachrichten"];
  EXPECT_THAT(namen(nachrichten, "betreff"), testing::UnorderedElementsAre("Angebot", "AW: Angebot"));
  const Json kennung = nachrichten.at(0)["kennung"];
  EXPECT_GE(rufen("mail.gespraech", {{"kennung", kennung}})["nachrichten"].size(), 1u);
  const Json ordner = rufen("mail.ordner")["ordner"];
  EXPECT_THAT(namen(ordner, "art"), testing::Contains("inbox"));

  rufen("mail.kategorien", {{"kennung", kennung}, {"kategorien", Json::list({"Wichtig"})}});
  EXPECT_TRUE(bald([&] { return rufen("mail.postausgang")["auftraege"].size() == 0; }));
  EXPECT_THAT(box.items("inbox").back().categories, ElementsAre("Wichtig"));
  rufen("mail.entfernen", {{"kennung", kennung}});
  EXPECT_TRUE(bald([&] { return box.count("inbox") == 1; }));
  rufen("mail.entwurf", {{"betreff", "Später"}, {"text", "…"}});
  EXPECT_TRUE(bald([&] { return box.count("drafts") == 1; }));
  EXPECT_EQ(rufen("buero.funktionen")["postfaecher"].at(0)["konto"], Json(postfach::anna));
}

// The small words of a question stand in few letters, and say nothing about any.
TEST_F(Ablage, OfMailIsFoundByWhatTheQuestionNames) {
  for (const char* betreff : {"Kran", "Angebot", "Bericht von gestern"}) {
    box.deliver(server::letter({"holger@kunde.example", "Holger Brandt"}, {{postfach::anna, ""}}, betreff,
                               "Hallo", now_ms()));
    box.deliver("eva@kunde.example", betreff, "Neues von der Baustelle");
  }
  OK(sync_now(api, now_ms()));
  for (const char* frage : {"von Holger Brandt", "holger brandt", "Was ist mit Holger Brandt", "von"})
    EXPECT_EQ(rufen("mail.suchen", {{"frage", frage}})["gesamt"],
              Json(uint64_t{std::string(frage) == "von" ? 4u : 3u}))
        << frage;

  for (const char* stadt : {"Wien", "Rom", "Graz"})
    box.deliver("buchung@kunde.example", "Hotel " + std::string(stadt), "…");
  OK(sync_now(api, now_ms()));
  for (const char* frage : {"hotel wien", "wo ist das hotel in wien"})
    EXPECT_THAT(namen(rufen("mail.suchen", {{"frage", frage}})["treffer"], "betreff"),
                ElementsAre("Hotel Wien"))
        << frage;
}

// "What has come in today?", and "the newest mail about the offer".
TEST_F(Ablage, OfMailNamesWhatCameLast) {
  box.deliver("bernd@kunde.example", "Angebot", "Angebot, Angebot!");
  box.deliver("carla@kunde.example", "Plan",
              "Er passt nicht mehr ganz zum Angebot von gestern, fürchte ich.");
  rufen("mail.entwurf", {{"betreff", "Noch offen"}, {"text", "…"}});
  EXPECT_TRUE(bald([&] { return box.count("drafts") == 1; }));
  OK(sync_now(api, now_ms()));
  EXPECT_THAT(namen(rufen("mail.liste")["nachrichten"], "betreff"), ElementsAre("Plan", "Angebot"));
  EXPECT_THAT(namen(rufen("mail.suchen", {{"frage", "Angebot"}, {"grenze", 1}})["treffer"], "betreff"),
              ElementsAre("Plan"));
}

TEST_F(Ablage, OfAppointmentsAnswersAndCancels) {
  site.add_mailbox("bernd@firma.example", "Bernd");
  tamrek_core::CalendarEvent planung{.titel = "Planung", .teilnehmer = {{postfach::anna, "Anna Berg"}}};
  planung.beginn_ms = (now_ms() / stunde + 48) * stunde;
  planung.ende_ms = planung.beginn_ms + stunde;
  OK(anbieter.backend("bernd@firma.example")->event_create(planung, {"m"}));
  OK(sync_now(api, now_ms()));
  const Json einladung = rufen("mail.liste")["nachrichten"].at(0)["kennung"];
  EXPECT_NE(klage("kalender.einladung_beantworten", {{"kennung", einladung}, {"antwort", "ja"}}), "");
  rufen("kalender.einladung_beantworten", {{"kennung", einladung}, {"antwort", "zusagen"}});
  EXPECT_EQ(site.mailbox("bernd@firma.example")->count("inbox"), 1u);
  EXPECT_EQ(
      rufen("kalender.termine", {{"vonMs", planung.beginn_ms}, {"bisMs", planung.ende_ms}})["termine"].at(
          0)["zusage"],
      Json("zugesagt"));

  const int64_t beginn = planung.beginn_ms + 5 * stunde;
  const Json eigener = rufen("kalender.anlegen", {{"titel", "Begehung"},
                                                  {"beginnMs", beginn},
                                                  {"endeMs", beginn + stunde},
                                                  {"teilnehmer", "bernd@firma.example"}})["kennung"];
  const auto termine = [&] {
    return namen(rufen("kalender.termine", {{"vonMs", beginn}, {"bisMs", beginn + stunde}})["termine"],
                 "titel");
  };
  EXPECT_THAT(termine(), ElementsAre("Begehung"));
  rufen("kalender.absagen", {{"kennung", eigener}});
  EXPECT_THAT(termine(), ElementsAre());
  EXPECT_EQ(site.mailbox("bernd@firma.example")->count("inbox"), 3u) << "invited, then told that it is off";

  // Nobody is told that he called off what others have invited him to.
  const Json seiner =
      rufen("kalender.termine", {{"vonMs", planung.beginn_ms}, {"bisMs", planung.ende_ms}})["termine"].at(0);
  EXPECT_THAT(
      rufen("kalender.speichern", {{"kennung", seiner["kennung"]}, {"ort", "Halle 3"}})["hinweis"].text_or(),
      testing::HasSubstr("nur in diesem Kalender. Bernd hat"));
  Json gefragt = Json::object({{"kennung", seiner["kennung"]}});
  ASSERT_TRUE(vorbereiten({state}, *finden("kalender.absagen"), gefragt));
  ASSERT_TRUE(benennen({state}, *finden("kalender.absagen"), gefragt));
  const std::string frage = frage_text(*finden("kalender.absagen"), gefragt);
  EXPECT_THAT(frage, testing::HasSubstr("löschen. Eingeladen hat Bernd und bekommt keine Absage"));
  const Json entfernt = rufen("kalender.absagen", {{"kennung", seiner["kennung"]}});
  EXPECT_EQ(entfernt["abgesagt"], Json(false));
  EXPECT_THAT(entfernt["hinweis"].text_or(),
              testing::HasSubstr("nicht mehr. Bernd hat den Termin angesetzt"));
  EXPECT_EQ(site.mailbox("bernd@firma.example")->count("inbox"), 3u);
}

// It says so in the window, too, until they know.
TEST_F(Ablage, OfMeetingsSaysWhatTheServerDoesntTellTheGuests) {
  const int64_t beginn = (now_ms() / stunde + 48) * stunde;
  const Json termin = rufen("kalender.anlegen", {{"titel", "Begehung"},
                                                 {"beginnMs", beginn},
                                                 {"endeMs", beginn + stunde},
                                                 {"teilnehmer", "eva@fremd.example"}})["kennung"];
  const auto verlegen = [&] {
    return rufen("kalender.speichern", {{"kennung", termin}, {"ort", "Halle 3"}})["hinweis"];
  };
  box.full = true;
  const Json hinweis = verlegen();
  EXPECT_THAT(hinweis.text_or(), testing::StartsWith("„Begehung“ ist geändert, aber die Teilnehmer wissen "));
  EXPECT_EQ(state.hinweise->text(), hinweis.text_or());
  box.full = false;
  EXPECT_TRUE(verlegen().is_null());
  EXPECT_EQ(state.hinweise->text(), std::nullopt);
  EXPECT_EQ(site.sent().size(), 2u);

  box.full = true;
  const Json weg = rufen("kalender.absagen", {{"kennung", termin}});
  EXPECT_EQ(weg["abgesagt"], Json(false));
  EXPECT_EQ(state.hinweise->text(), weg["hinweis"].text_or());
  EXPECT_THAT(weg["hinweis"].text_or(), testing::HasSubstr("bekommen keine Absage mehr. Dein Postfach"));
}

template <class Anbieter>
struct Leute : WerkzeugeBei<Anbieter> {};
TYPED_TEST_SUITE(Leute, tamrek_app::AlleAnbieter, tamrek_app::Namen);

// A colleague may be called like a customer.
TYPED_TEST(Leute, AreToldWithTheirAddresses) {
  server::Item mail{.subject = "Vorgespräch"};
  mail.data =
      server::Mail{.from = {"c.winter@kunde.example", "Carla Winter"}, .to = {{postfach::anna, "Anna Berg"}}};
  this->box.deliver(std::move(mail));
  tamrek_core::CalendarEvent gespraech{.titel = "Vorgespräch",
                                       .teilnehmer = {{"c.winter@kunde.example", "Carla Winter"}}};
  gespraech.beginn_ms = (now_ms() / stunde + 48) * stunde;
  gespraech.ende_ms = gespraech.beginn_ms + stunde;
  OK(this->anbieter.backend()->event_create(gespraech, {"m"}));
  OK(sync_now(this->api, now_ms()));
  OK(this->postfach().sync_zubehoer(now_ms()));

  const std::string carla = "Carla Winter <c.winter@kunde.example>";
  EXPECT_EQ(this->rufen("mail.liste")["nachrichten"].at(0)["von"], Json(carla));
  EXPECT_EQ(this->rufen("mail.suchen", {{"frage", "Vorgespräch"}})["treffer"].at(0)["von"], Json(carla));
  const Json hier =
      this->rufen("kalender.termine", {{"vonMs", gespraech.beginn_ms}, {"bisMs", gespraech.ende_ms}});
  const Json termin = hier["termine"].at(0);
  const Json dort = this->rufen("kalender.lesen", {{"kennung", termin["kennung"]}})["termin"];
  EXPECT_EQ(termin["teilnehmer"], Json::list({carla}));
  EXPECT_EQ(dort["teilnehmer"], Json::list({carla}));
}

}  // namespace
}  // namespace tamrek::werkzeuge
