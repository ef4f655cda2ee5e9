// A change of network: all connections are dead, and nobody says so.
#include "gesamt/gesamt.h"
#include "server/vanish.h"

using base::Json;
using namespace std::chrono_literals;

namespace {

using Uhr = std::chrono::steady_clock;

struct Netz : Gesamt, testing::WithParamInterface<const char*> {
  bool exchange_server() const { return std::string_view(GetParam()) == "exchange"; }
  server::HttpServer& dienst() { return exchange_server() ? ews : graph; }
};

TEST_P(Netz, AfterAChangeOfNetworkClicksAreAnsweredAndMailComesWithinSeconds) {
  if (!server::can_vanish()) GTEST_SKIP() << "Here only root may make connections die.";
  identitaet->sign_in_as(anna);
  starten(1);
  ASSERT_TRUE(exchange_server() ? exchange() : microsoft());
  rufen("sync_now");
  rufen("sync_zubehoer");
  box.deliver("bernd@kunde.example", "Vorher", "x");
  ASSERT_TRUE(bald([&] { return !nachricht("Vorher").is_null(); })) << "nobody watches for new mail";

  dienst().vanish();
  const auto beginn = Uhr::now();
  box.deliver("bernd@kunde.example", "Nachher", "x");
  // Nobody can tell whether the server has got what was sent in the last moments. So the user hears of it,
  // and tries again.
  const auto speichern = [&] {
    return programm->versuchen(
        "kontakt_speichern", *Json::parse(R"({"name":"Eva","adressen":[],"telefone":[],"formular":"eins"})"));
  };
  EXPECT_TRUE(speichern() || speichern());
  EXPECT_TRUE(bald([&] { return !nachricht("Nachher").is_null(); }));
  EXPECT_LT(Uhr::now() - beginn, 30s);
  EXPECT_EQ(box.count("contacts"), 1u);
}

INSTANTIATE_TEST_SUITE_P(Server, Netz, testing::Values("exchange", "microsoft"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
