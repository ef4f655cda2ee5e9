#include <gmock/gmock.h>

#include "app/dto/ablage.h"
#include "app/postfach.h"
#include "base/unicode.h"
#include "core/zeit.h"
#include "core/zeitzone.h"
#include "kern_hilfen.h"
#include "store/termine.h"

// Appointments that are changed while somebody else changes them, or before an earlier change is through.
namespace tamrek_app {
namespace {

using namespace tamrek_core;
using postfach::anna;

template <class Anbieter>
struct Termine : Kern<Anbieter> {
  TerminEingabe eingabe{.titel = "Runde",
                        .beginnMs = *zeit::zeit_aus_iso("2030-03-26T08:00:00Z"),  // nine o'clock, a Tuesday
                        .endeMs = *zeit::zeit_aus_iso("2030-03-26T09:00:00Z")};
  CalendarEvent dort(const std::string& id) { return OK(this->anbieter.backend()->event_by_id(id)).value(); }
};
TYPED_TEST_SUITE(Termine, AlleAnbieter, Namen);

TYPED_TEST(Termine, ATextThatAnotherDeviceHasWrittenMeanwhileIsKeptBelowTheUsersOwn) {
  auto postfach = this->postfach();
  this->eingabe.nachricht = "Alt";
  const std::string id = OK(postfach.termin_speichern(this->eingabe));
  struct Fall {
    std::string inzwischen;
    std::optional<std::string> neu;
    std::string danach;
  };
  for (const auto& [inzwischen, neu, danach] :
       {Fall{"Code 7", std::nullopt, "Code 7"}, Fall{" Alt\r\n", "Alt und neu", "Alt und neu"},
        Fall{"", "Alt und neu", "Alt und neu"}, Fall{"Code 7", "Alt und neu", "Alt und neu\n\nCode 7"}}) {
    CalendarEvent anderswo = this->dort(id);
    const CalendarEvent vorher = anderswo;
    anderswo.nachricht = inzwischen;
    OK(this->anbieter.backend()->event_save(anderswo, vorher));
    TerminEingabe form = this->eingabe;
    form.id = id;
    form.nachricht = neu;
    form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs, false, std::nullopt, "Alt"};
    for (const char* mal : {"once", "again, since the answer was lost"}) {
      OK(postfach.termin_speichern(form));
      EXPECT_EQ(base::trim(this->dort(id).nachricht.value_or("")), danach) << mal;
    }
  }
}

TYPED_TEST(Termine, ALineMoreLeavesTheLinkOfAnOnlineMeetingAsItIs) {
  constexpr const char* link = "<a href=\"https://besprechung.example/join/4711\">Jetzt teilnehmen</a>";
  CalendarEvent runde{.titel = "Runde", .beginn_ms = this->eingabe.beginnMs, .ende_ms = this->eingabe.endeMs};
  runde.nachricht = "Jetzt teilnehmen";
  runde.html = std::string("<html><body><p>") + link + "</p></body></html>";
  TerminEingabe form = this->eingabe;
  form.id = OK(this->anbieter.backend()->event_create(runde, {"m"}));
  auto postfach = this->postfach();
  const auto offen = OK(postfach.termin_holen(*form.id)).value();
  EXPECT_EQ(offen.nachricht, "Jetzt teilnehmen <https://besprechung.example/join/4711>");
  form.vorher = Terminblick{offen.titel, offen.beginnMs, offen.endeMs, false, std::nullopt, offen.nachricht};
  form.nachricht = *offen.nachricht + "\nKarte mitbringen";
  for (const char* mal : {"once", "again"}) {
    OK(postfach.termin_speichern(form));
    const CalendarEvent danach = this->dort(*form.id);
    EXPECT_TRUE(danach.html.contains(link)) << danach.html;
    EXPECT_EQ(danach.nachricht, form.nachricht) << mal;
  }
}

// The clocks change on the last Sunday of March, and each move is ordered before the one before it is done.
TYPED_TEST(Termine, ASeriesFollowsOneOfItsDatesOnTheWallClock) {
  setenv("TZ", "Europe/Berlin", 1);
  auto postfach = this->postfach();
  this->eingabe.serie = "FREQ=WEEKLY;BYDAY=TU,FR;UNTIL=20300430T235959Z";
  const std::string id = OK(postfach.termin_speichern(this->eingabe));
  const auto um = [](const char* beginn) {
    const int64_t ms = *zeit::zeit_aus_iso(beginn);
    return Terminzeiten{ms, ms + 3'600'000, false};
  };
  const auto wanduhr = [&] { return Zeitzone("Europe/Berlin").wanduhr(this->dort(id).beginn_ms); };
  // A date in April, in summer time.
  OK(postfach.serie_verschieben({id, um("2030-04-02T07:00:00Z"), um("2030-04-02T07:15:00Z")}));
  EXPECT_EQ(wanduhr(), "2030-03-26T09:15:00");
  EXPECT_EQ(this->dort(id).wiederholung, this->eingabe.serie);
  OK(postfach.serie_verschieben({id, um("2030-04-02T07:15:00Z"), um("2030-04-03T07:30:00Z")}));
  EXPECT_EQ(wanduhr(), "2030-03-27T09:30:00");
  EXPECT_EQ(this->dort(id).wiederholung, "FREQ=WEEKLY;BYDAY=WE,SA;UNTIL=20300501T235959Z")
      << "the last date goes along";
}

TYPED_TEST(Termine, ASeriesGoesWhereItWasDraggedHoweverOftenThatIsOrdered) {
  setenv("TZ", "Europe/Berlin", 1);
  auto postfach = this->postfach();
  this->eingabe.serie = "FREQ=WEEKLY;BYDAY=TU";
  const std::string id = OK(postfach.termin_speichern(this->eingabe));
  const auto um = [&](int stunden, int tage = 0) {
    const int64_t ms = this->eingabe.beginnMs + (7 * 24 + stunden + 24 * tage) * int64_t{3'600'000};
    return Terminzeiten{ms, ms + 3'600'000, false};
  };
  const auto wanduhr = [&] { return Zeitzone("Europe/Berlin").wanduhr(this->dort(id).beginn_ms); };
  const auto zweiter = [&] {
    return OK(this->anbieter.backend()->events(um(-9).beginnMs, um(15).beginnMs)).termine.at(0).id;
  };
  const Serienverschiebung spaeter{id, um(-1), um(0), zweiter(), "erste"};  // summer time has begun
  for (const char* mal : {"once", "again", "after a kill"}) {
    OK(this->postfach().serie_verschieben(spaeter));
    EXPECT_EQ(wanduhr(), "2030-03-26T10:00:00") << mal;
  }
  const Serienverschiebung eine_woche{id, um(0), um(0, 7), zweiter(), "zweite"};
  for (int i = 0; i < 2; ++i) OK(postfach.serie_verschieben(eine_woche));
  EXPECT_EQ(wanduhr(), "2030-04-02T10:00:00");
  // Taken back at once. Where the id of a date tells its day, it is that of the date before by now.
  OK(postfach.serie_verschieben({id, um(0, 7), um(0), zweiter(), "zurueck"}));
  EXPECT_EQ(wanduhr(), "2030-03-26T10:00:00");

  // The phone moves it to three in the afternoon. The user still sees it at ten, and drags it to noon.
  const CalendarEvent vorher = this->dort(id);
  CalendarEvent nachmittags = vorher;
  nachmittags.beginn_ms += 5 * 3'600'000;
  nachmittags.ende_ms += 5 * 3'600'000;
  OK(this->anbieter.backend()->event_save(nachmittags, vorher));
  OK(postfach.serie_verschieben({id, um(0), um(2), zweiter(), "dritte"}));
  EXPECT_EQ(wanduhr(), "2030-03-26T12:00:00");
}

// With a date of its own among those that are over, and one that was called off.
TYPED_TEST(Termine, ALaterBeginningLeavesTheDatesThatAreOver) {
  setenv("TZ", "Europe/Berlin", 1);
  constexpr int64_t stunde = 3'600'000, woche = 7 * 24 * stunde;
  auto postfach = this->postfach();
  this->eingabe.beginnMs = *zeit::zeit_aus_iso("2025-05-06T07:00:00Z");  // nine o'clock, a Tuesday
  this->eingabe.endeMs = this->eingabe.beginnMs + stunde;
  this->eingabe.serie = "FREQ=WEEKLY;BYDAY=TU;COUNT=10";
  this->eingabe.teilnehmer = {"bernd@fremd.example"};
  const std::string id = OK(postfach.termin_speichern(this->eingabe));
  const auto wann = [&] {
    std::string alle;
    for (const CalendarEvent& jeder :
         OK(this->anbieter.backend()->events(this->eingabe.beginnMs - woche,
                                             this->eingabe.beginnMs + 20 * woche))
             .termine)
      alle += Zeitzone("Europe/Berlin").wanduhr(jeder.beginn_ms).substr(5, 8) + " ";
    return alle;
  };
  EXPECT_EQ(wann(),
            "05-06T09 05-13T09 05-20T09 05-27T09 06-03T09 06-10T09 06-17T09 06-24T09 07-01T09 07-08T09 ");

  TerminEingabe form = this->eingabe;
  form.id = id;
  form.serie = std::nullopt;
  form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs, false, std::nullopt, std::nullopt};
  form.beginnMs += 7 * woche - 2 * stunde;  // the week after next, at seven
  form.endeMs += 7 * woche - 2 * stunde;
  form.formular = "f";
  this->anbieter.http.fault(
      {.kind = server::Fault::Kind::hang_up,
       .match = std::is_same_v<TypeParam, postfach::Exchange> ? "CreateItem" : "POST /me/events"});
  EXPECT_FALSE(this->postfach().termin_speichern(form));
  this->box.rename(id, "Große Runde");
  EXPECT_FALSE(this->postfach().termin_speichern(form)) << "somebody has changed it since";
  for (const char* mal : {"once", "again", "after a kill"}) {
    const std::string neue = OK(this->postfach().termin_speichern(form));
    EXPECT_NE(neue, id);
    EXPECT_EQ(this->dort(neue).titel, "Große Runde") << "as somebody has called it meanwhile";
    EXPECT_EQ(this->dort(neue).teilnehmer.size(), 1u);
    EXPECT_EQ(wann(),
              "05-06T09 05-13T09 05-20T09 05-27T09 06-03T09 06-10T09 06-17T09 06-24T07 07-01T07 07-08T07 ")
        << mal;
  }
}

