// What the window hears of each mailbox while the servers of others are silent, slow or refuse the sign-in.
#include "gesamt/gesamt.h"

using base::Json;
using namespace std::chrono_literals;

namespace {

constexpr const char* eva = "eva@firma.example";

struct Abgleich : Gesamt {
  // What is wrong with the mail of a mailbox; "" when all is well, "?" when nobody has said anything yet.
  std::string grund(const char* konto) {
    const Json lagen = rufen("sync_bericht")["lagen"];
    for (size_t i = 0; i < lagen.size(); ++i)
      if (lagen.at(i)["konto"] == Json(konto) && lagen.at(i)["bereich"] == Json("post"))
        return lagen.at(i)["klagen"].size() ? lagen.at(i)["klagen"].at(0)["grund"].text_or() : "";
    return "?";
  }
};

TEST_F(Abgleich, ASilentServerIsNamedWhileTheSyncStillWaitsForIt) {
  site.add_mailbox(eva, "Eva");
  identitaet->sign_in_as(eva);
  starten(100);
  ASSERT_TRUE(microsoft(eva));
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  EXPECT_EQ(grund(eva), "");

  box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
  graph.fault({.kind = server::Fault::Kind::hang_up, .match = "", .times = -1, .silent = true});
  auto lauf = programm->beginnen("sync_now");
  EXPECT_TRUE(bald([&] { return !nachricht("Angebot").is_null() && grund(anna).empty(); }));
  EXPECT_TRUE(bald([&] { return grund(eva) == "unerreichbar"; }));
  EXPECT_EQ(lauf.wait_for(0s), std::future_status::timeout);
  programm->abbrechen();
}

// The sync may have begun before, and ends with the complaint that was right then.
TEST_F(Abgleich, ARenewedSignInIsNotCalledInvalidByAnEarlierSync) {
  starten(1);
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  site.set_password(anna, "neues");
  ews.fault({.kind = server::Fault::Kind::delay, .match = "", .duration = 3s, .times = 1});
  auto alter = programm->beginnen("sync_now");
  ASSERT_TRUE(bald([&] { return ews.log().back().status == 0; }));
  rufen("neu_anmelden", {{"adresse", anna}, {"kennwort", "neues"}});
  EXPECT_NE(grund(anna), "anmeldung");
  EXPECT_FALSE(alter.get());
  EXPECT_NE(grund(anna), "anmeldung");
  rufen("sync_now");
  EXPECT_EQ(grund(anna), "");
}

}  // namespace
