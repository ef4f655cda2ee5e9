// Language models: setting them up, asking them, and finding mail by what it means.
#include "gesamt/gesamt.h"

using base::Json;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

struct Modell : Gesamt {
  Modell() {
    box.deliver("bernd@kunde.example", "Rechnung 4711",
                "Hallo Anna,\n\nanbei die Rechnung 4711. Kannst du sie bitte bis Freitag begleichen? Ich "
                "danke dir.\n\nViele "
                "Grüße\nBernd");
    box.deliver("carla@kunde.example", "Mittagessen",
                "Wollen wir in die neue Kantine gehen? Ich habe Hunger.");
    starten();
    EXPECT_TRUE(exchange());
    rufen("sync_now");
  }

  void einrichten() {
    rufen("modell_setzen",
          {{"url", http.url() + "/v1/"}, {"modell", " probemodell "}, {"schluessel", "geheim"}});
  }
  std::string id(const std::string& betreff) { return nachricht(betreff)["id"].text_or(); }
  // The subjects that are found by meaning only.
  std::string verwandte(const std::string& frage, const char* filter = "nurAnhang", Json wert = false) {
    const Json ergebnis =
        rufen("suche", {{"query", frage}, {"bereich", "postfach"}, {filter, std::move(wert)}});
    for (size_t i = 0; i < ergebnis["treffer"].size(); ++i)
      if (ergebnis["treffer"].at(i)["quelle"] == Json("bedeutung"))
        return ergebnis["treffer"].at(i)["subject"].text_or();  // the nearest
    return ergebnis["bedeutung"].text_or();
  }
  Json rueckstand() { return rufen("modell_lesen")["einbettRueckstand"]; }

  std::shared_ptr<server::ModelService> dienst = std::make_shared<server::ModelService>("geheim");
  server::HttpServer http{dienst, false};
};

TEST_F(Modell, IsStoredOnlyWhenItAnswers) {
  EXPECT_EQ(rufen("has_model"), Json(false));
  EXPECT_EQ(klage("assist", {{"id", id("Rechnung 4711")}}), "Es ist kein Modell eingerichtet.");
  EXPECT_EQ(klage("modell_setzen", {{"url", "HTTP://x"}, {"modell", "m"}}),
            "Der Endpunkt muss mit http:// oder https:// beginnen.");
  EXPECT_THAT(klage("modell_setzen", {{"url", "http://anna:geheim@localhost/v1"}, {"modell", "m"}}),
              StartsWith("Zugangsdaten gehören nicht in die Adresse."));
  EXPECT_THAT(
      klage("modell_setzen", {{"url", http.url() + "/v1"}, {"modell", "m"}, {"schluessel", "falsch"}}),
      StartsWith("Modell meldet einen Fehler (401): "));
  EXPECT_EQ(rufen("modell_lesen")["hatSchluessel"], Json(false));
  EXPECT_EQ(rufen("has_model"), Json(false));

  dienst->go_wrong("switch");
  einrichten();
  Json angaben = rufen("modell_lesen");
  EXPECT_EQ(angaben["denken"], Json(true));
  EXPECT_EQ(angaben["modell"], Json("probemodell"));
  dienst->go_wrong("");
  EXPECT_THAT(rufen("modell_pruefen").text_or(), StartsWith("probemodell antwortet ("));
  const Json varianten = rufen("modell_vergleichen");
  EXPECT_EQ(varianten.at(0)["probe"], Json("Hoch · 4 Stichpunkte"));
  rufen("modell_denkmodus_setzen", {{"denken", false}});

  starten();
  EXPECT_EQ(rufen("has_model"), Json(true));
  EXPECT_EQ(rufen("modell_lesen")["hatSchluessel"], Json(true));
  EXPECT_THAT(rufen("modell_pruefen").text_or(), StartsWith("probemodell antwortet ("));
  rufen("modell_setzen", {{"url", " "}, {"modell", ""}});
  EXPECT_EQ(rufen("has_model"), Json(false));
  EXPECT_EQ(rufen("modell_lesen")["hatSchluessel"], Json(true));
}

