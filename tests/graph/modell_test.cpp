#include "graph/modell.h"

#include <gtest/gtest.h>

#include "core/zeit.h"

namespace {

using namespace tamrek_graph;

Json json(std::string_view text) {
  auto gelesen = Json::parse(text);
  EXPECT_TRUE(gelesen) << text;
  return gelesen.value_or(Json());
}
int64_t ms(std::string_view iso) {
  return *zeit::zeit_aus_iso(iso);
}

TEST(Mail, TakesWhatIsThereAndNeedsOnlyTheId) {
  const auto mail = message_aus_json(json(R"({
      "@odata.type":"#microsoft.graph.eventMessageRequest","id":"m1","parentFolderId":"f","conversationId":null,
      "subject":7,"receivedDateTime":"2024-05-01T08:00:00Z","isRead":true,"flag":{"flagStatus":"flagged"},
      "from":{"emailAddress":{"address":"eva@x.de","name":""}},
      "toRecipients":[{"emailAddress":{"name":"ohne"}},{"emailAddress":{"address":"max@x.de","name":"Max"}}],
      "body":{"contentType":"HTML","content":"<b>Hallo</b>"},"bodyPreview":"Hallo","categories":["Rot",1],
      "singleValueExtendedProperties":[{"id":"integer 0x1081","value":"103"}],
      "meetingMessageType":"meetingRequest",
      "event":{"start":{"dateTime":"2024-05-02T08:00:00.0000000","timeZone":"UTC"},"end":{},
               "location":{"displayName":"Raum 1"},"responseStatus":{"response":"declined"}}})"),
                                     "konto");
  ASSERT_TRUE(mail);
  const AnlassTermin termin{
      ms("2024-05-02T08:00:00Z"), {}, "Raum 1", Einladungsart::anfrage, Zusage::abgesagt};
  Message erwartet{.id = "m1",
                   .account = "konto",
                   .folder = "f",
                   .from = {"eva@x.de", {}},
                   .to = {{"max@x.de", "Max"}},
                   .cc = {},
                   .subject = "",
                   .body_text = "Hallo",
                   .body_html = "<b>Hallo</b>",
                   .received_at = ms("2024-05-01T08:00:00Z"),
                   .is_read = true,
                   .is_flagged = true,
                   .has_attachments = false,
                   .antwort = tamrek_core::Antwort::allen_geantwortet,
                   .attachments = {},
                   .extensions = {},
                   .anlass = termin};
  static_cast<tamrek_core::Listenfelder&>(erwartet) = {.thread = "m1", .kategorien = {"Rot"}};
  EXPECT_EQ(*mail, erwartet);
  EXPECT_FALSE(message_aus_json(json(R"({"id":1})"), "konto"));
  EXPECT_EQ(message_aus_json(json(R"({"id":"x"})"), "konto")->thread, "x");
}

TEST(Mail, AnInvitationTellsItsOwnTimeNotTheLatest) {
  const auto beginn = [](const char* ganztaegig) {
    const auto mail = message_aus_json(
        json(R"({"@odata.type":"#microsoft.graph.eventMessageRequest","id":"m",
                 "startDateTime":{"dateTime":"2024-05-02T08:00:00","timeZone":"UTC"},
                 "event":{"isAllDay":)" +
             std::string(ganztaegig) + R"(,"start":{"dateTime":"2024-05-03T00:00:00","timeZone":"UTC"}}})"),
        "konto");
    return std::get<AnlassTermin>(*mail->anlass).start;
  };
  EXPECT_EQ(beginn("false"), ms("2024-05-02T08:00:00Z"));
  EXPECT_EQ(beginn("true"), ms("2024-05-03T00:00:00Z"));
}