// One got another title, one was called off and one moved to the next day. The user sees none of that in the
// form.
TYPED_TEST(Termine, WhatOthersMadeOfSingleDatesStaysWhenTheirSeriesBeginsAnew) {
  setenv("TZ", "Europe/Berlin", 1);
  constexpr int64_t stunde = 3'600'000, tag = 24 * stunde, woche = 7 * tag;
  this->eingabe.beginnMs = *zeit::zeit_aus_iso("2025-05-06T07:00:00Z");  // nine o'clock, a Tuesday
  this->eingabe.endeMs = this->eingabe.beginnMs + stunde;
  this->eingabe.serie = "FREQ=WEEKLY;BYDAY=TU;COUNT=12";
  const std::string id = OK(this->postfach().termin_speichern(this->eingabe));
  const std::map<std::string, std::string> beiwerk = {
      {"sensitivity", "\"private\""}, {"showAs", "\"oof\""},
      {"isReminderOn", "true"},       {"reminderMinutesBeforeStart", "45"},
      {"responseRequested", "false"}, {"allowNewTimeProposals", "false"}};
  this->box.change(id, [&](server::Item& serie) {
    serie.categories = {"Therapie"};
    serie.importance = "High";
    serie.members = beiwerk;
  });
  const auto telefon = this->anbieter.backend();
  const auto termine = [&] {
    return OK(telefon->events(this->eingabe.beginnMs + 7 * woche - tag, this->eingabe.beginnMs + 20 * woche))
        .termine;
  };
  const auto vorher = termine();
  ASSERT_EQ(vorher.size(), 5u);
  CalendarEvent umbenannt = vorher[1], verlegt = vorher[3];
  umbenannt.titel = "Mit Eva";
  OK(telefon->event_save(umbenannt, vorher[1]));
  OK(telefon->event_delete(vorher[2].id));
  verlegt.beginn_ms += tag + 6 * stunde;
  verlegt.ende_ms += tag + 6 * stunde;
  OK(telefon->event_save(verlegt, vorher[3]));

  TerminEingabe form = this->eingabe;
  form.id = id;
  form.serie = std::nullopt;
  form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs, false, std::nullopt, std::nullopt};
  form.beginnMs += 7 * woche - 2 * stunde;
  form.endeMs += 7 * woche - 2 * stunde;
  form.formular = "f";
  for (const char* mal : {"once", "again"}) {
    const std::string neue = OK(this->postfach().termin_speichern(form));
    std::string alle;
    for (const CalendarEvent& jeder : termine())
      alle += Zeitzone("Europe/Berlin").wanduhr(jeder.beginn_ms).substr(5, 8) + " " + jeder.titel + ", ";
    EXPECT_EQ(alle, "06-24T07 Runde, 07-01T07 Mit Eva, 07-16T15 Runde, 07-22T07 Runde, ") << mal;
    const server::Item* serie = this->box.item(neue);
    ASSERT_TRUE(serie);
    EXPECT_THAT(serie->categories, testing::ElementsAre("Therapie"));
    EXPECT_EQ(serie->importance, "High");
    for (const auto& [was, wert] : beiwerk) EXPECT_EQ(serie->members.at(was), wert) << was;
  }
}