// Mailboxes and senders that the user keeps from models, and services that are no longer in use, get nothing.
TEST_F(Modell, GetsOnlyWhatTheUserAllows) {
  const auto gesendet = [&](const std::string& worte) {
    size_t anzahl = 0;
    for (const server::LogEntry& eintrag : http.log()) anzahl += eintrag.body.contains(worte);
    return anzahl;
  };
  EXPECT_EQ(rufen("modell_reichweite"), Json::object({{"vonSelbst", true}, {"posteingang", 2}, {"alle", 2}}));
  rufen("ki_gesperrt_setzen", {{"liste", Json::list({"geheim.example"})}});
  box.deliver("rat@geheim.example", "Vorgang Adler", "Der Kaufpreis liegt bei neun Millionen.");
  box.deliver("eva@kunde.example", "AW: Vorgang Adler",
              "Was sollen wir antworten? Bitte bis Freitag entscheiden.");
  rufen("sync_now");
  einrichten();
  rufen("einbett_modell_setzen", {{"modell", "vektoren"}});
  ASSERT_TRUE(bald([&] { return rueckstand() == Json(0); }));
  rufen("assist", {{"id", id("AW: Vorgang Adler")}});
  EXPECT_GT(gesendet("Was sollen wir antworten?"), 1u);
  EXPECT_EQ(gesendet("Kaufpreis"), 0u);

  rufen("ki_umfang_setzen", {{"konto", anna}, {"umfang", "aus"}});
  box.deliver("eva@kunde.example", "Vertraulich", "Das Werk Nord wird geschlossen.");
  rufen("sync_now");
  ASSERT_TRUE(bald([&] { return rueckstand() == Json(0); }));
  EXPECT_EQ(gesendet("Werk Nord"), 0u);
  rufen("ki_umfang_setzen", {{"konto", anna}, {"umfang", "knopf"}});
  EXPECT_TRUE(bald([&] { return gesendet("Werk Nord") > 0; }))
      << "allowed again, it is found by meaning, too";

  // Switched off is off, also for the search and after a restart.
  rufen("modell_setzen", {{"url", ""}, {"modell", ""}});
  EXPECT_EQ(rufen("modell_lesen")["einbettModell"], Json(""));
  for (int i = 0; i < 2; ++i) {
    http.clear_log();
    box.deliver("eva@kunde.example", "Nachtrag", "Und das Werk Ost auch.");
    rufen("sync_now");
    rufen("suche", {{"query", "Schließung"}, {"bereich", "postfach"}});
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_TRUE(http.log().empty());
    starten();
  }
}

// Each service comes back with its model for the search by meaning, until the user switches that off.
TEST_F(Modell, OffStaysOffWhateverTheService) {
  server::HttpServer anderer(std::make_shared<server::ModelService>(), false);
  const auto wechseln = [&](const server::HttpServer& wohin) {
    rufen("modell_setzen",
          {{"url", wohin.url() + "/v1"}, {"modell", "probemodell"}, {"schluessel", "geheim"}});
    return rufen("modell_lesen")["einbettModell"].text_or();
  };
  wechseln(http);
  rufen("einbett_modell_setzen", {{"modell", "vektoren"}});
  EXPECT_EQ(wechseln(anderer), "");
  rufen("einbett_modell_setzen", {{"modell", "andere"}});
  EXPECT_EQ(wechseln(http), "vektoren");
  EXPECT_EQ(wechseln(anderer), "andere");
  rufen("modell_setzen", {{"url", ""}, {"modell", ""}});
  EXPECT_EQ(wechseln(http), "vektoren");

  rufen("einbett_modell_setzen", {{"modell", ""}});
  EXPECT_EQ(wechseln(anderer), "");
  EXPECT_EQ(wechseln(http), "");
}

// Vectors may cost money. One that was made stays, also when the program ends right afterwards.
TEST_F(Modell, MakesEachVectorOnce) {
  einrichten();
  rufen("einbett_modell_setzen", {{"modell", "vektoren"}});
  ASSERT_TRUE(bald([&] { return rueckstand() == Json(0); }));
  http.clear_log();
  starten();
  rufen("sync_now");
  ASSERT_TRUE(bald([&] { return rueckstand() == Json(0); }));
  for (const server::LogEntry& eintrag : http.log())
    if (eintrag.target.contains("embeddings")) {
      EXPECT_FALSE(eintrag.body.contains("Kantine"));
    }
  EXPECT_EQ(rufen("status")["indexedVectors"], rufen("status")["messageCount"]);
}

