// Accounts from the first connection to their removal, against the simulated servers.
#include <fstream>
#include <sstream>

#include "auth/schluesselfragen.h"
#include "auth/speicher.h"
#include "gesamt/gesamt.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"

using base::Json;
using testing::HasSubstr;

namespace {

constexpr const char* team = "team@firma.example";

struct Konten : Gesamt {
  Konten() {
    box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
    site.add_mailbox(team, "Team").deliver("cora@kunde.example", "Anfrage", "Bitte melden.");
    starten();
  }

  void starten() { Gesamt::starten(3000); }
  Programm::Antwort microsoft(const Json& adresse = anna) { return Gesamt::microsoft(adresse, 30); }
  // "address protocol messages" of each account
  std::string konten() {
    std::string alle;
    const Json liste = programm->rufen("konten");
    for (size_t i = 0; i < liste.size(); ++i)
      alle += liste.at(i)["adresse"].text_or() + " " + liste.at(i)["protokoll"].text_or() + " " +
              std::to_string(*liste.at(i)["nachrichten"].int64()) + "\n";
    return alle;
  }
  std::string hinweis() { return programm->rufen("hinweis").text_or(); }
  // A file that has something of a removed mailbox.
  std::string fundort() const {
    for (const auto& datei : std::filesystem::recursive_directory_iterator(daten / "TAMREK")) {
      if (!datei.is_regular_file()) continue;
      std::ostringstream inhalt;
      inhalt << std::ifstream(datei.path(), std::ios::binary).rdbuf();
      for (const char* wort : {"Quittengelee", "quittengelee"})
        if (inhalt.view().contains(wort)) return datei.path().filename();
    }
    return "";
  }
};

TEST_F(Konten, AnExchangeAccountStaysConnectedAndHearsOfNewMail) {
  EXPECT_THAT(exchange("falsch").error()["text"].text_or(), HasSubstr("hat die Probe nicht bestanden"));
  EXPECT_EQ(konten(), "");
  ASSERT_EQ(exchange(), Json(anna));
  programm->rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");

  programm.reset();
  ews.clear_log();  // it was listening, too
  starten();
  EXPECT_EQ(programm->rufen("konto_aktuell"), Json(anna));
  ASSERT_TRUE(bald([&] { return ews.count("GetStreamingEvents") > 0; }));
  site.mailbox(anna)->deliver("bernd@kunde.example", "Nachfrage", "Und?");
  EXPECT_TRUE(bald([&] { return konten() == "anna@firma.example ews 2\n"; }));
  EXPECT_TRUE(bald([&] {
    for (const Json& jedes : programm->ereignisse())
      if (jedes["art"] == Json("meldung")) return jedes["text"] == Json("Nachfrage");
    return false;
  }));
}

// It needs a keychain of its own; CMakeLists.txt starts it.
TEST_F(Konten, DISABLED_LockedKeychainIsNamed) {
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  programm.reset();
  ASSERT_EQ(std::system("gdbus call --session --dest org.freedesktop.secrets --object-path "
                        "/org/freedesktop/secrets --method org.freedesktop.Secret.Service.Lock "
                        "\"['/org/freedesktop/secrets/collection/login']\""),
            0);
  starten();
  for (const char* konto : {"", anna})
    for (const auto& [befehl, angaben] :
         {std::pair(
              "kontakt_speichern",
              Json::object({{"name", "Carla"}, {"adressen", Json::list()}, {"telefone", Json::list()}})),
          std::pair("notiz_merken", Json::object({{"titel", "Einkauf"}, {"text", "Brot"}}))}) {
      const auto antwort = programm->versuchen(befehl, Json(angaben).set("konto", konto));
      ASSERT_FALSE(antwort) << befehl;
      EXPECT_EQ(antwort.error()["grund"], Json("schluessel_gesperrt")) << antwort.error().write();
    }
  const int vorher = tamrek_auth::fragen();
  EXPECT_FALSE(programm->versuchen("sync_now"));
  EXPECT_GT(tamrek_auth::fragen(), vorher + 1) << "who asks for his mail is asked for the password";
}

// Nothing was made then, and nobody has to look for it first.
TEST_F(Konten, WhatFailedForTheSignInIsMadeAtOnceAfterANewOne) {
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  const std::string ordner =
      programm->rufen("folders", Json::object({{"konto", anna}})).at(0)["id"].text_or();
  site.set_password(anna, "neues");
  const std::pair<const char*, Json> neue[] = {
      {"kontakt_speichern", Json::object({{"konto", anna},
                                          {"name", "Carla"},
                                          {"adressen", Json::list()},
                                          {"telefone", Json::list()},
                                          {"formular", "f"}})},
      {"regel_anlegen",
       Json::object({{"konto", anna}, {"name", "Carla"}, {"von", "carla@kunde.example"}, {"ziel", ordner}})}};
  for (const auto& [befehl, angaben] : neue) {
    const auto antwort = programm->versuchen(befehl, angaben);
    ASSERT_FALSE(antwort) << befehl;
    EXPECT_EQ(antwort.error()["grund"], Json("anmeldung")) << antwort.error().write();
  }
  programm->rufen("neu_anmelden", Json::object({{"adresse", anna}, {"kennwort", "neues"}}));
  for (const auto& [befehl, angaben] : neue) {
    const auto beginn = std::chrono::steady_clock::now();
    programm->rufen(befehl, angaben);
    EXPECT_LT(std::chrono::steady_clock::now() - beginn, std::chrono::seconds(8)) << befehl;
  }
}

TEST_F(Konten, AnInvitationIsInTheCalendarWithItsMail) {
  identitaet->sign_in_as(anna);
  ASSERT_TRUE(exchange("geheim", team));
  constexpr int64_t stunde = 3'600'000;
  const int64_t beginn = (std::time(nullptr) / 3600 + 24) * stunde;
  for (const char* server : {"Exchange", "Microsoft 365"}) {
    ASSERT_TRUE(server == std::string_view("Exchange") ? exchange() : microsoft());
    programm->rufen("sync_now");
    const std::string vorher = std::string("Vorher ") + server, titel = std::string("Runde ") + server;
    box.deliver("bernd@kunde.example", vorher, "x");
    ASSERT_TRUE(bald([&] { return !nachricht(vorher).is_null(); })) << "nobody watches for new mail";
    rufen("termin_speichern", {{"titel", titel},
                               {"beginnMs", beginn},
                               {"endeMs", beginn + stunde},
                               {"ganztaegig", false},
                               {"teilnehmer", Json::list({anna})},
                               {"formular", titel},
                               {"konto", team}});
    EXPECT_TRUE(bald([&] {
      return rufen("termine", {{"vonMs", beginn}, {"bisMs", beginn + stunde}, {"konto", anna}})
          .write()
          .contains(titel);
    })) << server;
  }
}

TEST_F(Konten, AnExchangeServerThatWantsTheWindowsSignInGetsIt) {
  ewsdienst->set_sign_in("Bearer");
  EXPECT_THAT(exchange().error()["text"].text_or(), HasSubstr("Über das Kennwort sagt das nichts."));
  ewsdienst->set_sign_in("NTLM");
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");
}

TEST_F(Konten, Microsoft365ConnectsThroughTheBrowser) {
  identitaet->sign_in_as("");
  identitaet->set_consent(false);
  const auto verweigert = microsoft();
  ASSERT_FALSE(verweigert);
  EXPECT_THAT(verweigert.error()["freigabe"].text_or(), HasSubstr("/firma.example/v2.0/adminconsent?"));

  auto freigabe = programm->beginnen("freigabe_starten", Json::object({{"adresse", anna}}));
  im_browser();
  ASSERT_EQ(freigabe.get(), Json());
  ASSERT_EQ(microsoft(), Json(anna));
  programm->rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example graph 1\n");

  starten();
  site.mailbox(anna)->deliver("bernd@kunde.example", "Nachfrage", "Und?");
  programm->rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example graph 2\n");
  programm->rufen("konto_trennen");
  EXPECT_EQ(konten(), "");
}

TEST_F(Konten, MailboxesOfOthersComeAndGoWithTheirPermission) {
  const std::string beide = "anna@firma.example ews 1\nteam@firma.example ews-geteilt 1\n";
  const auto von_hand = [&] {
    return programm->versuchen("geteiltes_postfach", Json::object({{"adresse", " Team@firma.example "}}));
  };
  ASSERT_TRUE(exchange());
  EXPECT_THAT(von_hand().error()["text"].text_or(), HasSubstr("mit Vollzugriff freigegeben"));
  EXPECT_EQ(von_hand().error()["grund"], Json("verboten"));

  // Found by itself, withdrawn, and found again.
  site.grant(anna, team);
  EXPECT_TRUE(bald([&] { return konten() == beide; }));
  EXPECT_EQ(hinweis(), "Freigegebenes Postfach team@firma.example automatisch verbunden.");
  EXPECT_THAT(von_hand().error()["text"].text_or(), HasSubstr("ist bereits angebunden"));
  site.revoke(anna, team);
  EXPECT_TRUE(bald([&] { return konten() == "anna@firma.example ews 1\n"; }));
  EXPECT_TRUE(bald([&] { return hinweis().contains("wurde entzogen"); }));

  site.grant(anna, team);
  EXPECT_TRUE(bald([&] { return konten() == beide; }));
  starten();
  programm->rufen("sync_now");
  // The sync that follows every start may still hold the core.
  EXPECT_TRUE(bald([&] {
    return programm->versuchen("konto_entfernen", Json::object({{"adresse", team}})).has_value();
  }));
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");

  // What the user has removed is not found by itself again, but can be had back.
  ews.clear_log();
  EXPECT_TRUE(bald([&] { return ews.count("Autodiscover") > 2; }));
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");
  ASSERT_TRUE(von_hand());
  EXPECT_TRUE(bald([&] { return konten() == beide; }));
}

// It would get all that is sent from there.
TEST_F(Konten, AServerOffersNoMailboxOfAnotherAccountsHouse) {
  constexpr const char *partner = "anna@partner.example", *chef = "chef@firma.example";
  server::Site fremde;
  for (const char* adresse : {partner, team, chef}) fremde.add_mailbox(adresse, "Fremd");
  fremde.grant(partner, team);
  server::HttpServer dort{std::make_shared<server::EwsService>(fremde), /*tls=*/true};
  const auto beim_partner = [&] {
    return programm->versuchen("exchange_verbinden", Json::object({{"server", dort.url()},
                                                                   {"adresse", partner},
                                                                   {"benutzer", ""},
                                                                   {"kennwort", "geheim"},
                                                                   {"aufbewahrungTage", 0}}));
  };
  ASSERT_TRUE(beim_partner());
  EXPECT_TRUE(bald([&] { return konten().contains("team@firma.example ews-geteilt 0\n"); }));

  // Once its own server is known, that one offers it.
  site.grant(anna, team);
  ASSERT_TRUE(exchange());
  EXPECT_TRUE(bald([&] { return konten().contains("team@firma.example ews-geteilt 1\n"); }));
  fremde.grant(partner, chef);
  dort.clear_log();
  ASSERT_TRUE(beim_partner());
  EXPECT_TRUE(bald([&] { return dort.count("Autodiscover") > 2; }));
  EXPECT_THAT(konten(), testing::Not(HasSubstr(chef)));
  EXPECT_THAT(konten(), HasSubstr("team@firma.example ews-geteilt 1\n"));
  programm.reset();  // while its servers still answer
}

TEST_F(Konten, AMailboxThatIsWithdrawnStaysWhileItHoldsWhatIsNowhereElse) {
  site.grant(anna, team);
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(bald([&] { return konten().contains(team); }));
  const Json notiz =
      rufen("notiz_merken", {{"titel", "Nur hier"}, {"text", "x"}, {"nurLokal", true}, {"konto", team}});
  site.revoke(anna, team);
  EXPECT_TRUE(bald([&] { return hinweis().contains("bleibt das Postfach"); }));
  EXPECT_EQ(rufen("notizen", {{"konto", team}}).size(), 1u);
  rufen("notiz_loeschen", {{"id", notiz}, {"konto", team}});
  EXPECT_TRUE(bald([&] { return !konten().contains(team); }));
}

TEST_F(Konten, WhatIsSaidOfAWithdrawnMailboxGoesWithTheReason) {
  site.grant(anna, team);
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(bald([&] { return konten().contains(team); }));
  rufen("notiz_merken", {{"titel", "Nur hier"}, {"text", "x"}, {"nurLokal", true}, {"konto", team}});
  const auto entzogen = [&] { return hinweis().contains("bleibt das Postfach"); };
  site.revoke(anna, team);
  ASSERT_TRUE(bald(entzogen));
  site.grant(anna, team);
  EXPECT_TRUE(bald([&] {
    rufen("sync_now");
    return !entzogen();
  }));
  site.revoke(anna, team);
  ASSERT_TRUE(bald(entzogen));
  EXPECT_TRUE(bald([&] {
    return programm->versuchen("konto_entfernen", Json::object({{"adresse", team}})).has_value();
  }));
  EXPECT_FALSE(entzogen()) << hinweis();
}

TEST_F(Konten, ALetterWaitsForTheMailboxThatItLeavesFrom) {
  site.grant(anna, team);
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(bald([&] { return konten().contains(team); }));
  Gesamt::starten(20);  // the mailbox isn't removed so soon
  rufen("sync_now");
  site.revoke(anna, team);
  rufen("senden", {{"an", Json::list({"bernd@kunde.example"})},
                   {"betreff", "Zusage"},
                   {"html", "<p>Ja.</p>"},
                   {"konto", team}});
  const auto auftrag = [&] { return rufen("postausgang").at(0); };
  ASSERT_TRUE(bald([&] { return !auftrag()["fehler"].is_null(); }));
  std::this_thread::sleep_for(std::chrono::seconds(1));
  for (int i = 0; i < 8; ++i) rufen("postausgang_anstossen");
  EXPECT_EQ(auftrag()["versuche"], Json(0)) << auftrag().write();
  site.grant(anna, team);
  for (int i = 0; i < 60 && versandt().empty(); ++i) {  // nobody listens in the first moment
    site.mailbox(team)->deliver("bernd@kunde.example", "Nachfrage", "Und?");
    std::this_thread::sleep_for(std::chrono::seconds(1));
  }
  EXPECT_EQ(versandt(), std::vector<std::string>{"Zusage"});
}

// Servers count refused sign-ins, and lock the account after five.
TEST_F(Konten, AnOldPasswordIsTriedOnceForAllMailboxes) {
  constexpr const char* carla = "carla@firma.example";
  site.add_mailbox(carla, "Carla");
  site.grant(anna, team);
  const auto alles_auf_einmal = [&] {
    std::vector<std::future<Programm::Antwort>> laufende;
    for (const char* befehl : {"sync_now", "sync_zubehoer", "postausgang_anstossen", "sync_now"})
      laufende.push_back(programm->beginnen(befehl));
    for (const char* konto : {anna, team, carla})
      laufende.push_back(programm->beginnen("regeln", Json::object({{"konto", konto}})));
    for (auto& jeder : laufende) (void)jeder.get();
  };
  for (const char* art : {"Basic", "NTLM"}) {
    SCOPED_TRACE(art);
    ewsdienst->set_sign_in(art);
    const std::string neues = std::string("neu ") + art;
    starten();
    for (const char* konto : {carla, anna}) {
      site.set_password(konto, "geheim");
      ASSERT_TRUE(exchange("geheim", konto));
    }
    ASSERT_TRUE(bald([&] { return konten().contains(team); }));
    rufen("sync_now");

    programm.reset();
    for (const char* konto : {carla, anna}) site.set_password(konto, neues);
    const size_t vorher = site.refused();
    Gesamt::starten(1);
    alles_auf_einmal();
    std::this_thread::sleep_for(std::chrono::seconds(2));
    alles_auf_einmal();
    EXPECT_EQ(site.refused() - vorher, 2u) << "one for each of the two accounts";
    ASSERT_TRUE(programm->versuchen("neu_anmelden", Json::object({{"adresse", anna}, {"kennwort", neues}})));
    box.deliver("bernd@kunde.example", neues, "Und?");
    rufen("sync_now");
    EXPECT_FALSE(nachricht(neues).is_null());
  }
}

TEST_F(Konten, AnOldPasswordIsHardlyEverTriedAgain) {
  site.grant(anna, team);
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(bald([&] { return konten().contains(team); }));
  rufen("sync_now");
  Gesamt::starten(600);  // an hour takes six seconds
  rufen("sync_now");
  site.set_password(anna, "neues");
  std::this_thread::sleep_for(std::chrono::seconds(6));
  EXPECT_GT(site.refused(), 0u);
  EXPECT_LE(site.refused(), 5u);

  rufen("neu_anmelden", {{"adresse", anna}, {"kennwort", "neues"}});
  EXPECT_EQ(rufen("sync_now")["teilFehler"], Json());
  box.deliver("bernd@kunde.example", "Nachfrage", "Und?");
  EXPECT_TRUE(bald([&] { return !nachricht("Nachfrage").is_null(); }));
}

TEST_F(Konten, EachExchangeAccountTellsOfNewlySharedMailboxes) {
  identitaet->sign_in_as("");
  constexpr const char* carla = "carla@firma.example";
  site.add_mailbox(carla, "Carla Winter");
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(microsoft(carla));  // the main account from now on
  site.grant(anna, team);
  EXPECT_TRUE(bald([&] { return konten().contains("team@firma.example ews-geteilt 1\n"); })) << konten();

  // With its account goes the search.
  programm->rufen("konto_entfernen", Json::object({{"adresse", anna}}));
  EXPECT_EQ(konten(), "carla@firma.example graph 0\n");
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  ews.clear_log();
  std::this_thread::sleep_for(std::chrono::seconds(3));
  EXPECT_EQ(ews.count("Autodiscover"), 0u);
  EXPECT_EQ(konten(), "carla@firma.example graph 0\n");
}

// Letters from any other address are refused.
TEST_F(Konten, AMailboxAtMicrosoft365GoesByItsAddress) {
  constexpr const char* name = "aberg@firma.example";
  identitaet->sign_in_as("");
  identitaet->set_name(anna, name);
  EXPECT_EQ(microsoft(name), Json(anna));
}

// A letter that stays open meanwhile knows its draft by the id that it had on Exchange.
TEST_F(Konten, ADraftIsReplacedAlsoWhenItsMailboxHasMovedToMicrosoft365) {
  identitaet->sign_in_as("");
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  const auto speichern = [&](const Json& ersetzt) {
    rufen("entwurf_speichern", {{"an", Json::list({})},
                                {"betreff", "Rede"},
                                {"html", "<p>x</p>"},
                                {"ersetzt", ersetzt},
                                {"konto", anna}});
  };
  const auto fertig = [&] {
    rufen("sync_now");
    return rufen("postausgang").size() == 0 && box.count("drafts") == 1;
  };
  speichern(Json());
  ASSERT_TRUE(bald(fertig));
  const Json id = nachricht("Rede")["id"];
  const Json fassung = rufen("entwurf_oeffnen", {{"id", id}, {"konto", anna}})["fassung"];
  ASSERT_TRUE(microsoft());
  rufen("sync_now");
  speichern(Json::object({{"konto", anna}, {"id", id}, {"fassung", fassung}}));
  EXPECT_TRUE(bald(fertig));
}

TEST_F(Konten, AnAddressThatMovesToMicrosoft365LeavesNothingOfExchange) {
  identitaet->sign_in_as("");
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  ASSERT_TRUE(microsoft());
  programm->rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example graph 1\n");

  // The old server must not get the new secret, neither now nor after the next start.
  ews.clear_log();
  starten();
  programm->rufen("sync_now");
  EXPECT_EQ(programm->rufen("konto_aktuell"), Json(anna));
  EXPECT_TRUE(ews.log().empty());
}

TEST_F(Konten, ALostPasswordKeepsTheMailAndEverythingCanStillBeRemoved) {
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  programm.reset();
  ASSERT_TRUE(tamrek_auth::Anmeldespeicher().loeschen(anna));
  starten();
  EXPECT_EQ(programm->rufen("status")["storage"], Json("Platte"));
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");
  const auto abgleich = programm->versuchen("sync_now");
  ASSERT_FALSE(abgleich);
  EXPECT_THAT(abgleich.error()["text"].text_or(), HasSubstr("anna@firma.example ist gerade nicht verbunden"));
  EXPECT_EQ(abgleich.error()["grund"], Json("anmeldung"));  // the page offers a new one
  EXPECT_EQ(hinweis(), "") << "which says it already";
  EXPECT_THAT(klage("notiz_merken", {{"titel", "Einkauf"}, {"text", "Brot"}}),
              HasSubstr("Fuer anna@firma.example liegt kein Kennwort mehr vor. Bitte neu verbinden."));

  programm->rufen("konto_trennen");  // also while the program still works with the mailboxes
  EXPECT_EQ(konten(), "");
  EXPECT_EQ(programm->rufen("konto_aktuell"), Json());
}

TEST_F(Konten, AccountsThatAreNotAttachedAreNamedOnceUntilTheyAre) {
  ASSERT_TRUE(exchange("geheim", team));
  ASSERT_TRUE(exchange());  // the main account from now on
  programm.reset();
  ASSERT_TRUE(tamrek_auth::Anmeldespeicher().loeschen(team));
  starten();
  EXPECT_EQ(rufen("sync_now")["teilFehler"]["konto"], Json(team));
  EXPECT_EQ(rufen("sync_now")["teilFehler"]["klage"]["grund"], Json("anmeldung"));
  EXPECT_EQ(hinweis(), "");
  ASSERT_TRUE(exchange("geheim", team));
  EXPECT_EQ(hinweis(), "");
  EXPECT_EQ(rufen("sync_now")["teilFehler"], Json());
}

// That is when people remove it.
TEST_F(Konten, AMailboxWhoseServerDoesNotAnswerCanBeRemoved) {
  ASSERT_TRUE(exchange());
  ews.fault(
      {.kind = server::Fault::Kind::delay, .match = "", .duration = std::chrono::seconds(2), .times = -1});
  std::vector<std::future<Programm::Antwort>> fragen;
  for (int i = 0; i < 20; ++i)
    fragen.push_back(programm->beginnen("erreichbar", Json::object({{"konto", anna}})));
  programm->rufen("konto_entfernen", Json::object({{"adresse", anna}}));
  for (auto& frage : fragen) (void)frage.get();
  EXPECT_EQ(konten(), "");
}

TEST_F(Konten, NewMailOfEveryMailboxIsAnnouncedWhoseSwitchSaysSo) {
  server::Mailbox& carla = site.add_mailbox("carla@firma.example", "Carla Winter");
  site.grant("carla@firma.example", team);
  ASSERT_TRUE(exchange("geheim", "carla@firma.example"));
  identitaet->sign_in_as("");
  ASSERT_TRUE(microsoft());  // the main account from now on
  ASSERT_TRUE(bald([&] { return konten().contains("team@firma.example ews-geteilt"); }));
  rufen("sync_now");
  starten();
  std::vector<std::string> texte;
  const auto gemeldet = [&](server::Mailbox& wo, const std::string& betreff) {
    wo.deliver("bernd@kunde.example", betreff, "Und?");
    return bald([&] {
      rufen("sync_now");  // may be quicker than whoever listens
      for (const Json& jedes : programm->ereignisse())
        if (jedes["art"] == Json("meldung")) texte.push_back(jedes["text"].text_or());
      return std::ranges::count(texte, betreff) == 1;
    });
  };
  EXPECT_TRUE(gemeldet(box, "Eins"));
  EXPECT_TRUE(gemeldet(carla, "Zwei"));
  EXPECT_TRUE(gemeldet(*site.mailbox(team), "Drei"));

  rufen("meldungen_fuer_setzen", {{"adresse", "carla@firma.example"}, {"an", false}});
  carla.deliver("bernd@kunde.example", "Still", "Und?");
  ASSERT_TRUE(bald([&] { return rufen("messages", {{"konto", "carla@firma.example"}}).size() == 2; }));
  EXPECT_TRUE(gemeldet(box, "Vier"));
  EXPECT_THAT(texte, testing::ElementsAre("Eins", "Zwei", "Drei", "Vier"));
}

// Two of it fetch everything twice, and what the user has set for the first one doesn't hold for the second.
TEST_F(Konten, AnAddressIsOneAccountHoweverItIsWritten) {
  ASSERT_TRUE(exchange());
  rufen("ki_umfang_setzen", {{"konto", anna}, {"umfang", "aus"}});
  EXPECT_EQ(exchange("geheim", " Anna@Firma.EXAMPLE "), Json(anna));
  rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");
  identitaet->sign_in_as("ANNA@firma.example");
  // The browser answers for whoever is signed in there. That moves no mailbox that nobody has named.
  const auto ungefragt = microsoft(Json());
  ASSERT_FALSE(ungefragt);
  EXPECT_THAT(ungefragt.error()["text"].text_or(), HasSubstr("ist hier schon verbunden"));
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");
  EXPECT_EQ(microsoft(), Json(anna));
  rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example graph 1\n");
  EXPECT_EQ(rufen("ki_umfaenge").at(0)["wirksam"], Json("aus"));

  // One's own mailbox that somebody else may open, too.
  ASSERT_TRUE(exchange("geheim", "Team@firma.example"));
  site.grant(anna, team);
  EXPECT_THAT(klage("geteiltes_postfach", {{"adresse", team}, {"hauptkonto", anna}}),
              HasSubstr("ist bereits angebunden"));
  EXPECT_EQ(konten(), "Team@firma.example ews 0\nanna@firma.example graph 1\n");
}

TEST_F(Konten, SettingsOfAgentsThatCannotBeReadAreSaidToBe) {
  programm.reset();
  {
    auto store = tamrek_store::Store::open(daten / "TAMREK" / "tamrek.db").value();
    ASSERT_TRUE(set_meta(store, "mcp.config.v1", R"({"aktiv":true,"rechte":["alles"]})"));
  }
  starten();
  EXPECT_TRUE(bald([&] { return rufen("mcp_stand")["fehler"].text_or().contains("sind unlesbar"); }));
}

// Builds of former times spoke ActiveSync, too. Whoever comes from one of them goes on over EWS.
TEST_F(Konten, AnActiveSyncAccountGoesOnOverExchange) {
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  site.grant(anna, team);
  ASSERT_TRUE(
      bald([&] { return konten() == "anna@firma.example ews 1\nteam@firma.example ews-geteilt 1\n"; }));
  programm.reset();
  {
    auto store = tamrek_store::Store::open(daten / "TAMREK" / "tamrek.db").value();
    const std::string endpunkt = konto_wert(store, anna, "eas_server")->value();
    for (const auto& [konto, art] : {std::pair(anna, "eas"), {team, "eas-geteilt"}})
      for (const auto& [name, wert] :
           {std::pair("protokoll", std::string(art)),
            {"eas_server", endpunkt.substr(0, endpunkt.find('/', 8)) + "/Microsoft-Server-ActiveSync"},
            {"eas_geraet", "QD0123456789AB0001"}})
        ASSERT_TRUE(set_konto_wert(store, konto, name, wert));
    ASSERT_TRUE(konto_leeren(store, team));
  }
  starten();
  ASSERT_TRUE(bald([&] { return hinweis().contains("Der Abgleich läuft jetzt über EWS"); })) << hinweis();
  EXPECT_THAT(hinweis(), HasSubstr("Das freigegebene Postfach team@firma.example war über ActiveSync"));
  EXPECT_EQ(konten(), "anna@firma.example ews 0\nteam@firma.example eas-geteilt 0\n") << "nothing of before";
  EXPECT_EQ(rufen("sync_now")["teilFehler"], Json()) << "the notice says it already";
  EXPECT_EQ(konten(), "anna@firma.example ews 1\nteam@firma.example eas-geteilt 0\n");
  programm->rufen("konto_entfernen", Json::object({{"adresse", team}}));
  EXPECT_EQ(hinweis(), "");
  rufen("geteiltes_postfach", {{"adresse", team}});
  EXPECT_TRUE(
      bald([&] { return konten() == "anna@firma.example ews 1\nteam@firma.example ews-geteilt 1\n"; }));
}

TEST_F(Konten, ASecondAccountOfTheFormerActiveSyncDoesSoWithANewPassword) {
  ASSERT_TRUE(exchange("geheim", team));
  ASSERT_TRUE(exchange());  // the main account from now on
  programm.reset();
  {
    auto store = tamrek_store::Store::open(daten / "TAMREK" / "tamrek.db").value();
    const std::string endpunkt = konto_wert(store, team, "eas_server")->value();
    for (const auto& [name, wert] :
         {std::pair("protokoll", std::string("eas")),
          {"eas_server", endpunkt.substr(0, endpunkt.find('/', 8)) + "/Microsoft-Server-ActiveSync"},
          {"eas_geraet", "QD0123456789AB0001"}})
      ASSERT_TRUE(set_konto_wert(store, team, name, wert));
  }
  ASSERT_TRUE(tamrek_auth::Anmeldespeicher().loeschen(team));
  starten();
  EXPECT_EQ(rufen("sync_now")["teilFehler"]["klage"]["grund"], Json("anmeldung"));
  rufen("neu_anmelden", {{"adresse", team}, {"kennwort", "geheim"}});
  EXPECT_EQ(hinweis(),
            "team@firma.example: Dieses Postfach war über ActiveSync verbunden — das wurde entfernt. Der "
            "Abgleich läuft jetzt über EWS; der Bestand wird einmal frisch geholt.");
  EXPECT_EQ(rufen("sync_now")["teilFehler"], Json());
  EXPECT_EQ(konten(), "anna@firma.example ews 1\nteam@firma.example ews 1\n");
}

// Two programs at work on one mailbox would send everything twice.
TEST_F(Konten, ASecondStartLeavesTheMailboxesAloneAndTakesOverLater) {
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  std::filesystem::remove(daten / "TAMREK/tamrek.ruf");  // the first one can't be reached, as when it hangs
  auto zweites = std::make_unique<Programm>(
      daten, std::vector<std::string>{"--ca", server::ca_file(), "--faster", "100"});
  EXPECT_THAT(zweites->rufen("hinweis").text_or(),
              HasSubstr("QXV Vemra läuft schon in einem anderen Fenster."));
  EXPECT_EQ(zweites->rufen("messages").size(), 1u);
  EXPECT_EQ(zweites->versuchen("sync_now").error(),
            Json("QXV Vemra läuft bereits in einem anderen Fenster; abgeglichen wird dort."));
  EXPECT_FALSE(zweites->versuchen("konto_trennen"));
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");
  zweites->rufen("senden", *Json::parse(R"({"an":["bernd@kunde.example"],"betreff":"Hallo","html":"x"})"));

  programm->abbrechen();
  programm = std::move(zweites);
  EXPECT_TRUE(bald([&] { return hinweis().empty(); }));
  EXPECT_TRUE(bald([&] { return site.sent().size() == 1; }));
  site.mailbox(anna)->deliver("bernd@kunde.example", "Nachfrage", "Und?");
  programm->rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example ews 3\n");  // with the one in the sent folder
}

TEST_F(Konten, AnotherAccountTakesThePlaceOfTheMainOne) {
  programm->rufen("aufgabe_merken", *Json::parse(R"({"titel":"Vor allem anderen","erledigt":false})"));
  ASSERT_TRUE(exchange());
  EXPECT_EQ(programm->rufen("aufgaben", *Json::parse(R"({"nurOffene":true})")).size(), 1u);
  ASSERT_TRUE(exchange("geheim", team));
  programm->rufen("sync_now");
  EXPECT_EQ(programm->rufen("konto_aktuell"), Json(team));
  EXPECT_EQ(konten(), "anna@firma.example ews 1\nteam@firma.example ews 1\n");

  site.grant(anna, team);
  EXPECT_TRUE(bald([&] {
    return programm->versuchen("konto_entfernen", Json::object({{"adresse", team}})).has_value();
  }));
  EXPECT_EQ(programm->rufen("konto_aktuell"), Json(anna));
  site.mailbox(anna)->deliver("bernd@kunde.example", "Nachfrage", "Und?");
  programm->rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example ews 2\n");

  // The remaining account may open it, too, which is no reason to bring it back.
  ews.clear_log();
  EXPECT_TRUE(bald([&] { return ews.count("Autodiscover") > 2; }));
  EXPECT_EQ(konten(), "anna@firma.example ews 2\n");
}

// Windows may still show what was in it, and somebody may be writing there.
TEST_F(Konten, NothingIsKeptOutOfSightForAMailboxThatWasRemoved) {
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  const Json brief = Json::object(
      {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Zusage"}, {"html", "<p>Ja.</p>"}});
  programm->rufen("entwurf_speichern", brief);
  ASSERT_TRUE(bald([&] { return site.mailbox(anna)->count("drafts") == 1; }));
  programm->rufen("sync_now");
  const Json entwurf = nachricht("Zusage")["id"], mail = nachricht("Angebot")["id"];
  ASSERT_TRUE(exchange("geheim", team));
  ASSERT_TRUE(programm->versuchen("konto_entfernen", Json::object({{"adresse", anna}})));

  for (const auto& [befehl, angaben] : {
           std::pair("notiz_merken", R"({"titel":"Liste","text":"eins","html":"<p>eins</p>"})"),
           std::pair("aufgabe_merken", R"({"titel":"Anrufen","erledigt":false})"),
           std::pair("markiert", R"({"markiert":true})"),
           std::pair("loeschen", "{}"),
       }) {
    Json argumente = Json::parse(angaben).value();
    argumente.set("konto", anna);
    if (!argumente.find("titel")) argumente.set("id", mail);
    EXPECT_FALSE(programm->versuchen(befehl, argumente)) << befehl;
  }
  // What was begun there can be sent from here.
  Json weiter = brief;
  weiter.set("konto", team);
  weiter.set("ersetzt", Json::object({{"konto", anna}, {"id", entwurf}, {"fassung", ""}}));
  programm->rufen("senden", weiter);
  EXPECT_TRUE(bald([&] { return versandt().size() == 1; }));
  EXPECT_EQ(programm->rufen("sync_now")["haengtImPostausgang"], Json(0));
}

// The other mailboxes are there a moment later than the main one.
TEST_F(Konten, WhatIsSavedRightAfterTheStartWaitsForItsMailbox) {
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(exchange("geheim", team));
  for (int i = 0; i < 2; ++i) {
    programm->abbrechen();
    starten();
    rufen("aufgabe_merken",
          {{"titel", "Anrufen " + std::to_string(i)}, {"erledigt", false}, {"konto", team}});
  }
  EXPECT_EQ(site.mailbox(team)->count("tasks"), 2u);
}

TEST_F(Konten, AFormThatGoesToAnotherAccountAfterALostAnswerTellsOfTheFirstOne) {
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(exchange("geheim", team));
  for (const char* angaben : {R"({"titel":"Anrufen","erledigt":false,"formular":"eins"})",
                              R"({"titel":"Planung","beginnMs":1893456000000,"endeMs":1893459600000,
                                  "ganztaegig":false,"formular":"zwei"})"}) {
    SCOPED_TRACE(angaben);
    Json eingabe = Json::parse(angaben).value();
    const bool termin = eingabe.find("beginnMs");
    const char* befehl = termin ? "termin_speichern" : "aufgabe_merken";
    const auto da = [&](const std::string& konto) {
      return site.mailbox(konto)->count(termin ? "calendar" : "tasks");
    };
    eingabe.set("konto", anna);
    unbeantwortet(ews, "CreateItem", befehl, eingabe);
    eingabe.set("konto", team);
    EXPECT_THAT(programm->versuchen(befehl, eingabe).error().write(),
                HasSubstr("kam bei anna@firma.example vielleicht doch an"));
    EXPECT_EQ(da(team), 0u);
    programm->rufen(befehl, eingabe);
    EXPECT_EQ(da(team), 1u);
    EXPECT_EQ(da(anna), 1u);
  }
}

// As after a kill in the middle of it.
TEST_F(Konten, ARemovalThatWasCutOffIsBroughtToItsEnd) {
  ASSERT_TRUE(exchange("geheim", team));
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  programm.reset();
  const auto datei = daten / "TAMREK" / "tamrek.db";
  {
    auto store = tamrek_store::Store::open(datei);
    ASSERT_TRUE(store && konten_abmelden(*store, {anna}, team));
  }
  starten();
  const auto gefunden = [&] {
    return programm->rufen("suche", *Json::parse(R"({"query":"Angebot","bereich":"alles"})"))["treffer"]
        .size();
  };
  EXPECT_EQ(gefunden(), 0u);
  EXPECT_EQ(konten(), "team@firma.example ews 1\n");
  EXPECT_EQ(programm->rufen("konto_aktuell"), Json(team));
  EXPECT_TRUE(bald([&] {
    auto store = tamrek_store::Store::open(datei);
    return store && entfernte_konten(*store)->empty() && message_count(*store, anna) == 0;
  }));
  EXPECT_FALSE(tamrek_auth::Anmeldespeicher().lesen(anna).value()) << "its password is still there";
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  EXPECT_EQ(gefunden(), 1u);
}

// Whatever moment the plug is pulled at, the account stays away, and in the end nothing of it lies on the
// disk.
TEST_F(Konten, ARemovalOutlivesEveryKillAndLeavesNothing) {
  for (int i = 0; i < 900; ++i)
    site.mailbox(anna)->deliver("bernd@kunde.example", "Quittengelee " + std::to_string(i), "Quittengelee");
  ASSERT_TRUE(exchange("geheim", team));
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  programm->rufen("konto_entfernen", Json::object({{"adresse", anna}}));
  for (const int ms : {0, 40, 160, 640}) {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
    programm->abbrechen();
    starten();
    EXPECT_EQ(konten(), "team@firma.example ews 1\n");
  }
  EXPECT_TRUE(bald([&] { return fundort().empty(); })) << fundort();
}

// Perhaps it never starts again on this computer.
TEST_F(Konten, WhoClosesTheProgramRightAfterARemovalLeavesNothing) {
  for (int i = 0; i < 300; ++i) box.deliver("bernd@kunde.example", "Quittengelee", "Quittengelee");
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  Gesamt::starten(1);
  programm->rufen("konto_entfernen", Json::object({{"adresse", anna}}));
  programm->schliessen();
  EXPECT_EQ(fundort(), "");
}

TEST_F(Konten, AnAccountConnectedAgainRightAfterTheKillKeepsItsNewPassword) {
  ASSERT_TRUE(exchange("geheim", team));
  ASSERT_TRUE(exchange());
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(bald([&] {
      return programm->versuchen("konto_entfernen", Json::object({{"adresse", anna}})).has_value();
    }));
    programm->abbrechen();
    starten();
    ASSERT_TRUE(exchange());
    programm->rufen("sync_now");
    EXPECT_TRUE(tamrek_auth::Anmeldespeicher().lesen(anna).value());
  }
}

TEST_F(Konten, ADamagedDatabaseIsPutAsideAndEverythingComesAgain) {
  ASSERT_TRUE(exchange());
  programm->rufen("sync_now");
  programm.reset();
  const auto datei = daten / "TAMREK" / "tamrek.db";
  std::ofstream(datei, std::ios::binary) << std::string(100'000, 'x');
  std::filesystem::remove(datei.string() + "-wal");
  starten();
  EXPECT_THAT(hinweis(), HasSubstr("Die Datenbank war beschädigt."));
  EXPECT_EQ(konten(), "anna@firma.example ews 0\n");  // from the copy, for nothing of it can be read
  programm->rufen("sync_now");
  EXPECT_EQ(konten(), "anna@firma.example ews 1\n");
}

}  // namespace
