// Jobs of the outbox that don't just go through, against the simulated Exchange.
#include <atomic>

#include "base/bytes.h"
#include "gesamt/gesamt.h"
#include "store/datenbank.h"

using base::Json;

namespace {

struct Postausgang : Gesamt {
  void sende(const char* betreff) {
    rufen("senden", {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", betreff}, {"html", "x"}});
  }
  // Saves a draft, and gives the letter that it becomes.
  void sichere_entwurf(Json& brief) {
    brief = Json::object(
        {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Angebot"}, {"html", "<p>Anbei.</p>"}});
    programm->rufen("entwurf_speichern", brief);
    ASSERT_TRUE(bald([&] { return box.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
    const Json id = nachricht("Angebot")["id"],
               offen = rufen("entwurf_oeffnen", {{"id", id}, {"konto", anna}});
    brief.set("ersetzt", Json::object({{"konto", anna}, {"id", id}, {"fassung", offen["fassung"]}}));
  }
};

TEST_F(Postausgang, AnEditThatIsGivenUpIsUndoneInTheLocalCopy) {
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

// Nobody waits for the next sync to see that his letter is out.
TEST_F(Postausgang, ALetterThatASyncHasTakenAlongStandsAmongTheSentOnes) {
  struct {
    const char* art;
    std::function<Programm::Antwort()> verbinden;
    server::HttpServer& server;
  } const faelle[] = {{"Exchange", [&] { return exchange(); }, ews},
                      {"Microsoft 365", [&] { return microsoft(); }, graph}};
  site.show_sent_after(std::chrono::seconds(1));
  identitaet->sign_in_as(anna);
  for (const auto& [art, verbinden, server] : faelle) {
    starten(1);  // the outbox itself tries again later than the sync
    ASSERT_TRUE(verbinden()) << art;
    rufen("sync_now");  // before it, nobody knows which folder is that of the sent ones
    server.fault({.kind = server::Fault::Kind::hang_up, .times = -1});
    sende(art);
    EXPECT_EQ(rufen("postausgang_anstossen"), Json(0));
    server.clear_faults();
    // A sync that had begun before is the one that is waited for, and may have met the fault.
    ASSERT_TRUE(bald([&] { return rufen("sync_now"), rufen("postausgang").size() == 0; })) << art;
    EXPECT_TRUE(bald([&] { return !nachricht(art).is_null(); })) << art;
  }
}

// The user was told that it is lost, and may have written it anew in another mailbox.
TEST_F(Postausgang, ALetterIsNotSentAnyMoreOnceItsMailboxWasRemoved) {
  identitaet->sign_in_as(anna);
  starten(3000);
  struct Weg {
    server::HttpServer& dienst;
    const char *senden, *suchen;
  };
  for (const Weg& weg :
       {Weg{ews, "CreateItem", "FindItem"}, {graph, "POST /me/messages", "GET /me/messages"}}) {
    ASSERT_TRUE(&weg.dienst == &ews ? exchange() : microsoft());
    rufen("sync_now");
    weg.dienst.fault({.kind = server::Fault::Kind::hang_up, .match = weg.senden});
    sende("Angebot");
    ASSERT_TRUE(bald([&] { return weg.dienst.count(weg.senden) == 1; }));
    // It might have got through, so it is looked for, again and again.
    const size_t bisher = weg.dienst.count(weg.suchen);
    auto lauf = programm->beginnen("postausgang_anstossen");
    ASSERT_TRUE(bald([&] { return weg.dienst.count(weg.suchen) >= bisher + 2; }));
    rufen("konto_entfernen", {{"adresse", anna}});
    (void)lauf.get();
    EXPECT_THAT(versandt(), testing::IsEmpty()) << weg.senden;
    EXPECT_EQ(box.count("drafts"), 0u) << weg.senden;
  }
}

// While the question stands there, another window sends a letter.
TEST_F(Postausgang, AMailboxTakesNoMoreLettersWithItThanTheUserWasTold) {
  starten(1);
  ASSERT_TRUE(exchange());
  ews.fault({.kind = server::Fault::Kind::hang_up, .times = -1});
  const auto entfernen = [&](const char* befehl, const Json& gesagt) {
    return programm->versuchen(befehl, Json::object({{"adresse", anna}, {"verlust", gesagt}}));
  };
  for (const char* befehl : {"konto_entfernen", "konto_trennen"}) {
    const Json gesagt = rufen("trennen_verlust");
    sende("Angebot");
    const auto abgelehnt = entfernen(befehl, gesagt);
    ASSERT_FALSE(abgelehnt) << befehl;
    EXPECT_EQ(abgelehnt.error()["grund"], Json("veraltet")) << befehl;
  }
  EXPECT_EQ(rufen("postausgang").size(), 2u);
  EXPECT_TRUE(entfernen("konto_entfernen", rufen("trennen_verlust")));
  EXPECT_EQ(rufen("konten").size(), 0u);
}

TEST_F(Postausgang, ALetterThatMicrosoft365HasSentIsNotSentAgainOverExchange) {
  identitaet->sign_in_as(anna);
  starten(3000);
  ASSERT_TRUE(microsoft());
  rufen("sync_now");
  const auto brief = [](const Json& ersetzt) {
    return Json::object({{"an", Json::list({"bernd@kunde.example"})},
                         {"betreff", "Angebot"},
                         {"html", "x"},
                         {"ersetzt", ersetzt},
                         {"bleibt", true}});
  };
  const Json entwurf = programm->rufen("entwurf_speichern", brief({}))["id"];
  ASSERT_TRUE(bald([&] { return box.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
  graph.fault({.kind = server::Fault::Kind::lose, .match = "/send"});
  programm->rufen("senden", brief(Json::object({{"konto", anna}, {"id", entwurf}, {"fassung", ""}})));
  ASSERT_TRUE(bald([&] { return versandt().size() == 1; }));
  programm->abbrechen();
  graph.fault({.kind = server::Fault::Kind::hang_up, .times = -1});
  starten(3000);
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(bald([&] { return rufen("postausgang").size() == 0; }));
  EXPECT_THAT(versandt(), testing::ElementsAre("Angebot"));
  EXPECT_TRUE(bald([&] { return rufen("sync_now"), box.count("drafts") == 0; })) << "it looks unsent";
}

// Its messages and folders have other ids there.
TEST_F(Postausgang, WhatWasFiledWithoutANetworkIsFiledOnAnotherKindOfServer) {
  identitaet->sign_in_as(anna);
  box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
  starten(3000);
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  const auto ordner = [&](const char* rolle) {
    const Json alle = rufen("folders", {{"konto", anna}});
    for (size_t i = 0; i < alle.size(); ++i)
      if (alle.at(i)["role"] == Json(rolle)) return alle.at(i)["id"];
    return Json();
  };
  const auto ablegen = [&](const char* wohin) {
    rufen("verschieben", {{"id", nachricht("Angebot")["id"]}, {"konto", anna}, {"ziel", ordner(wohin)}});
  };
  const auto liegt_in = [&](const char* rolle) {
    const Json mails = rufen("messages", {{"folder", ordner(rolle)}, {"konto", anna}});
    return mails.size() == 1 && rufen("postausgang").size() == 0;
  };
  ews.fault({.kind = server::Fault::Kind::hang_up, .match = "", .times = -1});
  ablegen("junk");
  ASSERT_TRUE(microsoft());
  rufen("sync_now");
  EXPECT_TRUE(bald([&] { return box.count("junkemail") == 1 && liegt_in("junk"); }));

  ews.clear_faults();
  graph.fault({.kind = server::Fault::Kind::hang_up, .match = "", .times = -1});
  ablegen("inbox");
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  EXPECT_TRUE(bald([&] { return box.count("inbox") == 1 && liegt_in("inbox"); }));
}

TEST_F(Postausgang, NothingIsFiledInAFolderThatAnotherDeviceHasJustThrownAway) {
  identitaet->sign_in_as(anna);
  box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
  const auto kunden = box.create_folder("Kunden");
  const auto vorher = box.folder(kunden)->parent;
  starten(3000);
  const std::function<bool()> wege[] = {[&] { return exchange().has_value(); },
                                        [&] { return microsoft().has_value(); }};
  for (const auto& verbinden : wege) {
    ASSERT_TRUE(verbinden());
    rufen("sync_now");
    const Json alle = rufen("folders", {{"konto", anna}});
    Json ziel;
    for (size_t i = 0; i < alle.size(); ++i)
      if (alle.at(i)["name"] == Json("Kunden")) ziel = alle.at(i)["id"];
    box.folder(kunden)->parent = box.folder("deleteditems")->id;
    rufen("verschieben", {{"id", nachricht("Angebot")["id"]}, {"konto", anna}, {"ziel", ziel}});
    EXPECT_TRUE(bald([&] {
      const Json offen = rufen("postausgang");
      return offen.size() == 1 && offen.at(0)["fehler"] == Json("Den Zielordner gibt es nicht mehr.");
    })) << rufen("postausgang").write();
    EXPECT_EQ(box.count("inbox"), 1u);
    EXPECT_FALSE(nachricht("Angebot").is_null());
    // What is seen to have failed is being carried out for another moment, and can't be discarded in it.
    const Json auftrag = Json::object({{"marke", rufen("postausgang").at(0)["marke"]}});
    EXPECT_TRUE(bald([&] { return programm->versuchen("postausgang_verwerfen", auftrag).has_value(); }));
    box.folder(kunden)->parent = vorher;
  }
}

// The window with the answer was open already.
TEST_F(Postausgang, WhatIsAnsweredOnAnotherKindOfServerIsMarkedThere) {
  identitaet->sign_in_as(anna);
  box.deliver("bernd@kunde.example", "Frage", "Wann?");
  starten(3000);
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  const Json offen = nachricht("Frage")["id"];
  ASSERT_TRUE(microsoft());
  rufen("sync_now");
  programm->rufen("beantwortet",
                  Json::object({{"id", offen}, {"konto", anna}, {"art", "geantwortet"}, {"brief", Json()}}));
  EXPECT_TRUE(bald([&] { return nachricht("Frage")["antwort"] == Json("geantwortet"); }));
}

// Its own mailbox has nothing to send, and may be through with its jobs before the letter has gone out. The
// server that sends the letter may know nothing of the draft.
TEST_F(Postausgang, ADraftOfAnotherMailboxIsGoneOnceItWasSent) {
  constexpr const char *team = "team@firma.example", *otto = "otto@firma.example";
  site.add_mailbox(team, "Team");
  site.add_mailbox(otto, "Otto Kern");
  site.grant(anna, team);
  identitaet->sign_in_as(otto);
  starten(3000);
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(microsoft(otto));
  ASSERT_TRUE(bald([&] { return rufen("konten").size() == 3; }));
  rufen("sync_now");
  const auto brief = [](const char* konto, const char* betreff, const Json& ersetzt) {
    return Json::object({{"an", Json::list({"bernd@kunde.example"})},
                         {"betreff", betreff},
                         {"html", "<p>Anbei.</p>"},
                         {"konto", konto},
                         {"ersetzt", ersetzt}});
  };
  const struct {
    const char *betreff, *entwurf, *absender;
  } faelle[] = {{"Auf demselben Server", team, anna},
                {"Von Microsoft 365 zu Exchange", otto, anna},
                {"Von Exchange zu Microsoft 365", team, otto}};
  for (const auto& [betreff, entwurf, absender] : faelle) {
    SCOPED_TRACE(betreff);
    server::Mailbox& dort = *site.mailbox(std::string_view(entwurf));
    programm->rufen("entwurf_speichern", brief(entwurf, betreff, {}));
    ASSERT_TRUE(bald([&] { return dort.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
    const Json liste = rufen("messages", {{"konto", entwurf}});
    ASSERT_EQ(liste.size(), 1u);
    const Json offen = rufen("entwurf_oeffnen", {{"id", liste.at(0)["id"]}, {"konto", entwurf}});
    programm->rufen("senden", brief(absender, betreff,
                                    Json::object({{"konto", entwurf},
                                                  {"id", offen["nachricht"]["id"]},
                                                  {"fassung", offen["fassung"]}})));
    EXPECT_TRUE(bald([&] { return dort.count("drafts") == 0 && rufen("postausgang").size() == 0; }))
        << rufen("postausgang").write();
    EXPECT_EQ(versandt().back(), betreff);
  }
  EXPECT_EQ(versandt().size(), std::size(faelle));

  // While such a letter waits for a connection, somebody else throws its draft away.
  for (const auto& [betreff, entwurf, absender] : faelle) {
    SCOPED_TRACE(betreff);
    server::Mailbox& dort = *site.mailbox(std::string_view(entwurf));
    programm->rufen("entwurf_speichern", brief(entwurf, betreff, {}));
    ASSERT_TRUE(bald([&] { return dort.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
    const Json id = rufen("messages", {{"konto", entwurf}}).at(0)["id"];
    const Json fassung = rufen("entwurf_oeffnen", {{"id", id}, {"konto", entwurf}})["fassung"];
    for (auto* server : {&ews, &graph}) server->fault({.kind = server::Fault::Kind::hang_up, .times = -1});
    programm->rufen("senden", brief(absender, betreff,
                                    Json::object({{"konto", entwurf}, {"id", id}, {"fassung", fassung}})));
    dort.remove(dort.items("drafts").at(0).id);
    for (auto* server : {&ews, &graph}) server->clear_faults();
    rufen("postausgang_anstossen");
    ASSERT_TRUE(bald([&] {
      const Json offen = rufen("postausgang");
      return offen.size() == 1 && offen.at(0)["haengt"] == Json(true);
    })) << rufen("postausgang").write()
        << versandt().size();
    EXPECT_EQ(versandt().size(), std::size(faelle));
    rufen("postausgang_verwerfen", {{"marke", rufen("postausgang").at(0)["marke"]}});
  }
}

// The program is killed before it hears what became of the letter.
TEST_F(Postausgang, ALetterThatIsTakenBackStaysSoWhenTheProgramIsKilledInThatMoment) {
  starten(3000);
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  for (const auto& [betreff, kommt_an] : {std::pair{"Noch hier", false}, {"Schon weg", true}}) {
    SCOPED_TRACE(betreff);
    std::atomic<bool> genommen = false;
    ews.fault({.kind = kommt_an ? server::Fault::Kind::lose : server::Fault::Kind::hang_up,
               .match = "SendItem",
               .before = [&] {
                 const Json marke = rufen("postausgang").at(0)["marke"];
                 genommen = rufen("auftrag_verwerfen", {{"marke", marke}}) == Json(true);
                 programm->abbrechen();
               }});
    sende(betreff);
    ASSERT_TRUE(bald([&] { return genommen.load(); }));
    starten(3000);
    EXPECT_TRUE(bald([&] { return box.count("drafts") == 0 && box.count("sentitems") == kommt_an; }));
    EXPECT_EQ(rufen("postausgang").size(), 0u);
    if (kommt_an)
      EXPECT_TRUE(bald([&] { return rufen("hinweis").text_or().contains("„Schon weg“ war schon hinaus"); }));
    else
      EXPECT_EQ(rufen("hinweis"), Json());
  }
  EXPECT_THAT(versandt(), testing::ElementsAre("Schon weg"));
}

// On a train: the letter can't leave, and the user goes back to what he had saved.
TEST_F(Postausgang, ADiscardedLetterGivesItsDraftBack) {
  starten(3000);
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  Json brief;
  ASSERT_NO_FATAL_FAILURE(sichere_entwurf(brief));
  ews.fault({.kind = server::Fault::Kind::refuse, .match = "SendItem", .status = 500, .times = -1});
  programm->rufen("senden", brief);
  ASSERT_TRUE(bald([&] { return rufen("postausgang").at(0)["vielleichtGesendet"] == Json(true); }));
  EXPECT_TRUE(nachricht("Angebot").is_null());
  const Json marke = rufen("postausgang").at(0)["marke"];
  ASSERT_TRUE(bald([&] { return rufen("auftrag_verwerfen", {{"marke", marke}}) == Json(true); }));
  EXPECT_TRUE(bald([&] { return box.count("drafts") == 1 && !nachricht("Angebot").is_null(); }));
  EXPECT_TRUE(versandt().empty());
}

// A server that takes nothing of it takes no draft either.
TEST_F(Postausgang, ARefusedLetterThatIsDiscardedIsADraftAsItWasLast) {
  struct Fall {
    std::string konto;
    server::HttpServer& dienst;
    const char* abgelehnt;
    server::Mailbox& dort;
    Json brief = {};
  } faelle[] = {{anna, ews, "SendItem", box},
                {"carla@firma.example", graph, "/send", site.add_mailbox("carla@firma.example", "Carla")},
                {"team@firma.example", ews, "CreateItem", site.add_mailbox("team@firma.example", "Team")}};
  starten(3000);
  for (const Fall& fall : faelle) {
    identitaet->sign_in_as(fall.konto);
    ASSERT_TRUE(&fall.dienst == &ews ? exchange("geheim", fall.konto) : microsoft(fall.konto));
  }
  rufen("sync_now");
  const auto entwurf = [&](const Fall& fall) {
    const Json id = rufen("messages", {{"konto", fall.konto}}).at(0)["id"];
    return rufen("entwurf_oeffnen", {{"id", id}, {"konto", fall.konto}});
  };
  const auto geht_weiter = [&](Fall& fall) {
    const Json da = entwurf(fall);
    fall.brief.set(
        "ersetzt",
        Json::object({{"konto", fall.konto}, {"id", da["nachricht"]["id"]}, {"fassung", da["fassung"]}}));
  };
  for (Fall& fall : faelle) {
    SCOPED_TRACE(fall.abgelehnt);
    fall.brief = Json::object({{"konto", fall.konto},
                               {"an", Json::list({"bernd@kunde.example"})},
                               {"betreff", "Angebot"},
                               {"html", "<p>Anbei.</p>"}});
    programm->rufen("entwurf_speichern", fall.brief);
    ASSERT_TRUE(bald([&] { return fall.dort.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
    geht_weiter(fall);
    fall.brief.set("html", "<p>Anbei der Plan.</p>");
    fall.brief.set(
        "anhaenge",
        Json::list({Json::object({{"name", "Plan.pdf"}, {"art", "application/pdf"}, {"daten", "QUJD"}})}));
    fall.dienst.fault(
        {.kind = server::Fault::Kind::refuse, .match = fall.abgelehnt, .status = 400, .times = -1});
    programm->rufen("senden", fall.brief);
    // It is refused once nothing of it is left there.
    Json auftrag;
    ASSERT_TRUE(bald([&] {
      auftrag = rufen("postausgang").at(0);
      return auftrag["versuche"] != Json(0) && auftrag["vielleichtGesendet"] == Json(false);
    }));
    EXPECT_EQ(rufen("auftrag_verwerfen", {{"marke", auftrag["marke"]}, {"vielleichtGesendet", false}}),
              Json(true));
    const Json danach = entwurf(fall)["nachricht"];
    EXPECT_THAT(danach["html"].text_or(), testing::HasSubstr("Anbei der Plan."));
    EXPECT_EQ(danach["anhaenge"].size(), 1u);
    EXPECT_EQ(rufen("messages", {{"konto", fall.konto}}).size(), 1u);
  }
  programm->abbrechen();

  ews.clear_faults();
  graph.clear_faults();
  starten(3000);
  for (Fall& fall : faelle) {
    SCOPED_TRACE(fall.abgelehnt);
    EXPECT_TRUE(bald([&] { return fall.dort.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
    geht_weiter(fall);
    programm->rufen("senden", fall.brief);
    EXPECT_TRUE(bald([&] { return fall.dort.count("drafts") == 0 && rufen("postausgang").size() == 0; }));
  }
  EXPECT_EQ(versandt().size(), std::size(faelle));
}

// Microsoft 365 gets large files after the letter. Who finds it in the drafts without them would send it so.
TEST_F(Postausgang, ALetterWhoseFileIsRefusedIsNoDraftWithoutIt) {
  identitaet->sign_in_as(anna);
  starten(3000);
  ASSERT_TRUE(microsoft());
  rufen("sync_now");
  const Json plan = Json::object({{"name", "Plan.pdf"},
                                  {"art", "application/pdf"},
                                  {"daten", base::base64_encode(std::string(4 << 20, 'x'))}});
  const struct {
    const char* betreff;
    int status;
    size_t halbe;  // kept for the next attempt
  } faelle[] = {{"Zu gross", 413, 0}, {"Gestört", 500, 1}};
  for (const auto& [betreff, status, halbe] : faelle) {
    SCOPED_TRACE(betreff);
    graph.fault(
        {.kind = server::Fault::Kind::refuse, .match = "createUploadSession", .status = status, .times = -1});
    rufen("senden", {{"an", Json::list({"bernd@kunde.example"})},
                     {"betreff", betreff},
                     {"html", "Anbei."},
                     {"anhaenge", Json::list({plan})}});
    ASSERT_TRUE(bald([&] {
      return rufen("postausgang").at(0)["haengt"] == Json(true) || (rufen("postausgang_anstossen"), false);
    }));
    rufen("sync_now");
    EXPECT_EQ(box.count("drafts"), halbe);
    EXPECT_TRUE(nachricht(betreff).is_null());

    graph.clear_faults();
    rufen("postausgang_erneut", {{"marke", rufen("postausgang").at(0)["marke"]}});
    ASSERT_TRUE(bald([&] { return rufen("postausgang").size() == 0; }));
    EXPECT_THAT(site.sent().back().mime, testing::HasSubstr("Plan.pdf"));
    EXPECT_EQ(box.count("drafts"), 0u);
  }
  EXPECT_THAT(versandt(), testing::ElementsAre("Zu gross", "Gestört"));
}

TEST_F(Postausgang, ADraftKnowsWhatItAnswersAlsoInAnotherMailbox) {
  constexpr const char* team = "team@firma.example";
  server::Mailbox& dort = site.add_mailbox(team, "Team");
  site.grant(anna, team);
  box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
  starten(3000);
  ASSERT_TRUE(exchange());
  ASSERT_TRUE(bald([&] { return rufen("konten").size() == 2; }));
  rufen("sync_now");
  const Json frage = Json::object({{"konto", anna}, {"id", nachricht("Angebot")["id"]}});
  Json ersetzt;
  for (const char* text : {"Ja", "Ja, gern"}) {
    programm->rufen("entwurf_speichern", Json::object({{"an", Json::list({"bernd@kunde.example"})},
                                                       {"betreff", "AW: Angebot"},
                                                       {"html", text},
                                                       {"konto", team},
                                                       {"antwortAuf", ersetzt.is_null() ? frage : Json()},
                                                       {"ersetzt", ersetzt}}));
    ASSERT_TRUE(bald([&] { return dort.count("drafts") == 1 && rufen("postausgang").size() == 0; }));
    rufen("sync_now");
    const Json id = rufen("messages", {{"konto", team}}).at(0)["id"];
    const Json offen = rufen("entwurf_oeffnen", {{"id", id}, {"konto", team}});
    EXPECT_EQ(offen["beantwortet"], frage) << text;
    ersetzt = Json::object({{"konto", team}, {"id", id}, {"fassung", offen["fassung"]}});
  }
}

TEST_F(Postausgang, AJobOfAnUnknownKindFailsAlone) {
  box.deliver("bernd@kunde.example", "Angebot", "Anbei.");
  starten(3000);
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  ews.fault({.kind = server::Fault::Kind::hang_up, .match = "", .times = -1});
  rufen("markiert", {{"id", nachricht("Angebot")["id"]}, {"markiert", true}});
  programm.reset();
  {
    const auto db = tamrek_store::Datenbank::open(daten / "TAMREK" / "tamrek.db").value();
    ASSERT_TRUE(db->run("UPDATE outbox SET art = 'Snooze' WHERE done_at IS NULL"));
  }
  ews.clear_faults();
  box.deliver("bernd@kunde.example", "Danach", "Anbei.");
  starten(3000);
  rufen("senden", {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Antwort"}, {"html", "x"}});
  EXPECT_TRUE(bald([&] { return !versandt().empty(); }));
  EXPECT_EQ(rufen("sync_now")["teilFehler"], Json());
  EXPECT_FALSE(nachricht("Danach").is_null());

  ASSERT_TRUE(bald([&] { return rufen("postausgang").size() == 1; }));
  const Json auftrag = rufen("postausgang").at(0);
  EXPECT_EQ(auftrag["betreff"], Json("(unlesbarer Auftrag)"));
  EXPECT_EQ(auftrag["haengt"], Json(true));
  rufen("postausgang_verwerfen", {{"marke", auftrag["marke"]}});
  EXPECT_EQ(rufen("postausgang").size(), 0u);
}

}  // namespace