// The form sends the whole rule along with another day. Dates that only the new one has were never called
// off.
TYPED_TEST(Termine, ASeriesThatIsMovedHasTheDatesThatSomebodyHasAskedFor) {
  setenv("TZ", "Europe/Berlin", 1);
  constexpr int64_t stunde = 3'600'000, woche = 7 * 24 * stunde;
  const struct {
    const char *beginn, *dort, *hier;  // the first date; the rule by now, and in the form
    size_t danach;
  } faelle[] = {{"2025-05-06T07:00:00Z", "TU;COUNT=12", "TU;COUNT=3", 12},  // most are over: three are left …
                {"2025-05-06T07:00:00Z", "TU;COUNT=10", "TU;COUNT=20", 7 + 20},
                {"2025-05-06T07:00:00Z", "TU;COUNT=10", "TU;COUNT=2", 7 + 2},
                {"2025-05-06T07:00:00Z", "TU;COUNT=10", "TU,TH;COUNT=6", 7 + 6},
                {"2030-05-07T07:00:00Z", "TU;COUNT=12", "TU;COUNT=10", 12},  // … or none
                {"2030-05-07T07:00:00Z", "TU;COUNT=10", "TU;COUNT=20", 20}};
  const auto regel = [](const char* wann) { return std::string("FREQ=WEEKLY;BYDAY=") + wann; };
  for (const auto& [beginn, dort, hier, danach] : faelle) {
    SCOPED_TRACE(std::string(beginn) + " " + hier);
    TerminEingabe form = this->eingabe;
    form.beginnMs = *zeit::zeit_aus_iso(beginn);
    form.endeMs = form.beginnMs + stunde;
    form.serie = regel("TU;COUNT=10");
    form.id = OK(this->postfach().termin_speichern(form));
    const CalendarEvent vorher = this->dort(*form.id);
    CalendarEvent anders = vorher;
    anders.wiederholung = regel(dort);
    OK(this->anbieter.backend()->event_save(anders, vorher));
    const CalendarEvent achter =
        OK(this->anbieter.backend()->events(form.beginnMs + 8 * woche, form.endeMs + 8 * woche))
            .termine.at(0);
    CalendarEvent umbenannt = achter;
    umbenannt.titel = "Mit Eva";
    OK(this->anbieter.backend()->event_save(umbenannt, achter));

    form.vorher =
        Terminblick{form.titel, form.beginnMs, form.endeMs, false, std::nullopt, std::nullopt, form.serie};
    form.beginnMs += 7 * woche;
    form.endeMs += 7 * woche;
    form.serie = regel(hier);
    OK(this->postfach().termin_speichern(form));
    const auto alle = OK(this->anbieter.backend()->events(form.vorher->beginnMs, form.beginnMs + 30 * woche));
    EXPECT_EQ(alle.termine.size(), danach);
    EXPECT_EQ(std::ranges::count(alle.termine, "Mit Eva", &CalendarEvent::titel), 1);
    for (const server::Item& serie : this->box.items("calendar")) this->box.remove(serie.id);
  }
}

