#include "core/zusammenfuehren.h"

#include <gtest/gtest.h>

namespace {

using namespace tamrek_core;

// An earlier attempt may have done it, and the provider has its own form for texts and rules.
TEST(Zusammengefuehrt, WhatStandsThereAlreadyStaysAsItIs) {
  const struct {
    const char *vorher, *neu, *jetzt;
    bool getan;
  } notizen[] = {{"eins", "eins zwei", "<p>eins</p>\r\n<p>zwei</p>", true},
                 {"eins", "eins zwei", "eins", false},
                 {"eins zwei", "eins", "eins zwei", false},  // words were only taken away
                 {"eins zwei", "", "eins zwei", false},
                 {"eins zwei", "eins", "eins zwei drei", false},
                 {"eins zwei", "eins<br>zwei", "eins zwei", false}};
  for (const auto& [vorher, neu, jetzt, getan] : notizen)
    EXPECT_EQ(zusammengefuehrt(Note{.html = vorher}, Note{.html = neu}, Note{.html = jetzt}).html,
              getan ? jetzt : neu)
        << vorher << " / " << neu << " / " << jetzt;

  const std::tuple<const char*, const char*, bool> serien[] = {
      {"FREQ=WEEKLY", "FREQ=WEEKLY;BYDAY=MO", true},  // as the provider writes it
      {"FREQ=WEEKLY", "FREQ=DAILY", false},           // somebody else has changed it
      {"FREQ=MONTHLY", "FREQ=MONTHLY;BYSETPOS=-1;BYDAY=FR", false}};
  for (const auto& [neu, jetzt, getan] : serien)
    EXPECT_EQ(zusammengefuehrt(CalendarEvent(), CalendarEvent{.wiederholung = neu},
                               CalendarEvent{.wiederholung = jetzt})
                  .wiederholung,
              getan ? jetzt : neu)
        << neu << " / " << jetzt;
}

// Seen on Tuesday from nine to ten. Others have moved it meanwhile: a day from here and an hour from there
// would be a time that nobody has chosen.
TEST(Zusammengefuehrt, OfTwoTimesOneHoldsAsAWhole) {
  constexpr int64_t stunde = 3'600'000, tag = 24 * stunde, dienstag = 20'458 * tag;
  const auto termin = [](int64_t tage, int64_t von, int64_t bis) {
    return CalendarEvent{.beginn_ms = dienstag + tage * tag + von * stunde,
                         .ende_ms = dienstag + tage * tag + bis * stunde};
  };
  const CalendarEvent gesehen = termin(0, 9, 10);
  const struct {
    const char* was;
    CalendarEvent neu, dort, danach;
  } faelle[] = {{"longer", termin(0, 9, 11), termin(3, 12, 13), termin(3, 12, 14)},
                {"at two", termin(0, 14, 15), termin(3, 9, 10), termin(0, 14, 15)},
                {"on Wednesday", termin(1, 9, 10), termin(0, 12, 14), termin(1, 9, 10)},
                {"on Wednesday, and longer there", termin(1, 9, 10), termin(0, 9, 12), termin(1, 9, 12)},
                {"all at once", termin(1, 14, 16), termin(3, 12, 13), termin(1, 14, 16)},
                {"nothing", gesehen, termin(3, 12, 13), termin(3, 12, 13)},
                {"the whole day",
                 {.beginn_ms = dienstag, .ende_ms = dienstag + tag, .ganztaegig = true},
                 termin(3, 12, 13),
                 {.beginn_ms = dienstag, .ende_ms = dienstag + tag, .ganztaegig = true}}};
  for (const auto& [was, neu, dort, danach] : faelle)
    EXPECT_EQ(zusammengefuehrt(gesehen, neu, dort), danach) << was;
}

}  // namespace
