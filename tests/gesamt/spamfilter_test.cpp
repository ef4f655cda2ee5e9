// The spam filter's page and the reports from the mail window, with the whole program.
#include <fstream>
#include <sstream>

#include "gesamt/gesamt.h"

using base::Json;
using testing::HasSubstr;

namespace {

struct Spamfilter : Gesamt {
  Spamfilter() {
    box.deliver("gewinn@glueckslos.example", "Gewonnen", "Klicken Sie hier.");
    starten();
    EXPECT_TRUE(exchange());
    rufen("sync_now");
  }

  static Json ruf(const char* werkzeug, std::initializer_list<Json::Member> argumente = {}) {
    return Json::object({{"plugin", "sperr-werk"},
                         {"werkzeug", std::string("quarantaene.") + werkzeug},
                         {"argumente", Json::object(argumente)}});
  }
  Json seite(const char* werkzeug, std::initializer_list<Json::Member> argumente = {}) {
    return programm->rufen("werkzeug_rufen", ruf(werkzeug, argumente));
  }
  // A plugin's page chooses the server, and the user says whether it may.
  Json verbinden() {
    const Json frage =
        seite("verbinden", {{"server", relais.url()}, {"token", server::relay_key}})["rueckfrage"];
    EXPECT_THAT(frage["text"].text_or(), HasSubstr("localhost"));
    EXPECT_EQ(relais.log().size(), 0u);
    return rufen("werkzeug_freigeben", {{"marke", frage["marke"]}, {"ja", true}})["ergebnis"];
  }
  std::string alles_gespeicherte() const {
    std::stringstream text;
    for (const auto& eintrag : std::filesystem::recursive_directory_iterator(daten))
      if (eintrag.is_regular_file()) text << std::ifstream(eintrag.path(), std::ios::binary).rdbuf();
    return text.str();
  }

  std::shared_ptr<server::Relay> dienst = std::make_shared<server::Relay>(site, anna);
  server::HttpServer relais{dienst, /*tls=*/true};
};

TEST_F(Spamfilter, IsAskedAboutHeldMailOnlyWithTheUsersYes) {
  const Json erste = verbinden();
  const Json wahl[] = {erste["data"].at(0)["id"], erste["verbindung"]};
  const auto fragen = [&] {
    return seite("freigeben", {{"id", wahl[0]}, {"verbindung", wahl[1]}})["rueckfrage"];
  };
  const Json frage = fragen(), zweite = fragen();
  EXPECT_EQ(frage["text"], Json("Diese Nachricht aus der Quarantäne freigeben?"));
  EXPECT_EQ(relais.count("release"), 0u);
  EXPECT_EQ(rufen("werkzeug_freigeben", {{"marke", zweite["marke"]}, {"ja", false}})["ergebnis"]["abgelehnt"],
            Json(true));
  EXPECT_EQ(relais.count("release"), 0u);

  // The answer gets lost: it is not reported as done, and the same yes can't do it again.
  relais.fault({.kind = server::Fault::Kind::lose, .match = "release"});
  EXPECT_THAT(klage("werkzeug_freigeben", {{"marke", frage["marke"]}, {"ja", true}}),
              HasSubstr("nicht erreichbar"));
  EXPECT_THAT(klage("werkzeug_freigeben", {{"marke", frage["marke"]}, {"ja", true}}),
              HasSubstr("gilt nicht mehr"));
  EXPECT_EQ(relais.count("release"), 1u);

  EXPECT_THAT(klage("werkzeug_rufen",
                    {{"plugin", "sperr-werk"}, {"werkzeug", "mail.senden"}, {"argumente", Json::object()}}),
              HasSubstr("„mail-schreiben\""));
  EXPECT_THAT(klage("werkzeug_rufen",
                    {{"plugin", "fremd"}, {"werkzeug", "quarantaene.liste"}, {"argumente", Json::object()}}),
              HasSubstr("nicht installiert"));
  EXPECT_THAT(alles_gespeicherte(), testing::Not(HasSubstr(server::relay_key)));
}

TEST_F(Spamfilter, DoesWhatTheUserSaidYesTo) {
  const Json erste = verbinden();
  const size_t vorher = dienst->held(), post = box.items("inbox").size();
  const std::pair<const char*, const char*> taten[] = {{"freigeben", "release"},
                                                       {"whitelisten", "allow-sender"},
                                                       {"spam", "report-spam"},
                                                       {"blockieren", "block-sender"}};
  for (size_t i = 0; i < std::size(taten); ++i) {
    const auto& [werkzeug, getan] = taten[i];
    const Json frage =
        seite(werkzeug, {{"id", erste["data"].at(i)["id"]}, {"verbindung", erste["verbindung"]}});
    const Json antwort = rufen("werkzeug_freigeben", {{"marke", frage["rueckfrage"]["marke"]}, {"ja", true}});
    EXPECT_EQ(antwort["ergebnis"]["action"], Json(getan));
    EXPECT_EQ(dienst->held(), vorher - i - 1) << getan;
  }
  EXPECT_EQ(box.items("inbox").size(), post + 2) << "released, and let through with their sender";
}

TEST_F(Spamfilter, HearsOfMailInTheInboxOnceItIsConnected) {
  const Json id = nachricht("Gewonnen")["id"];
  EXPECT_THAT(klage("smtp_mail_feedback", {{"id", id}, {"konto", nullptr}, {"action", "report-spam"}}),
              HasSubstr("Einstellungen → Spamfilter"));

  // The window goes on while the user is at the browser.
  const Json frage = seite("anmelden", {{"server", relais.url()}})["rueckfrage"];
  auto anmeldung =
      programm->beginnen("werkzeug_freigeben", Json::object({{"marke", frage["marke"]}, {"ja", true}}));
  EXPECT_EQ(rufen("messages").size(), 1u);
  im_browser();
  ASSERT_TRUE(anmeldung.get());

  EXPECT_EQ(rufen("smtp_mail_feedback", {{"id", id}, {"konto", anna}, {"action", "report-spam"}})["state"],
            Json("done"));
  EXPECT_THAT(relais.log().back().body, HasSubstr("gewinn@glueckslos.example"));
  EXPECT_EQ(klage("smtp_mail_feedback", {{"id", id}, {"konto", nullptr}, {"action", "delete"}}),
            "Unbekannte Aktion.");
  EXPECT_EQ(klage("smtp_mail_feedback", {{"id", "fehlt"}, {"konto", nullptr}, {"action", "report-spam"}}),
            "Nachricht nicht gefunden.");
  starten();
  EXPECT_EQ(seite("liste")["ergebnis"]["email"], Json(anna)) << "still connected after a restart";
  EXPECT_EQ(seite("trennen")["ergebnis"]["getrennt"], Json(true));
  EXPECT_EQ(dienst->sign_ins(), 0u);
}

}  // namespace
