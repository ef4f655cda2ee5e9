#include "ews/horchen.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/bald.h"
#include "exchange.h"

namespace tamrek_ews {
namespace {

using Stoerung = server::Fault::Kind;
using std::chrono::milliseconds;

struct Horchen : testing::Test {
  Exchange ex;
  std::string eingang = ex.ordner("inbox");
  std::unique_ptr<EwsBackend> postfach =
      EwsBackend::neu(ex.uebergang({.strom_stille = milliseconds(600)}), "anna@firma.example",
                      {.zeitzone = {},
                       .sammeln = milliseconds(20),
                       .mindestens = milliseconds(300),
                       .abfrage = milliseconds(20),
                       .abfragedauer = milliseconds(400)});

  void SetUp() override { ex.dienst->set_minute(milliseconds(15)); }  // a connection lasts 450 ms
  // What came before the first subscription is reported with it.
  void anfangen() { EXPECT_EQ(horchen(), "Meldung"); }

  // "leer", "Meldung" or the error's text.
  std::string horchen(std::stop_token stop = {}) {
    const auto ergebnis = postfach->watch(eingang, stop);
    if (!ergebnis) return ergebnis.error().text();
    if (ergebnis->empty()) return "leer";
    return ergebnis->size() == 1 && ergebnis->front().collection == eingang ? "Meldung" : "etwas anderes";
  }
};

TEST_F(Horchen, ReportsNewMailAndWhatHappenedBetweenTwoCalls) {
  anfangen();
  EXPECT_EQ(horchen(), "leer");
  ex.anna.deliver("b@x.example", "Hallo", "Text");
  EXPECT_EQ(horchen(), "Meldung");
  ex.dienst->set_minute(milliseconds(500));  // nothing ends the wait before the mail is there
  const std::jthread post([&] {
    std::this_thread::sleep_for(milliseconds(50));
    for (int i = 0; i < 3; ++i) ex.anna.deliver("b@x.example", "Noch eine", "Text");
  });
  EXPECT_EQ(horchen(), "Meldung");
  EXPECT_EQ(ex.http.count("Subscribe"), 1u);
}

TEST_F(Horchen, ALostSubscriptionIsRenewedAndReported) {
  anfangen();
  EXPECT_EQ(horchen(), "leer");
  ex.dienst->drop_subscriptions();
  EXPECT_EQ(horchen(), "Meldung");  // something may have been missed
  EXPECT_EQ(horchen(), "leer");
  EXPECT_EQ(ex.http.count("Subscribe"), 2u);
}

TEST_F(Horchen, WithoutAStreamItAsks) {
  ex.dienst->set_streaming(false);
  anfangen();
  EXPECT_EQ(horchen(), "leer");
  ex.anna.deliver("b@x.example", "Hallo", "Text");
  EXPECT_EQ(horchen(), "Meldung");
  EXPECT_EQ(horchen(), "leer");
  EXPECT_GT(ex.http.count("GetEvents"), 2u);
  EXPECT_EQ(ex.http.count("GetStreamingEvents"), 0u);
}

// An empty answer that comes too soon would make the caller spin.
TEST_F(Horchen, BrokenConnectionsAreFailuresAndEndInAsking) {
  anfangen();
  const server::Fault sofort_zu{
      .kind = Stoerung::substitute, .match = "GetStreamingEvents", .status = 200, .times = 2};
  ex.http.fault(sofort_zu);
  EXPECT_EQ(horchen(), "Netzwerkfehler: Die Benachrichtigungen sind abgerissen.");
  EXPECT_EQ(horchen(), "Netzwerkfehler: Die Benachrichtigungen sind abgerissen.");
  EXPECT_EQ(horchen(), "Meldung");  // subscribed anew, without a stream
  EXPECT_EQ(horchen(), "leer");
  EXPECT_EQ(ex.http.count("GetStreamingEvents"), 2u);
}

TEST_F(Horchen, AConnectionThatFellSilentEndsByItself) {
  anfangen();
  ex.http.fault(
      {.kind = Stoerung::delay, .match = "GetStreamingEvents", .duration = std::chrono::minutes(5)});
  const auto beginn = std::chrono::steady_clock::now();
  EXPECT_EQ(horchen(), "leer");
  EXPECT_LT(std::chrono::steady_clock::now() - beginn, std::chrono::minutes(1));
  EXPECT_EQ(horchen(), "Meldung");  // what it was to tell may be lost with it
}

// Nobody tells again what was told on the connection that is gone.
TEST_F(Horchen, AfterABrokenConnectionTheFolderIsLookedThrough) {
  anfangen();
  ex.http.fault({.kind = Stoerung::lose, .match = "GetStreamingEvents"});
  EXPECT_TRUE(horchen().starts_with("Netzwerkfehler"));
  EXPECT_EQ(horchen(), "Meldung");
}

TEST_F(Horchen, AWrongPasswordIsAQuestionOfSigningIn) {
  anfangen();
  EXPECT_EQ(horchen(), "leer");
  ex.site.set_password("anna@firma.example", "neu");
  EXPECT_EQ(horchen(), "Anmeldung erforderlich: Der Server hat Benutzer oder Kennwort nicht angenommen.");
}

TEST_F(Horchen, EndsAtOnceWhenAsked) {
  ex.dienst->set_minute(std::chrono::minutes(1));
  for (const bool strom : {true, false}) {
    ex.dienst->set_streaming(strom);
    const auto langes = EwsBackend::neu(ex.uebergang(), "anna@firma.example");
    EXPECT_EQ(OK(langes->watch(eingang, {})).size(), 1u);
    const auto dauer = kuerzeste(std::chrono::seconds(1), [&] {
      std::stop_source ende;
      const std::jthread wecker([&] {
        std::this_thread::sleep_for(milliseconds(100));
        ende.request_stop();
      });
      const auto beginn = std::chrono::steady_clock::now();
      EXPECT_TRUE(OK(langes->watch(eingang, ende.get_token())).empty());
      return std::chrono::steady_clock::now() - beginn;
    });
    EXPECT_LT(dauer, std::chrono::seconds(1));
  }
}

TEST(Umschlaege, AreCutAtTheirEnd) {
  const std::string strom =
      "<Envelope><a>x</a></Envelope><s:Envelope xmlns:s='u'></x></s:Envelope >\r\n<E></Env";
  for (size_t laenge = 1; laenge <= strom.size(); ++laenge) {
    Umschlaege umschlaege;
    std::vector<std::string> einzeln;
    for (size_t i = 0; i < strom.size(); i += laenge) {
      umschlaege.anfuegen(std::string_view(strom).substr(i, laenge));
      while (auto einer = umschlaege.naechster()) einzeln.push_back(*einer);
    }
    EXPECT_EQ(einzeln, (std::vector<std::string>{"<Envelope><a>x</a></Envelope>",
                                                 "<s:Envelope xmlns:s='u'></x></s:Envelope >"}));
  }
}

}  // namespace
}  // namespace tamrek_ews
