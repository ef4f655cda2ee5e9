// Edits that the provider refuses, against the simulated Exchange.
#include <gmock/gmock.h>

#include <filesystem>

#include "gesamt/programm.h"
#include "server/server.h"

using base::Json;

namespace {

TEST(Postausgang, an_edit_that_is_given_up_is_undone_in_the_local_copy) {
  const std::string anna = "anna@firma.example";
  const auto daten =
      std::filesystem::temp_directory_path() / ("tamrek-postausgang-" + std::to_string(getpid()));
  std::filesystem::create_directories(daten);
  server::Site site;
  site.add_mailbox(anna, "Anna Berg").deliver("bernd@kunde.example", "Angebot", "Anbei.");
  server::HttpServer ews(std::make_shared<server::EwsService>(site), /*tls=*/true);
  {
    Programm programm(daten, {"--ca", server::ca_file(), "--faster", "3000"});
    programm.rufen("exchange_verbinden", Json::object({{"server", ews.url()},
                                                       {"adresse", anna},
                                                       {"benutzer", ""},
                                                       {"kennwort", "geheim"},
                                                       {"aufbewahrungTage", 0}}));
    programm.rufen("sync_now");
    const Json ordner = programm.rufen("folders", Json::object({{"konto", anna}}));
    std::string eingang, archiv;
    for (size_t i = 0; i < ordner.size(); ++i)
      (ordner.at(i)["role"] == Json("inbox") ? eingang : archiv) = ordner.at(i)["id"].text_or();
    const auto mails = [&] {
      return programm.rufen("messages", Json::object({{"folder", eingang}, {"konto", anna}}));
    };
    ASSERT_EQ(mails().size(), 1u);
    const Json id = mails().at(0)["id"];

    ews.fault({.kind = server::Fault::Kind::refuse, .match = "MoveItem", .status = 500, .times = -1});
    programm.rufen("verschieben", Json::object({{"id", id}, {"konto", anna}, {"ziel", archiv}}));
    EXPECT_EQ(mails().size(), 0u);
    const auto haengt = [&] {
      const Json liste = programm.rufen("postausgang");
      return liste.size() == 1 && liste.at(0)["haengt"] == Json(true);
    };
    for (int i = 0; i < 10 && !haengt(); ++i) programm.rufen("postausgang_anstossen");
    ASSERT_TRUE(haengt());
    EXPECT_TRUE(bald([&] { return mails().size() == 1; })) << "it is still there";

    // The user insists.
    ews.clear_faults();
    programm.rufen("postausgang_erneut",
                   Json::object({{"marke", programm.rufen("postausgang").at(0)["marke"]}}));
    EXPECT_TRUE(bald([&] { return mails().size() == 0; }));
  }
  std::filesystem::remove_all(daten);
}

}  // namespace
