// Reading, changing and sending mail, against a simulated Exchange server.
#include "base/testordner.h"
#include "gesamt/gesamt.h"

using base::Json;
using testing::ElementsAre;
using namespace std::chrono_literals;

namespace {

struct Mail : Gesamt {
  Mail() {
    box.deliver("bernd@kunde.example", "Angebot", "Anbei der Preis.");
    box.deliver("bernd@kunde.example", "Rechnung", "Bitte zahlen.");
    starten();
    EXPECT_TRUE(exchange());
    rufen("sync_now");
  }

  void senden(const std::string& betreff) {
    rufen("senden", {{"an", Json::list({"Bernd <bernd@kunde.example>"})},
                     {"betreff", betreff},
                     {"html", "<p>Hallo</p>"}});
  }
  Json papierkorb() {
    const Json ordner = rufen("folders");
    Json korb;
    for (size_t i = 0; i < ordner.size(); ++i)
      if (ordner.at(i)["role"] == Json("trash")) korb = ordner.at(i)["id"];
    return korb;
  }
  // Has the server take long for the next such request. Answers a test whether it has begun.
  std::function<bool()> aufhalten(const std::string& anfrage, std::chrono::milliseconds dauer) {
    ews.fault({.kind = server::Fault::Kind::delay, .match = anfrage, .duration = dauer});
    return [this, anfrage, vorher = ews.count(anfrage)] { return ews.count(anfrage) > vorher; };
  }
  // Occupies the kernel for a while.
  std::future<Programm::Antwort> abgleichen(std::chrono::milliseconds dauer) {
    const auto begonnen = aufhalten("SyncFolderItems", dauer);
    auto abgleich = programm->beginnen("sync_now");
    EXPECT_TRUE(bald(begonnen));
    return abgleich;
  }
};

TEST_F(Mail, GoesOutOnceWhateverHappens) {
  const auto wartend = [&] { return rufen("postausgang"); };

  // The server took it, but its answer got lost.
  ews.fault({.kind = server::Fault::Kind::lose, .match = "SendItem"});
  senden("Antwort verloren");
  EXPECT_TRUE(bald([&] { return !versandt().empty(); }));
  rufen("postausgang_anstossen");
  rufen("sync_now");
  EXPECT_EQ(wartend().size(), 0u);

  // Overloaded for a while: it goes out by itself afterwards.
  ews.fault({.kind = server::Fault::Kind::refuse, .match = "Item", .times = -1});
  senden("Server überlastet");
  for (int i = 0; i < 10; ++i) rufen("postausgang_anstossen");
  EXPECT_EQ(wartend().at(0)["versuche"], Json(0));
  ews.clear_faults();
  EXPECT_TRUE(bald([&] { return wartend().size() == 0; }));

  // Out of order for long: the message waits for the user.
  ews.fault({.kind = server::Fault::Kind::refuse, .match = "Item", .status = 400, .times = -1});
  senden("Server gestört");
  ASSERT_TRUE(bald([&] {
    rufen("postausgang_anstossen");
    return wartend().at(0)["haengt"] == Json(true);
  }));
  EXPECT_THAT(wartend().at(0)["an"].text_or(), testing::HasSubstr("bernd@kunde.example"));
  EXPECT_NE(wartend().at(0)["fehler"], Json());
  EXPECT_TRUE(
      bald([&] { return rufen("hinweis").text_or().contains("„Server gestört“ ging nicht hinaus"); }));
  ews.clear_faults();
  EXPECT_EQ(rufen("postausgang_anstossen"), Json(0));
  rufen("postausgang_erneut", {{"marke", wartend().at(0)["marke"]}});
  EXPECT_TRUE(bald([&] { return wartend().size() == 0; }));

  // The program ends while the server works on it.
  const auto begonnen = aufhalten("SendItem", 3s);
  senden("Programm beendet");
  EXPECT_TRUE(bald(begonnen));
  programm->abbrechen();
  starten();
  rufen("sync_now");
  EXPECT_TRUE(bald([&] { return wartend().size() == 0; }));

  EXPECT_THAT(versandt(),
              ElementsAre("Antwort verloren", "Server überlastet", "Server gestört", "Programm beendet"));
  EXPECT_EQ(box.count("sentitems"), 4u);
}

TEST_F(Mail, KnowsWhenItsServerAnswersAgain) {
  EXPECT_EQ(rufen("erreichbar"), Json(true));
  for (const int status : {200, 302, 503}) {
    ews.fault({.kind = server::Fault::Kind::substitute,
               .status = status,
               .body = "<html>Bitte anmelden</html>",
               .times = -1});  // others ask as well
    EXPECT_EQ(rufen("erreichbar"), Json(false)) << status;
    ews.clear_faults();
  }
  EXPECT_EQ(rufen("erreichbar"), Json(true));
}

TEST_F(Mail, GoesOutInTheMiddleOfALongSync) {
  ews.fault({.kind = server::Fault::Kind::delay, .match = "SyncFolderItems", .duration = 3s, .times = -1});
  const auto abgleich = programm->beginnen("sync_now");
  senden("Eilig");
  EXPECT_TRUE(bald([&] { return !versandt().empty(); }));
  EXPECT_EQ(abgleich.wait_for(0s), std::future_status::timeout);
  ews.clear_faults();
  abgleich.wait();
  EXPECT_THAT(versandt(), ElementsAre("Eilig"));
}

TEST_F(Mail, ADeletionCanBeTakenBackAtAnyMoment) {
  const Json id = nachricht("Angebot")["id"], eingang = nachricht("Angebot")["folder"];
  const auto loeschen = [&] { return rufen("loeschen", {{"id", id}}); };

  // It still waits for the one before it.
  const auto markiert = aufhalten("UpdateItem", 10s);
  rufen("markiert", {{"id", nachricht("Rechnung")["id"]}, {"markiert", true}});
  ASSERT_TRUE(bald(markiert));
  Json marke = loeschen();
  EXPECT_NE(nachricht("Angebot")["folder"], eingang);
  EXPECT_EQ(rufen("auftrag_verwerfen", {{"marke", marke}}), Json(true));
  EXPECT_EQ(nachricht("Angebot")["folder"], eingang);

  // The server is busy with it: too late to discard it, so the message is moved back.
  const auto begonnen = aufhalten("MoveItem", 3s);
  marke = loeschen();
  ASSERT_TRUE(bald(begonnen));
  EXPECT_EQ(rufen("auftrag_verwerfen", {{"marke", marke}}), Json(false));
  rufen("verschieben", {{"id", id}, {"ziel", eingang}});
  EXPECT_EQ(nachricht("Angebot")["folder"], eingang);
  ASSERT_TRUE(bald([&] { return rufen("postausgang").size() == 0; }));
  EXPECT_EQ(box.count("inbox"), 2u);
  EXPECT_EQ(nachricht("Angebot")["folder"], eingang);
}

// What others delete while a full bin is emptied.
TEST_F(Mail, WhatComesIntoAFolderWhileItIsEmptiedStays) {
  const auto hinein = [&](int anzahl) {
    const auto guard = site.lock();
    for (int i = 0; i < anzahl; ++i)
      box.add(server::letter({"bernd@kunde.example", ""}, {{anna, ""}}, "Alt", "Text",
                             box.items("inbox")[0].created_at),
              box.folder("deleteditems")->id, true);
  };
  hinein(6000);
  rufen("sync_now");
  const Json korb = papierkorb();
  const auto da = [&] { return rufen("messages", {{"folder", korb}}).size(); };
  ASSERT_EQ(da(), 6000u);
  auto leeren = programm->beginnen("ordner_leeren", Json::object({{"ordner", korb}}));
  ASSERT_TRUE(bald([&] { return box.count("deleteditems") == 0; }));
  do {
    hinein(1);
    rufen("ordner_nachziehen", {{"ordner", korb}});
  } while (leeren.wait_for(0s) != std::future_status::ready);
  rufen("sync_now");
  EXPECT_EQ(da(), box.count("deleteditems"));
}

TEST_F(Mail, WhatIsThrownAwayWhileTheTrashIsEmptiedCanStillBeTakenBack) {
  const Json id = nachricht("Angebot")["id"], eingang = nachricht("Angebot")["folder"], korb = papierkorb();
  const auto begonnen = aufhalten("EmptyFolder", 3s);
  auto leeren = programm->beginnen("ordner_leeren", Json::object({{"ordner", korb}}));
  ASSERT_TRUE(bald(begonnen));
  rufen("loeschen", {{"id", id}});
  ASSERT_TRUE(leeren.get());
  ASSERT_TRUE(bald([&] { return box.count("deleteditems") == 1; }));
  rufen("verschieben", {{"id", id}, {"ziel", eingang}});
  EXPECT_TRUE(bald([&] { return box.count("inbox") == 2; }));
}

TEST_F(Mail, ReadingAndSearchingNeverWaitForTheServer) {
  const auto suchen = [&] { return rufen("suche", {{"query", "Preis"}, {"bereich", "postfach"}}); };
  // Without a model nothing is found but words.
  Json ergebnis;
  const auto kern_ist_frei = [&] {
    ergebnis = suchen();
    return ergebnis["bedeutung"] == Json("unverfuegbar");
  };
  EXPECT_TRUE(bald(kern_ist_frei));  // others use it for moments
  EXPECT_EQ(ergebnis["gesamt"], Json(1));
  EXPECT_EQ(ergebnis["treffer"].at(0)["quelle"], Json("volltext"));

  auto abgleich = abgleichen(15s);
  EXPECT_TRUE(bald(kern_ist_frei));
  const Json id = nachricht("Rechnung")["id"];
  rufen("gelesen", {{"id", id}, {"gelesen", true}});
  EXPECT_EQ(rufen("message", {{"id", id}})["isRead"], Json(true));
  EXPECT_EQ(abgleich.wait_for(0s), std::future_status::timeout) << "something waited";
  ASSERT_TRUE(abgleich.get());
  EXPECT_TRUE(bald([&] { return std::get<server::Mail>(box.items("inbox").back().data).read; }));
}

// What the user sets is kept, and what needs a mailbox says so.
TEST(MailOhneKonto, EveryCommandAnswers) {
  const Testordner ordner;
  const auto& daten = ordner.pfad;
  struct {
    const char *befehl, *argumente, *antwort;
  } const faelle[] = {
      {"folders", "{}", "[]"},
      {"messages", R"({"folder":"x"})", "[]"},
      {"message", R"({"id":"x"})", "null"},
      {"loeschen", R"({"id":"x"})", R"("")"},
      {"beantwortet", R"({"id":"x","art":"Allen"})", R"("Unbekannte Antwortart „Allen“.")"},
      {"senden", R"({"an":["a@b.de"],"betreff":"","html":""})",
       R"("Ablage: Ohne verbundenes Postfach gibt es keinen Absender.")"},
      {"senden", R"({"an":[],"betreff":"","html":"","anhaenge":[{"name":"a","art":"","daten":"YQ==\n"}]})",
       R"("Der Anhang „a“ kam unlesbar an.")"},
      {"suche", R"({"query":"x","bereich":"ordner"})",
       R"("Ablage: Für die Suche im Ordner muss einer gewählt sein.")"},
      {"ordner_anlegen", R"({"name":"x"})",
       R"("Postfach: Nicht unterstützt: Dieser Anbieter kann keinen Ordner anlegen.")"},
      {"kann_abwesenheit", "{}", "false"},
      {"anrede_setzen", R"({"adresse":"Eva <EVA@firma.de>","anrede":"du"})", "null"},
      {"anrede_setzen", R"({"adresse":"eva","anrede":"du"})", R"("„eva“ ist keine Mailadresse.")"},
      {"anrede_setzen", R"({"adresse":"eva@firma.de","anrede":"Sie"})", R"("Unbekannte Anrede: Sie")"},
      {"anrede", R"({"adresse":"eva@firma.de"})",
       R"({"adresse":"eva@firma.de","anrede":"du","gesetzt":true})"},
      {"anrede", R"({"adresse":"eva@firma.de","konto":"a@b.de"})", "null"},
      {"anrede_vergessen", R"({"adresse":"eva@firma.de"})", "true"},
      {"anreden", "{}", "[]"},
      {"bin_ich_setzen", R"({"adressen":["a@b.de","b"],"wert":true})", R"("„b“ ist keine Mailadresse.")"},
      {"eigene_adressen", "{}", "[]"},
      {"bin_ich_setzen", R"({"adressen":["A@b.de"],"wert":true})", "null"},
      {"eigene_adressen", "{}", R"(["a@b.de"])"},
      {"set_eingeklappt", R"({"ja":true})", "null"},
      {"eingeklappt", "{}", "true"},
      {"signaturen_setzen", R"({"liste":[{"name":"Kurz","html":"<b onclick=\"x\">A</b>"}]})", "null"},
      {"signaturen", "{}",
       R"([{"html":"<b>A</b>","konto":null,"name":"Kurz","standard":false,"standardAntwort":false}])"},
      {"notizen", R"({"suche":" "})", "[]"},
      {"auftrag_stand", R"({"marke":"x"})",
       R"({"erledigt":false,"gesendet":false,"kennung":"","vorhanden":false})"},
  };
  {
    Programm programm(daten);
    for (const auto& [befehl, argumente, antwort] : faelle) {
      const auto bekommen = programm.versuchen(befehl, Json::parse(argumente).value());
      EXPECT_EQ(bekommen ? bekommen->write() : bekommen.error().write(), antwort) << befehl << argumente;
    }
  }
}

}  // namespace
