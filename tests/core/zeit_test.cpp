#include "core/zeit.h"

#include <gtest/gtest.h>

#include "core/sendezweifel.h"
#include "core/wiederholung.h"
#include "core/zeitzone.h"

namespace {

using namespace tamrek_core;

TEST(Zeit, WritesInstantsBeforeAndAfterTheEpoch) {
  const std::tuple<int64_t, std::string, std::string> cases[] = {
      {0, "1970-01-01T00:00:00Z", "Thu, 01 Jan 1970 00:00:00 +0000"},
      {-1, "1969-12-31T23:59:59Z", "Wed, 31 Dec 1969 23:59:59 +0000"},
      {1709210096999, "2024-02-29T12:34:56Z", "Thu, 29 Feb 2024 12:34:56 +0000"},
      {INT64_MIN, "0000-01-01T00:00:00Z", "Sat, 01 Jan 0000 00:00:00 +0000"},
      {INT64_MAX, "9999-12-31T23:59:59Z", "Fri, 31 Dec 9999 23:59:59 +0000"},
  };
  for (const auto& [ms, iso, mail] : cases) {
    EXPECT_EQ(zeit::iso_aus_zeit(ms), iso);
    EXPECT_EQ(zeit::rfc2822_aus_zeit(ms), mail);
  }
}

TEST(Zeit, ReadsOnlyInstantsThatExist) {
  const std::pair<std::string, std::optional<int64_t>> cases[] = {
      {"2024-02-29T12:34:56Z", 1709210096000},
      {"2024-02-29T12:34:56.1239999z", 1709210096123},
      {"2024-02-29T12:34:56.5+02:00", 1709202896500},
      {"2024-02-29T12:34:56-0130", 1709215496000},
      {"1969-12-31T23:00:00-01", 0},
      {"2023-02-29T12:34:56Z", std::nullopt},
      {"2024-02-29T24:00:00Z", std::nullopt},
      {"2024-02-29T12:34:56", std::nullopt},
      {"2024-02-29T12:34:56.Z", std::nullopt},
      {"2024-02-29T12:34:56Z ", std::nullopt},
      {"2024-02-29T12:34:56+2:00", std::nullopt},
  };
  for (const auto& [text, ms] : cases) EXPECT_EQ(zeit::zeit_aus_iso(text), ms) << text;
  EXPECT_EQ(zeit::wanduhr_aus_iso("2024-02-29T12:34:56+02:00"), 1709210096000);
}

// People travel with the program open.
TEST(Zeitzone, FollowsTheComputer) {
  for (const char* zone : {"Europe/Berlin", "America/New_York", "Europe/Berlin"}) {
    ASSERT_EQ(::setenv("TZ", zone, 1), 0);
    EXPECT_EQ(Zeitzone("").windows_name(), Zeitzone(zone).windows_name());
  }
  ::unsetenv("TZ");
}

// A job of this run is certainly unsent, others only after a while. Clocks of earlier runs may have been
// ahead.
TEST(Sendezweifel, DoesNotTrustMarksFromTheFuture) {
  const Sendezweifel zweifel(std::chrono::seconds(5), 1'000'000'000'000);
  const auto suchen = [&](int64_t gemacht) {
    int anfragen = 0;
    (void)zweifel.suchen("qd-" + std::to_string(gemacht) + "-1", [&]() -> Result<std::optional<int>> {
      return ++anfragen == 1 ? std::optional<int>() : std::optional(1);
    });
    return anfragen;
  };
  EXPECT_EQ(suchen(1'000'000'000'000), 1);
  EXPECT_EQ(suchen(999'999'999'999), 2);
  EXPECT_EQ(suchen(1'000'003'600'000), 2);
}

// The program was ended while a slow server was still at work on its request.
TEST(Sendezweifel, WaitsForWhatAnEarlierRunHasAskedFor) {
  using Uhr = std::chrono::steady_clock;
  Sendezweifel zweifel(std::chrono::milliseconds(200));
  const auto fertig = Uhr::now() + std::chrono::milliseconds(400);
  const auto gefunden = zweifel.einmal(
      {.marke = "termin", .wiederholt = true},
      [&]() -> Result<std::optional<int>> { return Uhr::now() < fertig ? std::nullopt : std::optional(1); },
      []() -> Result<std::optional<int>> { return 2; });
  EXPECT_EQ(gefunden.value_or(0), 1);
}

TEST(Wiederholung, RulesThatItHoldsSurviveAndOthersAreRefused) {
  const std::pair<std::string, std::string> kept[] = {
      {"FREQ=DAILY", "FREQ=DAILY"},
      {" rrule:byday=fr,mo,fr;wkst=mo;interval=2;freq=weekly;count=5 ",
       "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,FR;COUNT=5"},
      {"FREQ=WEEKLY;WKST=SU;COUNT=2", "FREQ=WEEKLY;WKST=SU;COUNT=2"},
      {"FREQ=MONTHLY;WKST=SU;UNTIL=20260131", "FREQ=MONTHLY;UNTIL=20260131T235959Z"},
      {"FREQ=YEARLY;UNTIL=20260131T100000", "FREQ=YEARLY;UNTIL=20260131T100000Z"},
  };
  for (const auto& [text, written] : kept) {
    const auto rule = Wiederholung::aus_rrule(text);
    ASSERT_TRUE(rule) << text;
    EXPECT_EQ(rule->rrule(), written);
  }
  for (const char* text :
       {"", "INTERVAL=2", "FREQ=HOURLY", "FREQ=MONTHLY;BYDAY=FR", "FREQ=WEEKLY;BYDAY=1MO",
        "FREQ=MONTHLY;BYSETPOS=-1", "FREQ=DAILY;COUNT=0", "FREQ=DAILY;COUNT=2;UNTIL=20260131",
        "FREQ=DAILY;FREQ=DAILY", "FREQ=DAILY;UNTIL=20260231"})
    EXPECT_FALSE(Wiederholung::aus_rrule(text)) << text;
}

TEST(Wiederholung, CountsItsDatesBeforeADay) {
  const Datum samstag{2026, 1, 31, 6}, april{2026, 4, 1, 3};
  for (const auto& [regel, davor] : {std::pair("FREQ=DAILY;INTERVAL=2", 30u),
                                     {"FREQ=WEEKLY;INTERVAL=2;BYDAY=SA,SU", 10u},  // both of a weekend
                                     {"FREQ=WEEKLY;INTERVAL=2;BYDAY=SA,SU;WKST=SU", 9u},
                                     {"FREQ=MONTHLY", 3u},
                                     {"FREQ=YEARLY", 1u},
                                     {"FREQ=DAILY;INTERVAL=4294967295", 1u},
                                     {"FREQ=MONTHLY;INTERVAL=4294967295", 1u}})
    EXPECT_EQ(Wiederholung::aus_rrule(regel)->termine_vor(samstag, april), davor) << regel;
}

}  // namespace
