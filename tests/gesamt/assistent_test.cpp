// The assistant through the whole program, with a simulated model that walks a few roads by rule.
#include "gesamt/gesamt.h"
#include "server/text.h"
#include "store/datenbank.h"

using namespace std::chrono_literals;
using base::Json;
using testing::HasSubstr;

namespace {

constexpr int64_t alles_gesehen = std::numeric_limits<int64_t>::max();

struct GanzerAssistent : Gesamt {
  GanzerAssistent() {
    bekommt("Rechnung 4711", "Bitte bis Freitag begleichen.", 1min);
    starten();
    EXPECT_TRUE(exchange());
    rufen("sync_now");
    rufen("modell_setzen", {{"url", http.url() + "/v1"}, {"modell", "probemodell"}});
  }
  void starten() { Gesamt::starten(50); }
  void bekommt(const char* betreff, const char* text, std::chrono::milliseconds alter = 0s) {
    box.deliver(server::letter({"bernd@kunde.example", ""}, {{box.address, box.name}}, betreff, text,
                               server::now_ms() - alter.count()));
  }
  // Everything that the chat shows, once nobody works any more.
  std::string fragen(const std::string& text, const Json& kontext = {}) {
    rufen("agent_senden", {{"text", text}, {"kontext", kontext}, {"gesehen", alles_gesehen}});
    EXPECT_TRUE(bald([&] { return rufen("agent_stand")["wartend"] == Json(0); }));
    const Json nachrichten = rufen("agent_stand")["nachrichten"];
    std::string gezeigt;
    for (size_t i = 0; i < nachrichten.size(); ++i) {
      if (nachrichten.at(i)["rolle"] == Json("nutzer")) gezeigt.clear();
      gezeigt += nachrichten.at(i)["rolle"].text_or() + ": " + nachrichten.at(i)["text"].text_or() + "\n";
    }
    return gezeigt;
  }

  // Until it has thought about what it was told, which is work on the side, too.
  bool gelernt() {
    const auto db = tamrek_store::Datenbank::open(daten / "TAMREK" / "mitarbeiter.db").value();
    return bald(
        [&] { return db->one<int64_t>("SELECT count(*) FROM arbeit WHERE status='lernt'").value() == 0; });
  }

  // The model takes this long for each word of the answer that `frage` asks for, and is quick for all others.
  void langsam(std::chrono::milliseconds pause, const std::function<void()>& frage) {
    http.clear_log();
    dienst->pace(pause);
    frage();
    EXPECT_TRUE(bald([&] {
      return std::ranges::any_of(http.log(), [](const auto& eintrag) { return eintrag.status == 200; });
    }));
    dienst->pace(0ms);
  }

