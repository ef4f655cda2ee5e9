#include "shell/rahmen/bestellungen.h"

#include <gtest/gtest.h>

#include <future>

#include "base/bald.h"
#include "base/testordner.h"
#include "shell/rahmen/angefangenes.h"

using base::Json;
using namespace std::chrono_literals;

namespace {

// Whether a new entry got through before a kill is certain only half a minute later.
TEST(Bestellungen, OfAnEarlierRunDontWaitForThoseAboutOtherEntries) {
  const Testordner ordner;
  base::Pool pool;
  tamrek::Angefangenes ablage(ordner.pfad, pool, 1min, [] {});
  for (const char* id : {"eins", "zwei"}) {
    const Json argumente = Json::object({{"konto", "a"}, {"id", id}});
    ablage.merken(std::string("bestellung/") + id,
                  Json::object({{"befehl", "tun"}, {"argumente", argumente}}).write(), "", 0);
  }
  std::promise<void> zweite;
  const auto ausfuehren = [&](const std::string&, const std::string& argumente) {
    if (argumente.contains("zwei"))
      zweite.set_value();
    else
      EXPECT_EQ(zweite.get_future().wait_for(30s), std::future_status::ready);
    return tamrek::Befehlsantwort{.gelungen = true, .json = "null"};
  };
  tamrek::Bestellungen bestellungen(ablage, pool,
                                    {.ausfuehren = ausfuehren,
                                     .heute = [](const auto&, const std::string& id) { return id; },
                                     .getan = [] {},
                                     .klagen = [](const auto&, const auto&, bool) {},
                                     .nochmal_nach = 1min});
  bestellungen.wiederaufnehmen([](auto, const auto&) { return true; });
  EXPECT_TRUE(bald([&] { return ablage.alle("bestellung/").empty(); }));
  pool.finish(10s);
}

}  // namespace