// In a shared calendar one may be allowed to add, and to change only what is one's own. Or it is done, and
// the answer says that it isn't.
TYPED_TEST(Termine, ASeriesThatMustNotBeEndedDoesntBeginAnew) {
  constexpr int64_t tag = 24 * int64_t{3'600'000};
  for (const bool getan : {false, true}) {
    SCOPED_TRACE(getan ? "done" : "not done");
    TerminEingabe form = this->eingabe;
    form.beginnMs = *zeit::zeit_aus_iso("2025-05-06T07:00:00Z");
    form.endeMs = form.beginnMs + tag / 24;
    form.serie = "FREQ=DAILY;COUNT=9";
    form.id = OK(this->postfach().termin_speichern(form));
    form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs};
    form.beginnMs += 4 * tag;
    form.endeMs += 4 * tag;
    form.formular = getan ? "f" : "g";
    this->anbieter.http.fault(
        {.kind = getan ? server::Fault::Kind::fail : server::Fault::Kind::refuse,
         .match = std::is_same_v<TypeParam, postfach::Exchange> ? "UpdateItem" : "PATCH ",
         .status = 403,
         .times = -1});
    EXPECT_EQ(this->postfach().termin_speichern(form).has_value(), getan);
    EXPECT_EQ(this->box.count("calendar"), getan ? 2u : 1u);
    this->anbieter.http.clear_faults();
    EXPECT_NE(OK(this->postfach().termin_speichern(form)), form.id) << "once it may";
    EXPECT_EQ(this->box.count("calendar"), 2u);
    for (const server::Item& serie : this->box.items("calendar")) this->box.remove(serie.id);
  }
}