TEST_F(Modell, WorksWithEveryKindOfServer) {
  using Art = std::set<std::string>;
  for (const Art& art : {Art{"new-limit"}, Art{"json-object", "no-options"}, Art{"ignores-form"},
                         Art{"open-thoughts", "chatty"}, Art{"json-object", "chatty"}}) {
    dienst->kind(art);
    einrichten();
    const Json ergebnis = rufen("assist", {{"id", id("Rechnung 4711")}, {"erzwingen", true}});
    EXPECT_EQ(ergebnis["priority"], Json("Hoch")) << *art.begin();
    starten();  // what was learned of it is kept
    const size_t bisher = http.count("POST /v1/chat/completions");
    rufen("assist", {{"id", id("Rechnung 4711")}, {"erzwingen", true}});
    EXPECT_EQ(http.count("POST /v1/chat/completions"), bisher + 1) << *art.begin();
    EXPECT_EQ(rufen("verbrauch", {{"abMs", 0}})["geschaetzt"], Json(art.contains("no-options")))
        << *art.begin();
    programm.reset();
    std::filesystem::remove_all(daten);
    starten();
    ASSERT_TRUE(exchange());
    rufen("sync_now");
  }
  dienst->kind({});
  for (const auto& [wie, klage_] :
       {std::pair("thinking", "Antwort des Modells unlesbar: Das Modell hat nur"),
        std::pair("schema", "Antwort passt nicht zur erwarteten Form: "),
        std::pair("error", "Modell meldet einen Fehler (429): Rate limit exceeded"),
        std::pair("page", "Modell meldet einen Fehler (200): Der Endpunkt hat eine HTML")}) {
    dienst->go_wrong(wie);
    EXPECT_THAT(
        klage("modell_setzen", {{"url", http.url() + "/v1"}, {"modell", "m"}, {"schluessel", "geheim"}}),
        StartsWith(klage_));
    EXPECT_EQ(rufen("has_model"), Json(false));
  }
}

// Many local ones do, and some say so only when they are asked for more.
TEST_F(Modell, WorksWithOneThatHoldsLittle) {
  for (const std::set<std::string>& art : {std::set<std::string>{"small"}, {"small", "silent"}}) {
    dienst->kind(art);
    einrichten();
    EXPECT_EQ(rufen("schreibhilfe", {{"hilfe", Json::object({{"art", "rechtschreibung"}})},
                                     {"text", "Das ist Standart"}})["text"],
              Json("Das ist Standard"));
    for (const char* frage : {"Hallo", "Wie viele Mails sind ungelesen?"}) {
      rufen("agent_senden", {{"text", frage}, {"gespraech", 1}});
      EXPECT_TRUE(bald([&] { return rufen("agent_stand", {{"gespraech", 1}})["wartend"] == Json(0); }));
      const Json verlauf = rufen("agent_stand", {{"gespraech", 1}})["nachrichten"];
      ASSERT_GT(verlauf.size(), 0u);
      EXPECT_THAT(verlauf.at(verlauf.size() - 1)["text"].text_or(), Not(HasSubstr("Auftrag"))) << frage;
    }
  }
}

