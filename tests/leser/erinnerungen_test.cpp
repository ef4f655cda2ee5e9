#include "app/erinnerungen.h"

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "base/bald.h"
#include "base/sperre.h"
#include "base/testordner.h"
#include "core/zeit.h"
#include "leser/hilfen.h"
#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/termine.h"

using namespace tamrek_app;
using namespace tamrek_app::erinnerungen;

namespace {

constexpr int64_t minute = 60'000, tag = 1440 * minute;
constexpr int64_t jetzt = 1'750'000'000'000;

tamrek_core::CalendarEvent termin(int64_t beginn, int64_t ende) {
  return {.id = "t", .account = "k", .titel = "Treffen", .beginn_ms = beginn, .ende_ms = ende};
}

struct Erinnerungen : LeserTest {
  std::vector<std::string> gezeigt;
  bool zeigbar = true;
  Melden melden = [this](const std::string& titel, const std::string& text) {
    if (zeigbar) gezeigt.push_back(titel + ": " + text);
    return zeigbar;
  };
  std::vector<Erinnerung> um(int64_t wann) {
    return ok(abfragen(
        store, [=] { return wann; }, melden));
  }
};

}  // namespace

TEST(Faelligkeit, FromTheLeadTimeToTheEnd) {
  struct {
    const char* fall;
    int32_t minuten;
    int64_t beginn, ende;
    bool faellig;
    bool puenktlich = false;
  } faelle[] = {
      {"lead time reached", 15, jetzt + 15 * minute, jetzt + tag, true},
      {"lead time not reached", 15, jetzt + 15 * minute + 1, jetzt + tag, false},
      {"starts now, no lead time", 0, jetzt, jetzt + 1, true},
      {"over", 15, jetzt - 2 * minute, jetzt, false},
      {"without a length, lead time reached", 15, jetzt + 15 * minute, jetzt + 15 * minute, true},
      {"… and begun", 15, jetzt - minute + 1, jetzt - minute + 1, true},
      {"… and over", 15, jetzt - minute, jetzt - minute, false},
      {"made to remind at its time", 15, jetzt + 1, jetzt + 1, false, true},
      {"… and stays until somebody has seen it", 15, jetzt - 60 * minute, jetzt - 60 * minute, true, true},
      {"… but not for good", 15, jetzt - tag - 1, jetzt - tag - 1, false, true},
      {"began a day ago", 15, jetzt - tag, jetzt + tag, true},
      {"began longer ago", 15, jetzt - tag - 1, jetzt + tag, false},
      {"switched off", -1, jetzt, jetzt + tag, false},
  };
  for (const auto& fall : faelle) {
    Speicher speicher{.minuten = fall.minuten};
    auto einer = termin(fall.beginn, fall.ende);
    if (fall.puenktlich) einer.extensions[tamrek_core::termin_puenktlich] = "ja";
    EXPECT_EQ(speicher.faellig({einer}, jetzt).size(), fall.faellig) << fall.fall;
  }
}

TEST(Faelligkeit, OfAWholeDayIsItsMorning) {
  auto urlaub = termin(1'750'032'000'000, 1'750'032'000'000 + tag);  // 2025-06-16
  urlaub.ganztaegig = true;
  const int64_t acht_uhr_45 = ortsdatum(urlaub.beginn_ms) + 525 * minute;
  Speicher speicher{.minuten = 15};
  EXPECT_THAT(speicher.faellig({urlaub}, acht_uhr_45 - 1), IsEmpty());
  EXPECT_EQ(speicher.faellig({urlaub}, acht_uhr_45).size(), 1u);
}

TEST(Faelligkeit, ReceiptsExpireAfterSevenDays) {
  Speicher speicher{
      .minuten = -1,
      .quittungen = {{"alt", {.zuletztMs = jetzt - 7 * tag - 1}}, {"jung", {.zuletztMs = jetzt - 7 * tag}}}};
  speicher.faellig({}, jetzt);
  EXPECT_THAT(speicher.quittungen, ElementsAre(testing::Key("jung")));
}

// A computer may wake up with a clock that is hours ahead, until the network tells it the time.
TEST(Faelligkeit, WhatHappenedWhileTheClockWasWrongDoesNotCount) {
  constexpr int64_t falsch = jetzt, richtig = jetzt - 180 * minute;
  const auto treffen = termin(jetzt - 240 * minute, jetzt + tag);
  const std::string schluessel = Speicher{.minuten = 15}.faellig({treffen}, falsch).at(0).schluessel;
  for (const std::optional<uint32_t> schlummer : {std::optional<uint32_t>(5), std::optional<uint32_t>()}) {
    Speicher speicher{.minuten = 15};
    speicher.faellig({treffen}, falsch);
    speicher.gemeldet(schluessel);
    EXPECT_TRUE(speicher.faellig({treffen}, falsch - 1000).at(0).gemeldet)
        << "clocks are put right all the time";
    ok(speicher.quittieren(schluessel, schlummer, falsch));
    EXPECT_THAT(speicher.faellig({treffen}, falsch - 1000), IsEmpty());
    const auto danach = speicher.faellig({treffen}, richtig);
    ASSERT_EQ(danach.size(), 1u);
    EXPECT_FALSE(danach[0].gemeldet);
  }
}