// What the form doesn't show: who needn't come, the room, and the link behind a word of the text.
TYPED_TEST(Termine, ASeriesThatBeginsAnewInvitesEachAsBefore) {
  constexpr int64_t tag = 24 * int64_t{3'600'000};
  this->eingabe.beginnMs = *zeit::zeit_aus_iso("2025-05-06T07:00:00Z");
  this->eingabe.endeMs = this->eingabe.beginnMs + tag / 24;
  this->eingabe.serie = "FREQ=DAILY";
  this->eingabe.teilnehmer = {"bernd@fremd.example", "eva@fremd.example"};
  const std::string id = OK(this->postfach().termin_speichern(this->eingabe));
  this->box.change(id, [&](server::Item& serie) {
    auto& gaeste = serie.as<server::Event>()->attendees;
    gaeste.at(1).kind = "optional";
    gaeste.push_back({{"saal@firma.example", "Saal"}, "resource", "Accept"});
    this->box.set_content(serie, [](server::Content& text) {
      text.html = R"(<p><a href="https://besprechung.example/join/4711">Teilnehmen</a></p>)";
    });
  });

  TerminEingabe form = this->eingabe;
  form.id = id;
  form.serie = std::nullopt;
  form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs, false, std::nullopt, std::nullopt};
  form.beginnMs += 7 * tag;
  form.endeMs += 7 * tag;
  const std::string neue = OK(this->postfach().termin_speichern(form));
  ASSERT_NE(neue, id);
  const server::Item* serie = this->box.item(neue);
  ASSERT_TRUE(serie);
  std::string gaeste;
  for (const auto& gast : serie->as<server::Event>()->attendees)
    gaeste += gast.address.email + " " + gast.kind + ", ";
  EXPECT_EQ(gaeste,
            "bernd@fremd.example required, eva@fremd.example optional, saal@firma.example resource, ");
  EXPECT_TRUE(this->dort(neue).html.contains("https://besprechung.example/join/4711"));

  this->box.change(id, [](server::Item& serie) {
    serie.as<server::Event>()->organizer = {"eva@fremd.example", "Eva"};
    serie.as<server::Event>()->response = "Tentative";
  });
  EXPECT_EQ(this->postfach().termin_speichern(form).error().text(), fremde_serie);
}

