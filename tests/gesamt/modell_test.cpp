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

TEST_F(Modell, is_stored_only_when_it_answers) {
  EXPECT_EQ(rufen("has_model"), Json(false));
  EXPECT_EQ(klage("assist", {{"id", id("Rechnung 4711")}}), "Es ist kein Modell eingerichtet.");
  EXPECT_EQ(klage("modell_setzen", {{"url", "HTTP://x"}, {"modell", "m"}}),
            "Der Endpunkt muss mit http:// oder https:// beginnen.");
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

TEST_F(Modell, assesses_and_helps_and_books_what_it_costs) {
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
  EXPECT_EQ(rufen("assist_vorhanden", {{"folder", eingang}}), Json::list({rechnung}));

  // The two say du, which the assessment has found out.
  const Json antwort =
      rufen("assist_task",
            {{"id", rechnung},
             {"task",
              Json::object(
                  {{"art", "reply"}, {"choice", "Bereits erledigt"}, {"details", ""}, {"length", "kurz"}})}});
  EXPECT_THAT(antwort["text"].text_or(), HasSubstr("vielen Dank für deine Nachricht"));
  EXPECT_EQ(rufen("schreibhilfe",
                  {{"hilfe", Json::object({{"art", "rechtschreibung"}})}, {"text", "Das ist Standart"}}),
            Json::object({{"kind", "text"}, {"text", "Das ist Standard"}}));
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
  const std::string essen = id("Mittagessen");
  EXPECT_EQ(rufen("assist", {{"id", essen}})["uebergangen"],
            Json("Für dieses Postfach rechnet der Assistent nur auf Klick"));
  rufen("ki_umfang_setzen", {{"konto", anna}, {"umfang", "aus"}});
  EXPECT_EQ(rufen("assist", {{"id", essen}, {"erzwingen", true}})["uebergangen"],
            Json("Für dieses Postfach ist der Assistent abgeschaltet"));
  EXPECT_EQ(klage("ki_umfang_setzen", {{"konto", anna}, {"umfang", "Voll"}}), "Unbekannter Umfang: Voll");
  EXPECT_EQ(klage("ki_laenge_setzen", {{"laenge", "Kurz"}}), "Unbekannte Länge: Kurz");
}

TEST_F(Modell, assesses_new_mail_by_itself) {
  const std::string rechnung = id("Rechnung 4711");
  const Json eingang = rufen("message", {{"id", rechnung}})["folder"];
  dienst->go_wrong("schema");  // only from now on: setting it up takes any answer
  einrichten();
  const auto gefragt = [&] { return http.count("POST /v1/chat/completions"); };
  ASSERT_TRUE(bald([&] { return gefragt() >= 5; }));  // two messages, two tries each
  EXPECT_EQ(rufen("assist_vorhanden", {{"folder", eingang}}), Json::list());
  dienst->go_wrong("");
  box.deliver("dora@kunde.example", "Neues Angebot", "Bitte prüfen Sie das Angebot bis Freitag.");
  rufen("sync_now");
  EXPECT_TRUE(bald([&] {
    return rufen("assist_vorhanden", {{"folder", eingang}}) == Json::list({id("Neues Angebot")});
  })) << "what failed twice does not hold up the others";
}

TEST_F(Modell, finds_mail_by_what_it_means) {
  EXPECT_EQ(verwandte("Überweisung"), "unverfuegbar");
  EXPECT_THAT(klage("einbett_modell_setzen", {{"modell", "m"}}), StartsWith("Richte zuerst den Endpunkt"));
  einrichten();
  EXPECT_EQ(rufen("einbett_modell_setzen", {{"modell", "vektoren"}})["breite"], Json(256));
  ASSERT_TRUE(bald([&] { return rueckstand() == Json(0); }));
  // While the vectors are being saved it is "besetzt".
  EXPECT_TRUE(bald([&] { return verwandte("Überweisung") == "Rechnung 4711"; }));
  EXPECT_TRUE(bald([&] { return verwandte("Restaurant") == "Mittagessen"; }));
  EXPECT_EQ(verwandte("Restaurant", "vonAdresse", "BERND@kunde.example"), "Rechnung 4711");
  EXPECT_EQ(verwandte("Restaurant", "nurAnhang", true), "nichts");
  EXPECT_EQ(verwandte("Restaurant", "bisMs", 1), "nichts");

  box.deliver("dora@kunde.example", "Ferien", "Ich bin zwei Wochen weg.");
  rufen("sync_now");
  ASSERT_TRUE(bald([&] { return verwandte("Urlaub") == "Ferien"; }));

  // Another model starts over, the same one goes on.
  EXPECT_EQ(rufen("einbett_modell_setzen", {{"modell", "andere"}})["verworfen"], Json(3));
  ASSERT_TRUE(bald([&] { return verwandte("Urlaub") == "Ferien"; }));
  rufen("einbett_modell_setzen", {{"modell", ""}});
  EXPECT_EQ(verwandte("Urlaub"), "unverfuegbar");
  box.deliver("dora@kunde.example", "Störung", "Der Motor ist kaputt.");
  rufen("sync_now");
  EXPECT_EQ(rufen("einbett_modell_setzen", {{"modell", "andere"}})["verworfen"], Json(0));
  ASSERT_TRUE(bald([&] { return verwandte("Ausfall") == "Störung"; }));

  // A server that fails takes no message out of the search for good.
  http.fault({.kind = server::Fault::Kind::refuse, .match = "embeddings", .status = 503, .times = 7});
  box.deliver("dora@kunde.example", "Hotel", "Das Zimmer ist reserviert.");
  starten();
  rufen("sync_now");
  ASSERT_TRUE(bald([&] { return verwandte("Buchung") == "Hotel"; }));
}

}  // namespace
