#include <gtest/gtest.h>

#include "core/zeit.h"
#include "ews/serie.h"
#include "exchange.h"

namespace tamrek_ews {
namespace {

int64_t zeitpunkt(const char* iso) {
  return *zeit::zeit_aus_iso(iso);
}
constexpr int64_t stunde = 3'600'000, tag = 24 * stunde;

CalendarEvent termin(const char* titel, int64_t beginn, int64_t dauer) {
  CalendarEvent termin;
  termin.titel = titel;
  termin.beginn_ms = beginn;
  termin.ende_ms = beginn + dauer;
  return termin;
}

TEST(Kalender, ASeriesKeepsItsTimeWhenTheClocksChange) {
  Exchange ex;
  const auto postfach = ex.postfach();
  CalendarEvent serie =
      termin("Runde", zeitpunkt("2030-03-25T08:00:00Z"), stunde);  // Monday, 9 o'clock in Berlin
  serie.wiederholung = "FREQ=WEEKLY;COUNT=3";
  serie.id = OK(postfach->event_create(serie, {"m"}));
  Terminliste liste = OK(postfach->events(serie.beginn_ms - tag, serie.beginn_ms + 30 * tag));
  ASSERT_EQ(liste.termine.size(), 3u);
  EXPECT_EQ(liste.termine[1].beginn_ms, zeitpunkt("2030-04-01T07:00:00Z"));
  EXPECT_EQ(liste.termine[1].extensions["ews.serientermin"], serie.id);
  EXPECT_EQ(liste.termine[1].extensions["ews.terminart"], "Occurrence");

  // A single appointment is changed, then the title of the whole series: the single change stays.
  CalendarEvent einzeln = liste.termine[1];
  einzeln.ort = "Ausnahmsweise oben";
  OK(postfach->event_save(einzeln, liste.termine[1]));
  einzeln.wiederholung = "FREQ=DAILY";
  EXPECT_EQ(postfach->event_save(einzeln, liste.termine[1]).error().text(),
            "Nicht unterstützt: Ein einzelner Termin einer Serie kann keine eigene Wiederholung bekommen.");
  CalendarEvent ganze = OK(postfach->event_by_id(serie.id)).value();
  EXPECT_EQ(ganze.wiederholung, "FREQ=WEEKLY;BYDAY=MO;COUNT=3");
  const CalendarEvent gesehen = ganze;
  ganze.titel = "Neue Runde";
  OK(postfach->event_save(ganze, gesehen));
  liste = OK(postfach->events(serie.beginn_ms - tag, serie.beginn_ms + 30 * tag));
  ASSERT_EQ(liste.termine.size(), 3u);
  EXPECT_EQ(liste.termine[1].ort, "Ausnahmsweise oben");
  EXPECT_EQ(liste.termine[2].titel, "Neue Runde");
}

TEST(Kalender, WhoHasInvitedTheOthersLearnsOfIt) {
  Exchange ex;
  const auto postfach = ex.postfach();
  CalendarEvent runde = termin("Runde", zeitpunkt("2030-03-25T08:00:00Z"), stunde);
  runde.teilnehmer = {{"jonas@fremd.example", "Jonas"}};
  runde = OK(postfach->event_by_id(OK(postfach->event_create(runde, {"m"})))).value();
  EXPECT_EQ(runde.extensions[termin_zusage], "organisator");
}

TEST(Kalender, AWholeDayStaysADay) {
  Exchange ex;
  for (const char* zone :
       {"Europe/Berlin", "America/Los_Angeles", "Pacific/Auckland", "Asia/Kolkata", "Etc/UTC"}) {
    const auto postfach = EwsBackend::neu(ex.uebergang(), "anna@firma.example", {.zeitzone = zone});
    for (const char* beginn : {"2030-07-01T00:00:00Z", "2030-12-24T00:00:00Z"}) {
      CalendarEvent urlaub = termin("Urlaub", zeitpunkt(beginn), 2 * tag);
      urlaub.ganztaegig = true;
      urlaub.id = OK(postfach->event_create(urlaub, {"m"}));
      const CalendarEvent gelesen = OK(postfach->event_by_id(urlaub.id)).value();
      EXPECT_EQ(gelesen.beginn_ms, urlaub.beginn_ms) << zone;
      EXPECT_EQ(gelesen.ende_ms, urlaub.ende_ms) << zone;
    }
  }
}

TEST(Kalender, AFullWindowIsReadInParts) {
  Exchange ex;
  const auto postfach = ex.postfach();
  const int64_t anfang = zeitpunkt("2030-01-01T00:00:00Z");
  {
    const auto guard = ex.site.lock();
    for (int i = 0; i < 2500; ++i) {
      server::Item item;
      item.subject = std::to_string(i);
      item.data = server::Event{
          .start = anfang + i * stunde, .end = anfang + (i + 3) * stunde, .uid = std::to_string(i)};
      ex.anna.add(std::move(item), ex.anna.folder("calendar")->id);
    }
    ex.anna.items("calendar");
  }
  std::string schaden;
  {
    const auto guard = ex.site.lock();
    schaden = ex.anna.text(ex.anna.items("calendar")[7]);
  }
  ex.anna.change(schaden, [](server::Item& item) { item.damaged = true; });
  const Terminliste liste = OK(postfach->events(anfang, anfang + 200 * tag));
  EXPECT_EQ(liste.termine.size(), 2499u);
  EXPECT_EQ(liste.klagen,
            std::vector<std::string>{
                "Der Server meldet einen Fehler (400): Kalender lesen: ErrorCorruptData: Corrupt data."});
  EXPECT_EQ(postfach->events(anfang, anfang).error().text(),
            "Kalenderfenster 2030-01-01T00:00:00Z bis 2030-01-01T00:00:00Z ist leer oder verdreht.");
}

TEST(Kalender, ADeletedAppointmentIsKnownToBeGone) {
  Exchange ex;
  const auto postfach = ex.postfach();
  const ItemId id =
      OK(postfach->event_create(termin("Weg damit", zeitpunkt("2030-01-01T08:00:00Z"), stunde), {"m"}));
  OK(postfach->event_delete(id));
  EXPECT_EQ(postfach->event_delete(id).error().grund(), base::Grund::weg);
  EXPECT_EQ(ex.anna.count("calendar"), 0u);
}

// Rules come back as the same rule, or as one that means the same; others are refused before any request.
TEST(Kalender, RecurrencesThereAndBack) {
  const struct {
    const char *regel, *zurueck;  // null: not writable
  } faelle[] = {
      {"FREQ=DAILY;INTERVAL=3", "FREQ=DAILY;INTERVAL=3"},
      {"FREQ=WEEKLY", "FREQ=WEEKLY;BYDAY=TH"},
      {"FREQ=WEEKLY;INTERVAL=2;BYDAY=FR,MO;UNTIL=20301231T235959Z",
       "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,FR;UNTIL=20301231T235959Z"},
      {"FREQ=MONTHLY;COUNT=5", "FREQ=MONTHLY;COUNT=5"},
      {"FREQ=YEARLY", "FREQ=YEARLY"},
      {"FREQ=YEARLY;INTERVAL=2", "FREQ=MONTHLY;INTERVAL=24"},
      {"FREQ=YEARLY;INTERVAL=9", nullptr},
  };
  const Datum donnerstag{2030, 1, 31, 4};
  for (const auto& [regel, zurueck] : faelle) {
    const auto geschrieben = serie_schreiben(*Wiederholung::aus_rrule(regel), donnerstag);
    ASSERT_EQ(geschrieben.has_value(), zurueck != nullptr) << regel;
    if (geschrieben) {
      EXPECT_EQ(serie_lesen(xml::lesen(geschrieben->text())->wurzel())->rrule(), zurueck);
    }
  }
  Exchange ex;
  CalendarEvent relativ = termin("Stammtisch", zeitpunkt("2030-01-31T18:00:00Z"), stunde);
  relativ.wiederholung = "FREQ=MONTHLY;BYDAY=-1TH";
  EXPECT_EQ(ex.postfach()->event_create(relativ, {"m"}).error().text(),
            "Nicht unterstützt: Diese Wiederholung kann QXV Vemra nicht schreiben: FREQ=MONTHLY;BYDAY=-1TH");
  EXPECT_TRUE(ex.http.log().empty());
}

}  // namespace
}  // namespace tamrek_ews