// A picture in the text, a file and a mail. Guests get them with their invitation, which comes once.
TYPED_TEST(Termine, ASeriesThatBeginsAnewKeepsItsFiles) {
  constexpr int64_t tag = 24 * int64_t{3'600'000};
  server::Mailbox& eva = this->site.add_mailbox("eva@firma.example", "Eva");
  this->eingabe.beginnMs = *zeit::zeit_aus_iso("2025-05-06T07:00:00Z");
  this->eingabe.endeMs = this->eingabe.beginnMs + tag / 24;
  this->eingabe.serie = "FREQ=DAILY";
  this->eingabe.teilnehmer = {"eva@firma.example"};
  const std::string id = OK(this->postfach().termin_speichern(this->eingabe));
  this->box.change(id, [&](server::Item& serie) {
    this->box.set_content(serie, [](server::Content& inhalt) {
      const auto daten = [](const char* text) { return std::make_shared<const std::string>(text); };
      inhalt.html = "<p>Plan: <img src=\"cid:plan@x\"></p>";
      inhalt.files = {{"plan.png", "image/png", "plan@x", daten("Bild"), true},
                      {"Ablauf.pdf", "application/pdf", "", daten("Ablauf")},
                      {"Anlass", "", "", daten("Subject: Anlass\r\n\r\nHallo"), false, true}};
    });
  });
  const auto dateien = [](server::Mailbox& bei, std::string_view serie) {
    std::string alle;
    for (const server::File& datei : bei.content(*bei.item(serie))->files)
      alle += datei.name + " " + datei.type + " " + datei.content_id + (datei.is_inline ? " im Text " : " ") +
              *datei.data + "\n";
    return alle;
  };
  const auto stehen = [&] { return this->box.count("calendar"); };
  const auto einladungen = [&] {
    return std::ranges::count_if(eva.items("inbox"), [](const server::Item& jede) {
      return jede.as<server::Mail>()->meeting == server::Meeting::request;
    });
  };

  TerminEingabe form = this->eingabe;
  form.id = id;
  form.serie = std::nullopt;
  form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs, false, std::nullopt, std::nullopt};
  form.beginnMs += 7 * tag;
  form.endeMs += 7 * tag;
  form.formular = "f";
  const auto vorher = this->dort(id);

  this->anbieter.http.fault({.about = "Ablauf.pdf", .status = 400});
  EXPECT_FALSE(this->postfach().termin_speichern(form)) << "the provider refuses a file";
  EXPECT_EQ(stehen(), 1u);
  this->anbieter.http.fault({.kind = server::Fault::Kind::lose, .about = "Ablauf.pdf"});
  EXPECT_FALSE(this->postfach().termin_speichern(form)) << "the line is cut";
  EXPECT_EQ(this->dort(id).wiederholung, vorher.wiederholung);
  EXPECT_EQ(einladungen(), 1);

  const std::string neue = OK(this->postfach().termin_speichern(form)), alle = dateien(this->box, neue);
  EXPECT_EQ(alle,
            "plan.png image/png plan@x im Text Bild\nAblauf.pdf application/pdf  Ablauf\n"
            "Anlass.eml message/rfc822  Subject: Anlass\r\n\r\nHallo\n");
  EXPECT_NE(this->dort(id).wiederholung, vorher.wiederholung);
  EXPECT_EQ(stehen(), 2u);
  EXPECT_EQ(einladungen(), 2);
  EXPECT_TRUE(std::ranges::any_of(
      eva.items("calendar"), [&](const server::Item& ihre) { return dateien(eva, eva.text(ihre)) == alle; }));

  this->box.change(neue, [&](server::Item& serie) {
    this->box.set_content(serie, [](server::Content& inhalt) { inhalt.files.pop_back(); });
  });
  const std::string weniger = dateien(this->box, neue);
  EXPECT_EQ(OK(this->postfach().termin_speichern(form)), neue) << "again";
  EXPECT_EQ(dateien(this->box, neue), weniger);
  EXPECT_EQ(stehen(), 2u);
}