TEST(Ortsdatum, AllDayAppointmentsBeginAtMidnight) {
  const int64_t tag_utc = 1'750'032'000'000;  // 2025-06-16 00:00 UTC
  ASSERT_EQ(tag_utc % tag, 0);
  EXPECT_EQ(ortsdatum(tag_utc, "Europe/Berlin"), tag_utc - 120 * minute);
  EXPECT_EQ(ortsdatum(tag_utc, "America/New_York"), tag_utc + 240 * minute);
  EXPECT_EQ(ortsdatum(tag_utc - 120 * minute, "Europe/Berlin"), tag_utc - 120 * minute);
  EXPECT_EQ(ortsdatum(tag_utc - 60 * minute, "Europe/Berlin"), tag_utc - 120 * minute);  // another zone's day
  EXPECT_EQ(ortsdatum(tag_utc - 180 * minute, "Europe/Berlin"), tag_utc - 120 * minute);
  const int64_t ohne_null_uhr = 1'541'289'600'000;  // 2018-11-04: clocks went from 00:00 to 01:00
  EXPECT_EQ(ortsdatum(ohne_null_uhr, "America/Sao_Paulo"), ohne_null_uhr);
  const int64_t zweimal_null_uhr = 1'730'592'000'000;  // 2024-11-03: clocks went from 01:00 to 00:00
  EXPECT_EQ(ortsdatum(zweimal_null_uhr, "America/Havana"), zweimal_null_uhr + 240 * minute);
  EXPECT_EQ(ortsdatum(INT64_MAX, "Europe/Berlin"), INT64_MAX);

  // People travel with the program open.
  const char* zone = std::getenv("TZ");
  const std::optional<std::string> vorher = zone ? std::optional<std::string>(zone) : std::nullopt;
  setenv("TZ", "Europe/Berlin", 1);
  EXPECT_EQ(ortsdatum(tag_utc), tag_utc - 120 * minute);
  // Nine in the morning, also when the clocks have changed in the night.
  for (const auto& [datum, um_neun] : {std::pair("2027-03-27", 8), {"2027-03-28", 7}, {"2027-10-31", 8}}) {
    const int64_t mitternacht_utc = *tamrek_core::zeit::zeit_aus_iso(datum + std::string("T00:00:00Z"));
    EXPECT_EQ(beginnt(mitternacht_utc, true), mitternacht_utc + um_neun * 60 * minute) << datum;
  }
  setenv("TZ", "America/New_York", 1);
  EXPECT_EQ(ortsdatum(tag_utc), tag_utc + 240 * minute);
  vorher ? setenv("TZ", vorher->c_str(), 1) : unsetenv("TZ");
}

TEST_F(Erinnerungen, IsShownOnceSnoozesAndIsClosed) {
  auto treffen = termin(jetzt, jetzt + 60 * minute);
  treffen.account = ich;
  treffen.id = "t\"1";
  ok(termin_merken(store, treffen));

  EXPECT_THAT(um(jetzt - 16 * minute), IsEmpty());
  zeigbar = false;
  um(jetzt - 15 * minute);
  zeigbar = true;
  EXPECT_FALSE(um(jetzt - 14 * minute).at(0).gemeldet);
  const Erinnerung erinnerung = um(jetzt - 13 * minute).at(0);
  EXPECT_TRUE(erinnerung.gemeldet);
  EXPECT_THAT(gezeigt, ElementsAre("Kalendererinnerung: Treffen · ich@firma.de"));
  EXPECT_EQ(erinnerung.schluessel, R"(["ich@firma.de","t\"1",1750000000000])");

  auto quittieren = [&](std::optional<uint32_t> minuten) {
    Speicher speicher = ok(Speicher::lesen(store, ich, false));
    ok(speicher.quittieren(erinnerung.schluessel, minuten, jetzt));
    ok(speicher.speichern(store, ich));
    EXPECT_NE(klage(speicher.quittieren(erinnerung.schluessel, 0, jetzt)), "");
    EXPECT_EQ(klage(speicher.quittieren("x", {}, jetzt)), "Diese Erinnerung ist nicht mehr verfügbar.");
  };
  quittieren(5);
  EXPECT_THAT(um(jetzt + 5 * minute - 1), IsEmpty());
  EXPECT_EQ(um(jetzt + 5 * minute).size(), 1u);
  EXPECT_EQ(gezeigt.size(), 2u);
  quittieren({});
  EXPECT_THAT(um(jetzt + 6 * minute), IsEmpty());

  treffen.beginn_ms += 30 * minute;  // a moved appointment reminds anew
  ok(termin_merken(store, treffen));
  EXPECT_EQ(um(jetzt + 16 * minute).size(), 1u);
}