TEST_F(Modell, AssessesAndHelpsAndBooksWhatItCosts) {
  einrichten();
  const std::string rechnung = id("Rechnung 4711");
  const auto anfragen = [&] { return http.count("POST /v1/chat/completions"); };
  Json ergebnis = rufen("assist", {{"id", rechnung}});
  EXPECT_EQ(ergebnis["priority"], Json("Hoch"));
  EXPECT_EQ(ergebnis["needsReply"], Json(true));
  EXPECT_EQ(ergebnis["ausAblage"], Json(false));
  const size_t bisher = anfragen();
  EXPECT_EQ(rufen("assist", {{"id", rechnung}})["ausAblage"], Json(true));
  EXPECT_EQ(anfragen(), bisher);
  EXPECT_EQ(rufen("assist", {{"id", rechnung}, {"erzwingen", true}})["ausAblage"], Json(false));
  const Json eingang = rufen("message", {{"id", rechnung}})["folder"];
  // Others may have had their turn by themselves.
  EXPECT_THAT(rufen("assist_vorhanden", {{"folder", eingang}}).write(), HasSubstr(rechnung));

  // The two say du, which the assessment has found out.
  const Json antwort =
      rufen("assist_task",
            {{"id", rechnung},
             {"task",
              Json::object(
                  {{"art", "reply"}, {"choice", "Bereits erledigt"}, {"details", ""}, {"length", "kurz"}})}});
  EXPECT_THAT(antwort["text"].text_or(), HasSubstr("vielen Dank für deine Nachricht"));
  // The page sends the user's own words alone, whatever they look like.
  const std::string darunter = "\n\nAm 3. Mai schrieb Ihr Kollege Weiß:\nEs eilt. Darum liefern wir heute.";
  EXPECT_EQ(rufen("schreibhilfe", {{"hilfe", Json::object({{"art", "rechtschreibung"}})},
                                   {"text", "Das ist Standart." + darunter}}),
            Json::object({{"kind", "text"}, {"text", "Das ist Standard." + darunter}}));
  dienst->go_wrong("schema");
  EXPECT_THAT(
      klage("schreibwunsch", {{"anweisung", "Ein Brief"}}),
      StartsWith("Assistent: Antwort passt nicht zur erwarteten Form: missing field `text` — Antwort war: "));
  const Json verbrauch = rufen("verbrauch", {{"abMs", 0}});
  std::string anlaesse;
  for (size_t i = 0; i < verbrauch["zeilen"].size(); ++i)
    anlaesse += verbrauch["zeilen"].at(i)["anlass"].text_or() + " ";
  for (const char* anlass : {"einschaetzung", "antwort", "rechtschreibung", "auftrag", "modellprobe"})
    EXPECT_THAT(anlaesse, HasSubstr(anlass));

  rufen("ki_umfang_setzen", {{"konto", anna}, {"umfang", " knopf "}});
  // A new message: the others may have been assessed by themselves.
  box.deliver("carla@kunde.example", "Abendessen", "Wollen wir danach noch ins Theater?");
  rufen("sync_now");
  const std::string essen = id("Abendessen");
  EXPECT_EQ(rufen("assist", {{"id", essen}})["uebergangen"],
            Json("Für dieses Postfach rechnet der Assistent nur auf Klick"));
  rufen("ki_umfang_setzen", {{"konto", anna}, {"umfang", "aus"}});
  EXPECT_EQ(rufen("assist", {{"id", essen}, {"erzwingen", true}})["uebergangen"],
            Json("Für dieses Postfach ist der Assistent abgeschaltet"));
  const Json zusammenfassen = Json::object({{"art", "context"}}),
             kuerzen = Json::object({{"art", "kuerzen"}});
  for (const std::string& grund :
       {klage("assist_task", {{"id", rechnung}, {"task", zusammenfassen}}),
        klage("schreibhilfe", {{"hilfe", kuerzen}, {"text", "Das ist Standart"}, {"konto", anna}}),
        klage("schreibwunsch", {{"anweisung", "Kürzer"}, {"vorlage", "Aus einem Anhang"}, {"konto", anna}})})
    EXPECT_THAT(grund, HasSubstr("ist die KI ausgeschaltet"));
  EXPECT_EQ(klage("ki_umfang_setzen", {{"konto", anna}, {"umfang", "Voll"}}), "Unbekannter Umfang: Voll");
  EXPECT_EQ(klage("ki_laenge_setzen", {{"laenge", "Kurz"}}), "Unbekannte Länge: Kurz");
}