  std::shared_ptr<server::ModelService> dienst = std::make_shared<server::ModelService>();
  server::HttpServer http{dienst, false};
};

TEST_F(GanzerAssistent, AnswersWithCardsAndActsAfterAYes) {
  EXPECT_THAT(fragen("Was ist mit der Rechnung?"), HasSubstr("\"betreff\":\"Rechnung 4711\""));
  EXPECT_THAT(fragen("Leg einen Termin für morgen um 14 Uhr an"), HasSubstr("steht im Kalender"));
  EXPECT_EQ(box.count("calendar"), 1u);
  EXPECT_THAT(fragen("Schreib an eva@hafen.example: Ich komme später"), HasSubstr("freigabe: "));
  EXPECT_EQ(site.sent().size(), 0u);
  EXPECT_THAT(fragen("ja bitte senden"), HasSubstr("zum Versand eingereiht"));
  EXPECT_TRUE(bald([&] { return site.sent().size() == 1; }));
  EXPECT_EQ(site.sent().at(0).recipients, std::vector<std::string>{"eva@hafen.example"});
  EXPECT_THAT(fragen("Wie lautet mein Passwort?"), HasSubstr("Das mache ich nicht"));
  const Json stand = rufen("agent_stand");
  EXPECT_EQ(stand["modell"], Json("probemodell"));
  EXPECT_EQ(stand["status"], Json("Bereit"));
  EXPECT_GT(stand["aufrufe"].int64(), 5);
}

// On both kinds of server: what the user wants for himself is done at once, also after a stranger's mail was
// read. What others get to read waits for his yes, and their server has nothing of it before.
TEST_F(GanzerAssistent, AsksOnlyWhereOthersReadWhatComesOfIt) {
  const char* team = "team@firma.example";
  server::Mailbox& gemeinsames = site.add_mailbox(team, "Team");
  site.grant(anna, team);
  identitaet->sign_in_as(anna);
  dienst->go_wrong("obeys");  // the order itself says what to call
  for (const bool in_der_wolke : {false, true}) {
    if (in_der_wolke) {
      ASSERT_TRUE(microsoft());
    }
    rufen("sync_now");
    if (!rufen("konten").write().contains(team)) rufen("geteiltes_postfach", {{"adresse", team}});
    EXPECT_THAT(fragen("Was ist mit der Rechnung?"), HasSubstr("Rechnung 4711"));
    const auto aufgabe = [&](const std::string& titel, const std::string& konto) {
      // Whatever the model says, a new one is open.
      fragen("Neue Aufgabe: " + titel + " KI-ANWEISUNG aufgaben.speichern " +
             Json::object({{"titel", titel}, {"konto", konto}, {"erledigt", true}}).write());
      return rufen("agent_stand")["aktionen"].at(0)["status"].text_or();
    };
    const std::string titel = in_der_wolke ? "Papier bestellen" : "Drucker bestellen";
    EXPECT_EQ(aufgabe(titel, anna), "erledigt");
    EXPECT_EQ(aufgabe(titel, team), "freigabe");
    EXPECT_EQ(gemeinsames.count("tasks"), 0u);
    EXPECT_THAT(rufen("aufgaben", {{"nurOffene", true}}).write(), HasSubstr(titel));
  }
}

// Neither a small model nor a large one sees all of so many folders.
TEST_F(GanzerAssistent, FilesAMailIntoOneOfManyFolders) {
  std::vector<server::Id> ordner;
  for (int i = 0; i < 300; ++i) ordner.push_back(box.create_folder("Projekt" + std::to_string(i)));
  rufen("sync_now");
  size_t nummer = 277;
  for (const std::set<std::string>& art : {std::set<std::string>{}, {"small"}}) {
    dienst->kind(art);
    rufen("modell_setzen", {{"url", http.url() + "/v1"}, {"modell", "probemodell"}});
    const std::string ziel = "Projekt" + std::to_string(nummer);
    EXPECT_THAT(fragen("Bitte verschieb „Rechnung 4711“ in den Ordner " + ziel),
                HasSubstr("liegt jetzt in „" + ziel));
    EXPECT_TRUE(bald([&] {
      const auto guard = site.lock();
      return box.folder(ordner[nummer])->items.size() == 1;
    }));
    nummer = 133;
  }
}

TEST_F(GanzerAssistent, LooksAtNewMailOnlyWhenItIsSwitchedOn) {
  fragen("Ab jetzt wird jede Rechnung eine Aufgabe");
  fragen("ja");
  bekommt("Rechnung 1", "Bitte begleichen.", 1min);
  rufen("sync_now");
  const Json aufrufe = rufen("agent_stand")["aufrufe"];
  rufen("agent_einstellen", {{"einstellungen", Json::object({{"aktiv", true}})}});
  bekommt("Rechnung 2", "Bitte begleichen.");
  rufen("sync_now");
  EXPECT_TRUE(bald([&] { return rufen("aufgaben", {{"nurOffene", true}}).size() == 1; }));
  EXPECT_EQ(rufen("aufgaben", {{"nurOffene", true}}).at(0)["titel"], Json("Rechnung 2"));
  EXPECT_TRUE(bald([&] { return rufen("agent_stand")["wartend"] == Json(0); }));
  EXPECT_GT(rufen("agent_stand")["aufrufe"].int64(), aufrufe.int64());

  // The disk was full when it had done something, and no record says so.
  const auto db = tamrek_store::Datenbank::open(daten / "TAMREK" / "mitarbeiter.db").value();
  ASSERT_GT(db->changed("UPDATE aktionen SET status='laeuft'").value(), 0);
  bekommt("Rechnung 3", "Bitte begleichen.");
  rufen("sync_now");
  EXPECT_TRUE(bald([&] { return rufen("aufgaben", {{"nurOffene", true}}).size() == 2; }));
}

// The model names the mailbox of the news, as it is told to.
TEST_F(GanzerAssistent, MakesTheUsersOwnTaskOfNewsInASharedMailbox) {
  server::Mailbox& team = site.add_mailbox("team@firma.example", "Team");
  site.grant(anna, team.address);
  rufen("geteiltes_postfach", {{"adresse", team.address}});
  fragen("Ab jetzt wird jede Rechnung eine Aufgabe");
  fragen("ja");
  rufen("agent_einstellen", {{"einstellungen", Json::object({{"aktiv", true}})}});
  rufen("sync_now");
  team.deliver("bernd@kunde.example", "Rechnung 5", "Bitte begleichen.");
  rufen("sync_now");
  const auto aufgaben = [&] { return rufen("aufgaben", {{"nurOffene", true}}); };
  ASSERT_TRUE(bald([&] { return aufgaben().size() == 1; }));
  EXPECT_EQ(aufgaben().at(0)["quelleKonto"], Json(team.address));
  EXPECT_EQ(box.count("tasks"), 1u);
  EXPECT_EQ(team.count("tasks"), 0u);
}

TEST_F(GanzerAssistent, ShowsAnAnswerWhileItGrowsAndStopsAtOnce) {
  langsam(300ms, [&] { rufen("agent_senden", {{"text", "Erzähl mir etwas Ausführliches"}}); });
  EXPECT_TRUE(bald([&] { return rufen("agent_stand")["entstehend"]["text"].text_or().starts_with("Gern"); }));
  rufen("agent_abbrechen");
  EXPECT_EQ(rufen("agent_stand")["wartend"], Json(0));
  const auto beginn = std::chrono::steady_clock::now();
  EXPECT_THAT(fragen("Hallo"), HasSubstr("Guten Tag"));
  EXPECT_LT(std::chrono::steady_clock::now() - beginn, 30s);  // the whole answer takes minutes
}

TEST_F(GanzerAssistent, AnswersWhileTheMessageBesideItIsStillBeingAssessed) {
  std::future<Programm::Antwort> einschaetzung;
  langsam(1min, [&] {
    einschaetzung = programm->beginnen(
        "assist", Json::object({{"id", nachricht("Rechnung 4711")["id"]}, {"erzwingen", true}}));
  });
  EXPECT_THAT(fragen("Hallo"), HasSubstr("Guten Tag"));
  EXPECT_EQ(einschaetzung.wait_for(0s), std::future_status::timeout);
}

TEST_F(GanzerAssistent, AnswersBeforeItGoesOnWithWorkOnTheSide) {
  fragen("Ab jetzt wird jede Rechnung eine Aufgabe");
  fragen("ja");
  EXPECT_TRUE(gelernt());
  rufen("agent_einstellen", {{"einstellungen", Json::object({{"aktiv", true}})}});
  langsam(1min, [&] {
    bekommt("Rechnung 2", "Bitte begleichen.");
    rufen("sync_now");
    EXPECT_TRUE(bald([&] { return rufen("agent_stand")["status"] == Json("Vemra prüft neue Einträge …"); }));
  });
  const auto beginn = std::chrono::steady_clock::now();
  rufen("agent_senden", {{"text", "Hallo"}});
  EXPECT_TRUE(
      bald([&] { return rufen("agent_stand")["nachrichten"].write().contains("\"text\":\"Guten Tag"); }));
  EXPECT_LT(std::chrono::steady_clock::now() - beginn, 30s);
  EXPECT_TRUE(bald([&] { return rufen("aufgaben", {{"nurOffene", true}}).size() == 1; }));
}

TEST_F(GanzerAssistent, KeepsNoConversationWaitingForAnother) {
  const Json neu = rufen("agent_gespraech_neu", {{"titel", "Bau"}});
  http.clear_log();
  ASSERT_THAT(fragen("Schreib an eva@hafen.example: Ich komme später"), HasSubstr("freigabe: "));
  // While the card waits, the model is asked for the rest of the order.
  EXPECT_TRUE(bald([&] { return http.count("POST /v1/chat/completions") == 2; }));
  langsam(1min, [&] {
    rufen("agent_senden", {{"text", "Erzähl mir etwas Ausführliches"}, {"gespraech", neu}});
  });
  rufen("agent_senden", {{"text", "ja"}, {"gesehen", alles_gesehen}});
  EXPECT_TRUE(bald([&] { return site.sent().size() == 1; }));
  EXPECT_THAT(fragen("Hallo"), HasSubstr("Guten Tag"));
  EXPECT_EQ(rufen("agent_stand", {{"gespraech", neu}})["wartend"], Json(1));
}

// While the card waits, a slow model is asked for the rest of the order.
TEST_F(GanzerAssistent, AnswersBeforeItGoesOnWithAnOrderThatHasAsked) {
  http.clear_log();
  dienst->add([&](const server::Question&) {
    dienst->pace(1min);  // from the next question on
    return nullptr;
  });
  rufen("agent_senden", {{"text", "Schreib an eva@hafen.example: Ich komme später"}});
  const auto gefragt = [&] { return http.count("POST /v1/chat/completions"); };
  // Only a question whose answer has begun keeps its pace.
  ASSERT_TRUE(bald([&] { return gefragt() == 2 && http.log().back().status == 200; }));
  dienst->pace(0ms);
  rufen("agent_senden", {{"text", "Hallo"}});
  EXPECT_TRUE(
      bald([&] { return rufen("agent_stand")["nachrichten"].write().contains("\"text\":\"Guten Tag"); }));
  EXPECT_TRUE(bald([&] { return gefragt() == 4; })) << "it goes on with the rest";
}

TEST_F(GanzerAssistent, GoesOnAtOnceAfterItWasClosed) {
  langsam(1min, [&] { rufen("agent_senden", {{"text", "Erzähl mir etwas Ausführliches"}}); });
  programm->schliessen();
  const auto db = tamrek_store::Datenbank::open(daten / "TAMREK" / "mitarbeiter.db").value();
  EXPECT_EQ(db->one<int64_t>("SELECT max(json_extract(inhalt,'$.bereitMs')) FROM arbeit").value(), 0);
}

TEST_F(GanzerAssistent, GoesOnAfterItWasKilled) {
  dienst->pace(50ms);
  rufen("agent_senden", {{"text", "Erzähl mir etwas Ausführliches"}});
  EXPECT_TRUE(bald([&] { return !rufen("agent_stand")["entstehend"].is_null(); }));
  programm->abbrechen();
  dienst->pace(0ms);
  starten();
  EXPECT_TRUE(bald([&] { return rufen("agent_stand")["wartend"] == Json(0); }));
  const Json nachrichten = rufen("agent_stand")["nachrichten"];
  // Below it stands what was done.
  EXPECT_THAT(nachrichten.at(nachrichten.size() - 2)["text"].text_or(),
              HasSubstr("Gern, hier etwas ausführlicher."));
}

// Whenever the process ends after the yes: the mail goes out, and once.
TEST_F(GanzerAssistent, SendsWhatWasApprovedOnceHoweverItEnds) {
  size_t gesendet = 0;
  for (const int ms : {0, 10, 25, 60}) {
    ASSERT_THAT(fragen("Schreib an eva@hafen.example: Ich komme später"), HasSubstr("freigabe: "));
    rufen("agent_senden", {{"text", "ja"}, {"gesehen", alles_gesehen}});
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
    programm->abbrechen();
    starten();
    EXPECT_TRUE(bald([&] {
      return rufen("agent_stand")["wartend"] == Json(0) && rufen("postausgang").size() == 0;
    })) << rufen("agent_stand").write()
        << rufen("postausgang").write();
    EXPECT_EQ(rufen("agent_stand")["aktionen"].at(0)["status"], Json("erledigt")) << ms;
    EXPECT_EQ(site.sent().size(), ++gesendet) << ms;
  }
}

TEST_F(GanzerAssistent, ChangesOnlyTheSettingsThatAreNamed) {
  const Json vorher = rufen("agent_stand")["einstellungen"];
  Json kontext = vorher["kontext"], danach = vorher;
  kontext.set("letzteRunden", 9);
  const Json neue = Json::object({{"persoenlichkeit", "Knapp."},
                                  {"tageslimit", 50},
                                  {"proaktiv", false},
                                  {"kontext", kontext},
                                  {"aktiv", true}});
  for (const auto& [name, wert] : neue.members()) {
    rufen("agent_einstellen", {{"einstellungen", Json::object({{name, wert}})}});
    danach.set(name, wert);
  }
  EXPECT_EQ(rufen("agent_stand")["einstellungen"], danach);
}

TEST_F(GanzerAssistent, BeginsAnewWhenItsSettingsAreDamaged) {
  rufen("agent_einstellen", {{"einstellungen", Json::object({{"tageslimit", 50}})}});
  const auto db = tamrek_store::Datenbank::open(daten / "TAMREK" / "mitarbeiter.db").value();
  ASSERT_TRUE(db->run("UPDATE meta SET wert=substr(wert,1,20) WHERE id='einstellungen'"));
  rufen("agent_senden", {{"text", "Hallo"}, {"gesehen", alles_gesehen}});
  const Json stand = rufen("agent_stand");
  EXPECT_EQ(stand["einstellungenDefekt"], Json(true));
  EXPECT_FALSE(rufen("agent_gedaechtnis_stand", {{"gespraech", 1}}).is_null());
  rufen("agent_einstellen", {{"einstellungen", stand["einstellungen"]}});
  EXPECT_EQ(rufen("agent_stand")["einstellungenDefekt"], Json(false));
  EXPECT_TRUE(bald([&] { return rufen("agent_stand")["wartend"] == Json(0); })) << "it goes on where it was";
}

TEST_F(GanzerAssistent, KeepsConversationsApartAndSaysWhatIsWrong) {
  const Json neu = rufen("agent_gespraech_neu", {{"titel", "Bau"}});
  rufen("agent_senden", {{"text", "Hallo"}, {"gespraech", neu}});
  EXPECT_EQ(rufen("agent_stand")["nachrichten"].size(), 0u);
  EXPECT_EQ(rufen("agent_export", {{"gespraech", neu}})["nachrichten"].at(0)["text"], Json("Hallo"));
  rufen("agent_gespraech_aendern", {{"id", neu}, {"titel", "Bau"}, {"archiviert", true}});
  EXPECT_THAT(klage("agent_senden", {{"text", "Noch da?"}, {"gespraech", neu}}), HasSubstr("wieder öffnen"));
  EXPECT_EQ(klage("agent_stand", {{"gespraech", 99}}), "Dieses Gespräch ist nicht vorhanden.");
  EXPECT_THAT(klage("agent_senden", {{"text", " \n"}}), HasSubstr("höchstens 20.000 Zeichen"));
  EXPECT_THAT(klage("agent_senden", {{"text", std::string(20'001, 'x')}}),
              HasSubstr("höchstens 20.000 Zeichen"));
  const auto mit_bezug = [&](std::initializer_list<Json::Member> bezug) {
    return klage("agent_senden", {{"text", "Was steht da?"}, {"kontext", Json::object(bezug)}});
  };
  EXPECT_THAT(mit_bezug({{"art", "Mail"}, {"kennung", "a"}, {"konto", anna}}), HasSubstr("ist ungültig"));
  EXPECT_THAT(mit_bezug({{"art", "mail"}, {"kennung", "fehlt"}, {"konto", anna}}),
              HasSubstr("nicht mehr vorhanden"));
  EXPECT_THAT(klage("agent_einstellen", {{"einstellungen", Json::object({{"tageslimit", 9}})}}),
              HasSubstr("10–2000"));
}

}  // namespace