TEST_F(Erinnerungen, OnlyTheMainAccountRemindsByItself) {
  ok(ensure_account(store, "geteilt", ""));
  auto treffen = termin(jetzt, jetzt + 60 * minute);
  treffen.account = "geteilt";
  ok(termin_merken(store, treffen));
  EXPECT_THAT(um(jetzt), IsEmpty());
  EXPECT_EQ(ok(konto_fuer(store, {})), ich);
  EXPECT_EQ(klage(konto_fuer(store, "x")), "Postfach nicht verbunden.");

  // What was only shared becomes the user's own.
  ok(set_meta(store, "ms_konto", "geteilt"));
  EXPECT_EQ(um(jetzt).size(), 1u);
  // The former one keeps its own reminders.
  treffen.account = ich;
  ok(termin_merken(store, treffen));
  EXPECT_EQ(um(jetzt).size(), 2u);
  ok(austragen(store, tamrek_store::Eintragsart::termin, ich, treffen.id));
  ok(Speicher::aendern(store, "geteilt", true, [](Speicher& speicher) { return speicher.einstellen(-1); }));
  EXPECT_THAT(um(jetzt), IsEmpty());
}

TEST_F(Erinnerungen, StaysClosedWhenTheFirstOfASeriesGetsItsId) {
  auto treffen = termin(jetzt, jetzt + 60 * minute);
  treffen.account = ich;
  treffen.id = "serie";
  ok(termin_merken(store, treffen));
  const std::string schluessel = um(jetzt).at(0).schluessel;
  ok(Speicher::aendern(store, ich, true,
                       [&](Speicher& speicher) { return speicher.quittieren(schluessel, {}, jetzt); }));

  ok(austragen(store, tamrek_store::Eintragsart::termin, ich, "serie"));
  treffen.id = "erster";
  treffen.extensions["ews.serientermin"] = "serie";
  ok(termin_merken(store, treffen));
  EXPECT_THAT(um(jetzt + minute), IsEmpty());
  treffen.id = "zweiter";  // the same series, another day
  treffen.beginn_ms += tag;
  treffen.ende_ms += tag;
  ok(termin_merken(store, treffen));
  EXPECT_EQ(um(jetzt + tag).size(), 1u);
}

TEST_F(Erinnerungen, StaysClosedWhenAnotherDeviceHasMovedTheAppointment) {
  auto treffen = termin(jetzt, jetzt + 60 * minute);
  treffen.account = ich;
  ok(termin_merken(store, treffen));
  const std::string schluessel = um(jetzt).at(0).schluessel;
  ok(Speicher::aendern(store, ich, true,
                       [&](Speicher& speicher) { return speicher.quittieren(schluessel, {}, jetzt); }));
  for (const char* heute : {"woanders", "t"}) {
    ok(umbenennen(store, tamrek_store::Eintragsart::termin, ich, treffen.id, heute));
    treffen.id = heute;
    EXPECT_THAT(um(jetzt + minute), IsEmpty()) << heute;
  }
  treffen.id = "daneben";  // another one, though it is called the same
  ok(termin_merken(store, treffen));
  EXPECT_THAT(um(jetzt + minute), testing::SizeIs(1));
}

TEST_F(Erinnerungen, ADamagedSettingCountsAsNone) {
  for (const char* konto : {"a", ich}) {
    ok(ensure_account(store, konto, ""));
    ok(set_konto_wert(store, konto, "kalender.erinnerungen.v1", "{kaputt"));
  }
  auto treffen = termin(jetzt, jetzt + 60 * minute);
  treffen.account = ich;
  ok(termin_merken(store, treffen));
  EXPECT_THAT(um(jetzt), testing::SizeIs(1));
}

TEST(Erinnerungsfaden, ReportsFailuresAndTheirEnd) {
  const Testordner ordner;
  const auto& daten = ordner.pfad;
  Leser leser = ok(Leser::oeffnen(daten));
  ok(ensure_account(leser.store(), "k", ""));
  ASSERT_TRUE(leser.store().db().run("ALTER TABLE termine RENAME TO anderswo"));
  base::Sperre<std::optional<std::string>> klage;
  const auto sobald = [&](auto bedingung) {
    bald([&] { return bedingung(klage.lock_trotzdem()->value_or("")); });
    return *klage.lock_trotzdem();
  };
  {
    const std::jthread faden([&](const std::stop_token& stop) {
      bewachen(daten,
               {.klagen = [&](std::optional<std::string> text) { *klage.lock_trotzdem() = std::move(text); }},
               stop, base::system_clock(), std::chrono::milliseconds(1));
    });
    EXPECT_THAT(sobald([](const std::string& text) { return !text.empty(); }),
                testing::Optional(testing::StartsWith("Kalendererinnerungen: ")));
    ASSERT_TRUE(leser.store().db().run("ALTER TABLE anderswo RENAME TO termine"));
    EXPECT_EQ(sobald([](const std::string& text) { return text.empty(); }), std::nullopt);
  }
}