TEST_F(Modell, AssessesNewMailByItselfUntilItIsNoUse) {
  einrichten();
  const Json eingang = rufen("message", {{"id", id("Rechnung 4711")}})["folder"];
  const auto eingeschaetzt = [&] { return rufen("assist_vorhanden", {{"folder", eingang}}).size(); };
  const auto gefragt = [&] { return http.count("POST /v1/chat/completions"); };
  ASSERT_TRUE(bald([&] { return eingeschaetzt() == 2; }));
  const Json marken = rufen("assist_marken", {{"folder", eingang}});
  EXPECT_THAT(marken.write(), HasSubstr(R"("needsReply":true,"priority":"Hoch")"));

  // Each answer costs money, and none is any good: after three it ends, also for the next start.
  dienst->go_wrong("schema");
  for (const char* betreff : {"Eins", "Zwei", "Drei", "Vier"})
    box.deliver("dora@kunde.example", betreff,
                "Bitte prüfen Sie das Angebot bis Freitag und melden Sie sich.");
  rufen("sync_now");
  const size_t bisher = gefragt();
  ASSERT_TRUE(
      bald([&] { return rufen("hinweis").text_or().contains("nicht mehr von selbst zusammengefasst"); }));
  const size_t danach = gefragt();
  EXPECT_LE(danach, bisher + 4);  // the first one was tried again with the form in words
  starten(1000);
  rufen("sync_now");
  std::this_thread::sleep_for(std::chrono::milliseconds(1000));
  EXPECT_EQ(gefragt(), danach);
  dienst->go_wrong("");
  rufen("modell_pruefen");
  EXPECT_TRUE(bald([&] { return eingeschaetzt() == 6; }));

  // A wrong key is tried once, and a service that is busy is left alone as long as it says.
  http.fault({.match = "chat/completions", .status = 401, .times = -1});
  box.deliver("dora@kunde.example", "Fünf", "Bitte prüfen Sie das Angebot bis Freitag und melden Sie sich.");
  rufen("sync_now");
  ASSERT_TRUE(bald([&] { return rufen("hinweis").text_or().contains("(401)"); }));
  const size_t vorher = gefragt();
  std::this_thread::sleep_for(std::chrono::milliseconds(1000));
  EXPECT_EQ(gefragt(), vorher);
}

TEST_F(Modell, FindsMailByWhatItMeans) {
  EXPECT_EQ(verwandte("Überweisung"), "unverfuegbar");
  EXPECT_THAT(klage("einbett_modell_setzen", {{"modell", "m"}}), StartsWith("Richte zuerst den Endpunkt"));
  einrichten();
  EXPECT_EQ(rufen("einbett_modell_setzen", {{"modell", "vektoren"}})["breite"], Json(256));
  ASSERT_TRUE(bald([&] { return rueckstand() == Json(0); }));
  // While the vectors are being saved, or a sync runs, it is "besetzt".
  EXPECT_TRUE(bald([&] { return verwandte("Überweisung") == "Rechnung 4711"; }));
  EXPECT_TRUE(bald([&] { return verwandte("Restaurant") == "Mittagessen"; }));
  EXPECT_TRUE(
      bald([&] { return verwandte("Überweisung", "vonAdresse", "BERND@kunde.example") == "Rechnung 4711"; }));
  EXPECT_TRUE(bald([&] { return verwandte("Restaurant", "nurAnhang", true) == "nichts"; }));
  EXPECT_TRUE(bald([&] { return verwandte("Restaurant", "bisMs", 1) == "nichts"; }));

  box.deliver("dora@kunde.example", "Ferien", "Ich bin zwei Wochen weg.");
  rufen("sync_now");
  ASSERT_TRUE(bald([&] { return verwandte("Urlaub") == "Ferien"; }));

  EXPECT_TRUE(bald([&] { return verwandte("Flurgelbatz") == "nichts"; }))
      << "what means nothing is related to nothing";

  // Another model starts over, the same one goes on.
  EXPECT_EQ(rufen("einbett_modell_setzen", {{"modell", "andere"}})["verworfen"], Json(3));
  ASSERT_TRUE(bald([&] { return verwandte("Urlaub") == "Ferien"; }));
  rufen("einbett_modell_setzen", {{"modell", ""}});
  EXPECT_EQ(verwandte("Urlaub"), "unverfuegbar");
  box.deliver("dora@kunde.example", "Störung", "Der Motor ist kaputt.");
  rufen("sync_now");
  EXPECT_EQ(rufen("einbett_modell_setzen", {{"modell", "andere"}})["verworfen"], Json(0));
  ASSERT_TRUE(bald([&] { return verwandte("Ausfall") == "Störung"; }));

  // Switched off and on again, the service has both of its models.
  rufen("modell_setzen", {{"url", ""}, {"modell", ""}});
  EXPECT_EQ(verwandte("Ausfall"), "unverfuegbar");
  einrichten();
  EXPECT_TRUE(bald([&] { return verwandte("Ausfall") == "Störung"; }));

  // A server that fails takes no message out of the search for good.
  http.fault({.kind = server::Fault::Kind::refuse, .match = "embeddings", .status = 503, .times = 7});
  box.deliver("dora@kunde.example", "Hotel", "Das Zimmer ist reserviert.");
  starten(1000);
  rufen("sync_now");
  ASSERT_TRUE(bald([&] { return verwandte("Buchung") == "Hotel"; }));
}

}  // namespace