TEST(Termin, TimesAreUtcAndDaysAreDays) {
  const auto termin = [](std::string_view start, std::string_view zone, bool ganztaegig) {
    const std::string zeit =
        R"({"dateTime":")" + std::string(start) + R"(","timeZone":")" + std::string(zone) + "\"}";
    return termin_aus_json(
        json(R"({"id":"1","subject":"T","isAllDay":)" + std::string(ganztaegig ? "true" : "false") +
             R"(,"start":)" + zeit + R"(,"end":)" + zeit + "}"),
        "k", "kalender");
  };
  const std::tuple<const char*, const char*, bool, const char*> lesbar[] = {
      {"2024-05-01T08:00:00.0000000", "UTC", false, "2024-05-01T08:00:00Z"},
      {"2024-05-01T08:00:00+05:30", "W. Europe Standard Time", false, "2024-05-01T02:30:00Z"},
      {"2024-05-01T00:00:00", "W. Europe Standard Time", true, "2024-05-01T00:00:00Z"},
      {"2024-05-01T00:00:00+0200", "UTC", true, "2024-05-01T00:00:00Z"},
      {"1969-05-01T00:00:00-05:00", "UTC", true, "1969-05-01T00:00:00Z"},
  };
  for (const auto& [start, zone, ganztaegig, erwartet] : lesbar) {
    const auto gelesen = termin(start, zone, ganztaegig);
    ASSERT_TRUE(gelesen) << gelesen.error();
    EXPECT_EQ(gelesen->beginn_ms, ms(erwartet)) << start;
  }
  const std::tuple<const char*, const char*, const char*> unlesbar[] = {
      {"2024-05-01T08:00:00", "W. Europe Standard Time",
       "Termin „T“, start: Zeitzone „W. Europe Standard Time“ lässt sich nicht umrechnen — angefordert war "
       "UTC"},
      {"2024-02-30T10:00:00", "UTC", "Termin „T“, start: unlesbare Zeitangabe „2024-02-30T10:00:00“"},
      {"2024-05-01T08:00:00+05", "UTC", "Termin „T“, start: unlesbarer Zeitversatz „+05“"},
  };
  for (const auto& [start, zone, text] : unlesbar) EXPECT_EQ(termin(start, zone, false).error(), text);
  EXPECT_EQ(
      termin_aus_json(json(R"({"id":"1","subject":"T","start":{"dateTime":"2024-05-01T08:00:00"}})"), "k", "")
          .error(),
      "Termin „T“ ohne end");
}

TEST(Termin, TellsWhoHasInvitedTheOthers) {
  constexpr auto gaeste = R"("attendees":[{"emailAddress":{"address":"jonas@fremd.example"}}],)";
  constexpr auto zugesagt = R"("responseStatus":{"response":"accepted"},)";
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {gaeste, R"("isOrganizer":true)", "organisator"},
      {"", R"("isOrganizer":true)", ""},
      {std::string(gaeste) + zugesagt, R"("isOrganizer":false)", "zugesagt"},
      {gaeste, R"("subject":"alt")", ""},
  };
  for (const auto& [mit, wer, erwartet] : cases) {
    const std::string zeit = R"({"dateTime":"2024-05-01T08:00:00","timeZone":"UTC"})";
    auto termin = termin_aus_json(
        json(R"({"id":"1",)" + mit + wer + R"(,"start":)" + zeit + R"(,"end":)" + zeit + "}"), "k", "");
    EXPECT_EQ(termin.value().extensions[tamrek_core::termin_zusage], erwartet) << mit << wer;
  }
}

TEST(Termin, RecurrenceSurvivesTheServiceAndWhatItCannotHoldIsLeftOut) {
  const Zeitzone berlin("Europe/Berlin");
  const Datum mittwoch = berlin.datum(ms("2024-04-30T22:30:00Z"));
  const std::pair<const char*, const char*> cases[] = {
      {"FREQ=DAILY;INTERVAL=3",
       R"({"pattern":{"interval":3,"type":"daily"},"range":)"
       R"({"recurrenceTimeZone":"W. Europe Standard Time","startDate":"2024-05-01","type":"noEnd"}})"},
      {"FREQ=WEEKLY;BYDAY=SU,FR;COUNT=5",
       R"({"pattern":{"daysOfWeek":["sunday","friday"],"firstDayOfWeek":"monday","interval":1,"type":"weekly"},"range":)"
       R"({"numberOfOccurrences":5,"recurrenceTimeZone":"W. Europe Standard Time","startDate":"2024-05-01","type":"numbered"}})"},
      {"FREQ=YEARLY;UNTIL=20260131T235959Z",
       R"({"pattern":{"dayOfMonth":1,"interval":1,"month":5,"type":"absoluteYearly"},"range":)"
       R"({"endDate":"2026-01-31","recurrenceTimeZone":"W. Europe Standard Time","startDate":"2024-05-01","type":"endDate"}})"},
  };
  for (const auto& [rrule, text] : cases) {
    const Json geschrieben = wiederholung_nach_json(*Wiederholung::aus_rrule(rrule), mittwoch, berlin);
    EXPECT_EQ(geschrieben.write(), text);
    EXPECT_EQ(wiederholung_aus_json(Json::object({{"recurrence", geschrieben}}))->rrule(), rrule);
  }
  EXPECT_EQ(wiederholung_nach_json(*Wiederholung::aus_rrule("FREQ=WEEKLY"), mittwoch,
                                   berlin)["pattern"]["daysOfWeek"]
                .write(),
            R"(["wednesday"])");
  EXPECT_FALSE(wiederholung_aus_json(json(
      R"({"recurrence":{"pattern":{"type":"relativeMonthly","interval":1},"range":{"type":"noEnd"}}})")));
}

