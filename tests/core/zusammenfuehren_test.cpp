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

}  // namespace
