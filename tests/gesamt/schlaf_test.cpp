#include <cstdlib>
#include <fstream>

#include "base/zeit.h"
#include "gesamt/gesamt.h"

using base::Json;

// The program on a computer that sleeps (see schlaf/).
constexpr int64_t minute = 60'000, nacht = 9 * 60 * minute;

struct Schlaf : Gesamt {
  const std::filesystem::path geschlafen = daten / "geschlafen";

  void SetUp() override {
    setenv("SCHLAF", geschlafen.c_str(), 1);
    starten_mit_bibliothek(SCHLAF);
  }
  void schlafen() const { std::ofstream(geschlafen) << nacht / 1000; }
};

// A colleague asks in the evening for a meeting at nine, and the computer wakes up shortly before.
TEST_F(Schlaf, AnAppointmentMadeOverNightIsRememberedInTime) {
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  rufen("sync_zubehoer");
  {
    server::Item termin;
    termin.subject = "Um neun";
    const int64_t beginn = tamrek::now_ms() + nacht + 10 * minute;
    termin.data = server::Event{.start = beginn, .end = beginn + 60 * minute};
    const auto sperre = site.lock();
    box.add(std::move(termin), box.folder("calendar")->id);
  }
  schlafen();
  EXPECT_TRUE(bald([&] { return rufen("erinnerungen").write().contains("Um neun"); }));
}

TEST_F(Schlaf, MailThatABusyServerPutOffGoesOutAfterTheNight) {
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  ews.fault({.match = "CreateItem", .status = 429, .retry_after = 3600});
  rufen("senden", {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Angebot"}, {"html", "x"}});
  ASSERT_TRUE(bald([&] { return ews.count("CreateItem") > 0; }));
  rufen("postausgang_anstossen");  // waits until the refusal has been read
  schlafen();
  EXPECT_TRUE(bald([&] { return !versandt().empty(); }));
}

// Servers count refused sign-ins, and lock the account.
TEST_F(Schlaf, APasswordThatIsAnotherOneInTheMorningIsTriedOnce) {
  site.add_mailbox("team@firma.example", "Team");
  site.grant(anna, "team@firma.example");
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(bald([&] { return rufen("konten").size() == 2; }));
  rufen("sync_now");
  programm.reset();
  ews.clear_log();
  starten_mit_bibliothek(SCHLAF, 1);
  // All that a start asks for. What is refused while the connections vanish, nobody hears of.
  const auto beantwortet = [&](const char* anfrage) {
    return std::ranges::count_if(ews.log(), [&](const server::LogEntry& jede) {
      return jede.operation == anfrage && jede.status == 200;
    });
  };
  ASSERT_TRUE(
      bald([&] { return beantwortet("GetStreamingEvents") >= 2 && beantwortet("Autodiscover") >= 1; }));
  rufen("sync_now");
  site.set_password(anna, "neues");
  ews.vanish();
  schlafen();
  ASSERT_TRUE(bald([&] { return site.refused() > 0; }));
  (void)programm->versuchen("sync_now");
  std::this_thread::sleep_for(std::chrono::seconds(3));
  EXPECT_EQ(site.refused(), 1u);
}