TEST(Termin, OnlyWhatChangedIsSaidAndInTheUsersZone) {
  const Zeitzone berlin("Europe/Berlin");
  CalendarEvent alt;
  alt.titel = "Runde";
  alt.beginn_ms = ms("2024-05-01T08:00:00Z");
  alt.ende_ms = ms("2024-05-01T09:00:00Z");
  alt.nachricht = "Eins\r\nzwei\r\n";
  alt.wiederholung = "FREQ=WEEKLY;BYDAY=WE";
  CalendarEvent neu = alt;
  neu.nachricht = "Eins\nzwei";
  EXPECT_EQ(termin_nach_json(neu, &alt, berlin)->write(), "{}");
  neu.titel = "Neu";
  EXPECT_EQ(termin_nach_json(neu, &alt, berlin)->write(), R"({"subject":"Neu"})");
  neu.titel = "Runde";
  neu.ende_ms = ms("2024-05-01T10:00:00Z");
  EXPECT_EQ(
      termin_nach_json(neu, &alt, berlin)->write(),
      R"({"end":{"dateTime":"2024-05-01T12:00:00","timeZone":"W. Europe Standard Time"},"isAllDay":false,)"
      R"("start":{"dateTime":"2024-05-01T10:00:00","timeZone":"W. Europe Standard Time"}})");
  neu.wiederholung = "FREQ=SECONDLY";
  EXPECT_FALSE(termin_nach_json(neu, &alt, berlin));
}

TEST(Kontakt, EverythingGoesBackToWhereItCameFrom) {
  const Json vorher = json(R"({
      "id":"k1","displayName":" ","givenName":"Eva","emailAddresses":[{"address":"eva@x.de","name":"E"},{}],
      "businessPhones":["1"," ","2"],"mobilePhone":"1","homePhones":["3"],"companyName":"  ",
      "businessAddress":{"street":" "},"homeAddress":{"street":" Weg 1 ","city":"Bonn"},
      "otherAddress":{"city":"Köln"}})");
  auto kontakt = *kontakt_aus_json(vorher, "k", "o");
  EXPECT_EQ(kontakt.display_name, "Eva");
  EXPECT_EQ(kontakt.phones, (std::vector<std::string>{"1", "2", "3"}));
  EXPECT_EQ(kontakt.address->strasse, "Weg 1");
  EXPECT_EQ(
      kontakt_nach_json(kontakt).write(),
      R"({"businessPhones":["1","2"],"companyName":"","emailAddresses":[{"address":"eva@x.de"}],)"
      R"("homeAddress":{"city":"Bonn","countryOrRegion":"","postalCode":"","state":"","street":"Weg 1"},)"
      R"("homePhones":["3"],"mobilePhone":"1"})");

  // The user renames, removes the mobile number and the address, and adds a number.
  kontakt.display_name = " Eva M. ";
  kontakt.phones = {"2", "3", "4"};
  kontakt.address.reset();
  EXPECT_EQ(kontakt_nach_json(kontakt).write(),
            R"({"businessPhones":["2"],"companyName":"","displayName":"Eva M.",)"
            R"("emailAddresses":[{"address":"eva@x.de","name":"Eva M."}],)"
            R"("homeAddress":{"city":"","countryOrRegion":"","postalCode":"","state":"","street":""},)"
            R"("homePhones":["3"],"mobilePhone":"4"})");

  // A name that was taken away doesn't come back from its parts.
  Contact ohne = kontakt;
  ohne.display_name = "";
  EXPECT_EQ(kontakt_nach_json(ohne, &kontakt).write(), R"({"displayName":"","givenName":"","surname":""})");
}

}  // namespace