using TermineBeiMicrosoft = Termine<postfach::Graph>;

// Microsoft 365 takes the guests of the new series in a request of their own.
TEST_F(TermineBeiMicrosoft, GuestsWhoAreRefusedHoldUpNoSeries) {
  constexpr int64_t woche = 7 * 24 * int64_t{3'600'000};
  TerminEingabe form = eingabe;
  form.serie = "FREQ=WEEKLY;BYDAY=TU;COUNT=9";
  form.teilnehmer = {"otto@fremd.example"};
  form.id = OK(postfach().termin_speichern(form));
  form.serie = std::nullopt;
  form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs};
  form.abDann = true;
  form.beginnMs += 3 * woche, form.endeMs += 3 * woche;
  anbieter.http.fault({.kind = server::Fault::Kind::substitute,
                       .match = "PATCH ",
                       .about = "attendees",
                       .status = 400,
                       .body = R"({"error":{"code":"ErrorInvalidRecipients","message":"Not valid."}})",
                       .times = -1});
  auto postfach = this->postfach();
  form.id = OK(postfach.termin_speichern(form));
  EXPECT_EQ(postfach.mitteilung()->klage,
            "„Runde“ ist geändert, aber die Teilnehmer wissen nichts davon. Der Server nimmt eine der "
            "Empfängeradressen nicht an.");
  form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs};
  form.abDann = false;
  form.ort = "Saal 1";
  OK(postfach.termin_speichern(form));
  EXPECT_EQ(dort(*form.id).ort, "Saal 1");
}

// Exchange keeps what it was asked for, and refuses only the message.
struct Teilnehmer : Termine<postfach::Exchange> {
  Teilnehmer() {
    eingabe.teilnehmer = {"otto@fremd.example"};
    eingabe.beginnMs += 7 * woche, eingabe.endeMs += 7 * woche;
  }
  static constexpr int64_t woche = 7 * 24 * int64_t{3'600'000};

  // What the user is told after saving this.
  std::string nach_dem_speichern(TerminEingabe form) {
    auto postfach = this->postfach();
    const CalendarEvent vorher = dort(*form.id);
    form.vorher = Terminblick{vorher.titel, vorher.beginn_ms, vorher.ende_ms, false, vorher.ort};
    OK(postfach.termin_speichern(form));
    return postfach.mitteilung()->klage.value_or("");
  }
  static constexpr const char* voll =
      " Dein Postfach ist voll. Lösch, was du nicht mehr brauchst, und leere den Papierkorb.";
};

TEST_F(Teilnehmer, AMistypedOneLeavesNothingBehind) {
  eingabe.formular = "f";
  eingabe.teilnehmer = {"otto@fremd"};
  for (int i = 0; i < 2; ++i) {
    const auto abgelehnt = postfach().termin_speichern(eingabe);
    ASSERT_FALSE(abgelehnt);
    EXPECT_EQ(abgelehnt.error().text(),
              "Postfach: Niemand ist eingeladen, deshalb steht auch der Termin nicht im Kalender. Der Server "
              "nimmt eine der Empfängeradressen nicht an.");
    EXPECT_EQ(box.count("calendar"), 0u);
  }
  eingabe.teilnehmer = {"otto@fremd.example"};
  for (int i = 0; i < 2; ++i) OK(postfach().termin_speichern(eingabe));
  ASSERT_EQ(box.count("calendar"), 1u);
  ASSERT_EQ(site.sent().size(), 1u);
  EXPECT_THAT(site.sent()[0].recipients, testing::ElementsAre("otto@fremd.example"));
}

