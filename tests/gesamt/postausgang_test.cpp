// Jobs of the outbox that don't just go through, against the simulated Exchange.
#include "gesamt/gesamt.h"

using base::Json;

namespace {

struct Postausgang : Gesamt {};

TEST_F(Postausgang, an_edit_that_is_given_up_is_undone_in_the_local_copy) {
  box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
  starten(3000);
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  const Json ordner = programm->rufen("folders", Json::object({{"konto", anna}}));
  std::string eingang, archiv;
  for (size_t i = 0; i < ordner.size(); ++i)
    (ordner.at(i)["role"] == Json("inbox") ? eingang : archiv) = ordner.at(i)["id"].text_or();
  const auto mails = [&] {
    return programm->rufen("messages", Json::object({{"folder", eingang}, {"konto", anna}}));
  };
  ASSERT_EQ(mails().size(), 1u);
  const Json id = mails().at(0)["id"];

  ews.fault({.kind = server::Fault::Kind::refuse, .match = "MoveItem", .status = 500, .times = -1});
  programm->rufen("verschieben", Json::object({{"id", id}, {"konto", anna}, {"ziel", archiv}}));
  EXPECT_EQ(mails().size(), 0u);
  const auto haengt = [&] {
    const Json liste = programm->rufen("postausgang");
    return liste.size() == 1 && liste.at(0)["haengt"] == Json(true);
  };
  ASSERT_TRUE(bald([&] { return haengt() || (programm->rufen("postausgang_anstossen"), false); }));
  EXPECT_TRUE(bald([&] { return mails().size() == 1; })) << "it is still there";

  // The user insists.
  ews.clear_faults();
  programm->rufen("postausgang_erneut",
                  Json::object({{"marke", programm->rufen("postausgang").at(0)["marke"]}}));
  EXPECT_TRUE(bald([&] { return mails().size() == 0; }));
}

// Its own mailbox has nothing to send, and may be through with its jobs before the letter has gone out.
TEST_F(Postausgang, a_draft_of_another_mailbox_is_gone_once_it_was_sent) {
  constexpr const char* team = "team@firma.example";
  server::Mailbox& dort = site.add_mailbox(team, "Team");
  site.grant(anna, team);
  starten(3000);
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(bald([&] { return rufen("konten").size() == 2; }));
  rufen("sync_now");
  const auto brief = [](const char* konto, const Json& ersetzt) {
    return Json::object({{"an", Json::list({"bernd@kunde.example"})},
                         {"betreff", "Angebot"},
                         {"html", "<p>Anbei.</p>"},
                         {"konto", konto},
                         {"ersetzt", ersetzt}});
  };
  programm->rufen("entwurf_speichern", brief(team, {}));
  ASSERT_TRUE(bald([&] { return dort.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
  const Json liste = rufen("messages", {{"konto", team}});
  ASSERT_EQ(liste.size(), 1u);
  const Json offen = rufen("entwurf_oeffnen", {{"id", liste.at(0)["id"]}, {"konto", team}});
  programm->rufen(
      "senden",
      brief(anna,
            Json::object({{"konto", team}, {"id", offen["nachricht"]["id"]}, {"stand", offen["stand"]}})));
  EXPECT_TRUE(bald([&] { return dort.count("drafts") == 0; }));
  EXPECT_THAT(versandt(), testing::ElementsAre("Angebot"));
}

}  // namespace
