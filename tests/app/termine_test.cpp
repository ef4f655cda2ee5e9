#include <gmock/gmock.h>

#include "app/postfach.h"
#include "base/unicode.h"
#include "core/zeit.h"
#include "core/zeitzone.h"
#include "kern_hilfen.h"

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
    OK(postfach.termin_speichern(form));
    EXPECT_EQ(base::trim(this->dort(id).nachricht.value_or("")), danach);
  }
}

// The clocks change on the last Sunday of March, and each move is ordered before the one before it is done.
TYPED_TEST(Termine, ASeriesFollowsOneOfItsDatesOnTheWallClock) {
  setenv("TZ", "Europe/Berlin", 1);
  auto postfach = this->postfach();
  this->eingabe.serie = "FREQ=WEEKLY;BYDAY=TU,FR";
  const std::string id = OK(postfach.termin_speichern(this->eingabe));
  const auto um = [](const char* beginn) {
    const int64_t ms = *zeit::zeit_aus_iso(beginn);
    return Terminzeiten{ms, ms + 3'600'000, false};
  };
  const auto wanduhr = [&] { return Zeitzone("Europe/Berlin").wanduhr(this->dort(id).beginn_ms); };
  // A date in April, in summer time.
  OK(postfach.serie_verschieben({id, um("2030-04-02T07:00:00Z"), um("2030-04-02T07:15:00Z")}));
  EXPECT_EQ(wanduhr(), "2030-03-26T09:15:00");
  EXPECT_EQ(this->dort(id).wiederholung, "FREQ=WEEKLY;BYDAY=TU,FR");
  OK(postfach.serie_verschieben({id, um("2030-04-02T07:15:00Z"), um("2030-04-03T07:30:00Z")}));
  EXPECT_EQ(wanduhr(), "2030-03-27T09:30:00");
  EXPECT_EQ(this->dort(id).wiederholung, "FREQ=WEEKLY;BYDAY=WE,SA");
}

}  // namespace
}  // namespace tamrek_app