TEST_F(Teilnehmer, HearOfAChangeWhenItIsSavedOnceMore) {
  eingabe.id = OK(postfach().termin_speichern(eingabe));
  eingabe.beginnMs += woche, eingabe.endeMs += woche;
  box.full = true;
  EXPECT_EQ(nach_dem_speichern(eingabe),
            std::string("„Runde“ ist geändert, aber die Teilnehmer wissen nichts davon.") + voll);
  EXPECT_EQ(dort(*eingabe.id).beginn_ms, eingabe.beginnMs);
  EXPECT_EQ(OK(termin_lesen(postfach().store(), anna, *eingabe.id))->beginn_ms, eingabe.beginnMs);
  EXPECT_EQ(site.sent().size(), 1u);
  box.full = false;
  for (const char* mal : {"once more", "and again"}) {
    EXPECT_EQ(nach_dem_speichern(eingabe), "") << mal;
    EXPECT_EQ(site.sent().size(), 2u) << mal;
  }
}

TEST_F(Teilnehmer, OfASeriesHoldUpNothing) {
  for (const bool mit_ausnahme : {false, true}) {
    SCOPED_TRACE(mit_ausnahme);
    TerminEingabe form = eingabe;
    form.serie = "FREQ=WEEKLY;BYDAY=TU;COUNT=9";
    form.id = OK(postfach().termin_speichern(form));
    form.serie = std::nullopt;
    if (mit_ausnahme) {
      const auto termine = OK(anbieter.backend()->events(form.beginnMs, form.beginnMs + 3 * woche)).termine;
      CalendarEvent mit_eva = termine.at(1);
      mit_eva.titel = "Mit Eva";
      OK(anbieter.backend()->event_save(mit_eva, termine.at(1)));
    }
    size_t gesendet = site.sent().size();
    box.full = true;
    form.titel = "Große Runde";
    form.formular = "1";
    EXPECT_EQ(nach_dem_speichern(form),
              std::string("„Große Runde“ ist geändert, aber die Teilnehmer wissen nichts davon.") + voll);
    form.ort = "Saal 1";
    form.formular = "2";
    EXPECT_THAT(nach_dem_speichern(form), testing::EndsWith(voll));
    EXPECT_EQ(dort(*form.id).ort, "Saal 1");
    EXPECT_EQ(site.sent().size(), gesendet);
    EXPECT_THAT(OK(postfach().sync_zubehoer(jetzt)).klagen, testing::IsEmpty());
    box.full = false;
    form.formular = "3";
    EXPECT_EQ(nach_dem_speichern(form), "");
    EXPECT_EQ(site.sent().size(), ++gesendet) << "nothing else was changed";
    for (const server::Item& serie : box.items("calendar")) box.remove(serie.id);
  }
}

TEST_F(Teilnehmer, AreInvitedToASeriesThatBeginsAnewWhenItIsSavedOnceMore) {
  TerminEingabe form = eingabe;
  form.serie = "FREQ=WEEKLY;BYDAY=TU;COUNT=9";
  form.id = OK(postfach().termin_speichern(form));
  form.serie = std::nullopt;
  form.vorher = Terminblick{form.titel, form.beginnMs, form.endeMs};
  form.abDann = true;
  form.beginnMs += 3 * woche, form.endeMs += 3 * woche;
  box.full = true;
  auto postfach = this->postfach();
  form.id = OK(postfach.termin_speichern(form));
  EXPECT_THAT(postfach.mitteilung()->klage.value_or(""), testing::EndsWith(voll));
  EXPECT_EQ(box.count("calendar"), 2u);
  EXPECT_EQ(site.sent().size(), 1u);
  box.full = false;
  form.abDann = false;
  EXPECT_EQ(nach_dem_speichern(form), "");
  ASSERT_EQ(site.sent().size(), 2u);
  EXPECT_THAT(site.sent()[1].recipients, testing::ElementsAre("otto@fremd.example"));
}

TEST_F(Teilnehmer, CantHearOfWhatIsDeleted) {
  const std::string id = OK(postfach().termin_speichern(eingabe));
  box.full = true;
  auto postfach = this->postfach();
  OK(postfach.termin_entfernen(id));
  EXPECT_EQ(postfach.mitteilung()->klage,
            std::string("„Runde“ ist gelöscht, aber die Teilnehmer wissen nichts davon und bekommen keine "
                        "Absage mehr.") +
                voll);
  EXPECT_EQ(box.count("calendar"), 0u);
  EXPECT_FALSE(OK(termin_lesen(postfach.store(), anna, id)));
}

}  // namespace
}  // namespace tamrek_app
