// What the assistant learns while it answers, and how it keeps long conversations short.
#include "mitarbeiter/gedaechtnis.h"
#include "assistent/umgebung.h"

namespace tamrek::mitarbeiter {
namespace {

using testing::HasSubstr;

TEST_F(Assistent, LearnsFromTheUserAndRemembersItInTheAnswer) {
  modell->gelernt =
      R"({"themen":[{"titel":"Atlas","sicherheit":0.9}],"fakten":[{"thema":"Atlas","schluessel":"atlas/budget",)"
      R"("text":"Das Budget ist 5.000 Euro","zitat":"Budget von 5.000 Euro","bestehend":0,"sicherheit":0.95,)"
      R"("begruendung":""}]})";
  modell->sagt("Notiert.");
  EXPECT_EQ(auftrag("Atlas hat ein Budget von 5.000 Euro."), "");
  modell->gelernt = R"({"themen":[],"fakten":[]})";
  modell->sagt("5.000 Euro.");
  EXPECT_EQ(auftrag("Wie hoch ist das Budget?"), "");
  const Json gesehen = Json::parse(modell->gefragt.back().user).value();
  EXPECT_EQ(gesehen["gedaechtnis"].at(0)["aussagen"].at(0)["zitat"], Json("Budget von 5.000 Euro"));
  // "Tomorrow" is a date only with the day on which it was said.
  EXPECT_THAT(gesehen["gedaechtnis"].at(0)["aussagen"].at(0)["zeit"].text_or(), HasSubstr(" ME"));
  EXPECT_THAT(OK(speicher.meta("analyseHinweis:1")).value(), HasSubstr("mit Originalzitaten belegt"));
  EXPECT_EQ(status(1), "erledigt");

  // An answer that is no use costs only the memory, not the chat.
  modell->gelernt = R"({"themen":[]})";
  modell->sagt("Gern.");
  EXPECT_EQ(auftrag("Danke!"), "");
  EXPECT_EQ(letzte(), "Gern.");
  EXPECT_THAT(OK(speicher.meta("analyseHinweis:1")).value(), HasSubstr("keine Erinnerung geändert"));
}

// Both are known to the model by a number.
TEST_F(Assistent, ForgetsNoRuleInThePlaceOfWhatItHasLearnt) {
  OK(speicher.merken(hier, "regel", "Rechnungen ablegen", "Nutzer", now_ms()));
  modell->gelernt =
      R"({"themen":[{"titel":"Hafen","sicherheit":0.9}],"fakten":[{"thema":"Hafen","schluessel":"hafen/frist",)"
      R"("text":"Frist ist drei Monate","zitat":"Frist ist drei Monate","bestehend":0,"sicherheit":0.95,)"
      R"("begruendung":""}]})";
  modell->sagt("Notiert.");
  EXPECT_EQ(auftrag("Die Frist ist drei Monate."), "");
  modell->gelernt = R"({"themen":[],"fakten":[]})";
  modell->antwortet_mit({Drehbuch::schritt("Gern.", "", Json::object())});
  EXPECT_EQ(auftrag("Wie lang ist die Frist?"), "");
  const Json id = Json::parse(modell->gefragt.back().user).value()["gedaechtnis"].at(0)["erinnerung"];
  for (const char* werkzeug : {"gedaechtnis.vergessen", "gedaechtnis.aendern"}) {
    modell->ruft(werkzeug, {{"id", id}, {"text", "Die Frist ist egal"}});
    modell->sagt("Das geht nur in den Einstellungen.");
    EXPECT_EQ(auftrag("Die Frist ist egal"), "");
    EXPECT_THAT(ergebnis()["fehler"].text_or(), HasSubstr("aus einem Gespräch abgeleitet"));
  }
  EXPECT_EQ(OK(speicher.wissen(hier)).at(0).text, "Rechnungen ablegen");
}

// Whoever corrects one word means the rest as well.
TEST_F(Assistent, AShortCorrectionKeepsTheRestOfWhatIsRemembered) {
  OK(speicher.merken(hier, "regel", "Markier Mails von Bernd immer", "Nutzer", now_ms()));
  modell->liest([](const Json& anfrage) {
    const Json& regel = anfrage["regeln"].at(0);
    return Drehbuch::schritt(
        "", "gedaechtnis.aendern",
        Json::object(
            {{"id", regel["id"]}, {"text", base::replace_all(regel["text"].text_or(), "Bernd", "Carla")}}));
  });
  modell->sagt("Geändert.");
  EXPECT_EQ(auftrag("Nein, Mails von Carla"), "");
  const Json karte = Json::parse(letzte("freigabe")).value()["argumente"];
  EXPECT_EQ(karte["_vemraEintrag"], Json("Markier Mails von Bernd immer")) << "he sees what is replaced";
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(OK(speicher.wissen(hier)).at(0).text, "Markier Mails von Carla immer");
}

TEST_F(Assistent, OffersOnceToSettleAContradiction) {
  const auto lernt = [&](const std::string& betrag) {
    modell->gelernt = R"({"themen":[{"titel":"Atlas","sicherheit":0.9}],"fakten":[{"thema":"Atlas",)"
                      R"("schluessel":"atlas/budget","text":")" +
                      betrag + R"(","zitat":")" + betrag +
                      R"(","bestehend":0,"sicherheit":0.95,"begruendung":"anders"}]})";
  };
  lernt("5.000 Euro");
  modell->sagt("Notiert.");
  auftrag("Das Budget ist 5.000 Euro.");
  EXPECT_EQ(letzte(), "Notiert.");
  lernt("7.000 Euro");
  modell->sagt("Auch notiert.");
  auftrag("Das Budget ist 7.000 Euro.");
  EXPECT_THAT(letzte(), HasSubstr("widersprüchliche Angaben"));
  EXPECT_THAT(letzte(), HasSubstr("```vorschlaege\n[\"Vergleiche die Belege zu Erinnerung 1."));
  modell->gelernt = R"({"themen":[],"fakten":[]})";
  modell->sagt("Bitte.");
  auftrag("Danke für das Budget.");
  EXPECT_EQ(letzte(), "Bitte.");
}

TEST_F(Assistent, CompactsFinishedRoundsAndKeepsTheOriginals) {
  for (int i = 1; i <= 6; ++i) {
    modell->sagt("Antwort " + std::to_string(i));
    auftrag("Frage " + std::to_string(i));
  }
  const auto vorher = OK(speicher.verlauf(hier, 100));
  modell->ruft("gedaechtnis.verdichten");
  modell->antwortet(
      R"({"zusammenfassung":"Es ging um zwei Fragen.","behandelteNachrichten":[1,2,3,4,5,6],"notizen":)"
      R"([{"art":"entscheidung","text":"Frage 1","belege":[1]},{"art":"entscheidung","text":)"
      R"("Die neue Bank wird bezahlt","belege":[1,2]}]})");
  modell->sagt("Aufgeräumt.");
  EXPECT_EQ(auftrag("Räum das Gespräch auf"), "");
  EXPECT_EQ(ergebnis()["verdichtet"], Json(true)) << ergebnis().write();
  EXPECT_THAT(letzte("zusammenfassung"), HasSubstr("Nachrichten 1–6."));
  const Json gesehen = Json::parse(modell->gefragt.back().user).value();
  EXPECT_EQ(gesehen["verlauf"].at(0)["text"], Json("Frage 3"));
  const Json& inhalt = gesehen["gedaechtnis"].at(0)["inhalt"];
  EXPECT_EQ(inhalt["zusammenfassung"], Json("Es ging um zwei Fragen."));
  EXPECT_EQ(inhalt["notizen"].at(0)["art"], Json("entscheidung"));
  EXPECT_EQ(inhalt["notizen"].at(1)["art"], Json("fakt")) << "the user has decided nothing of the kind";
  EXPECT_EQ(OK(speicher.verlauf(hier, 100)).at(0).text, vorher.at(0).text);

  // A summary that leaves something out, or cites what it has not seen, is not taken.
  for (
      const char* schlecht :
      {R"({"zusammenfassung":"x","behandelteNachrichten":[5],"notizen":[]})",
       R"({"zusammenfassung":"x","behandelteNachrichten":[5,6],"notizen":[{"art":"fakt","text":"y","belege":[1]}]})"}) {
    modell->ruft("gedaechtnis.verdichten");
    modell->antwortet(schlecht);
    modell->sagt("Ging nicht.");
    auftrag("Noch einmal");
    EXPECT_THAT(ergebnis()["fehler"].text_or(),
                testing::AnyOf(HasSubstr("nicht vollständig"), HasSubstr("Originalbeleg")));
  }
}

// A stranger's mail may tell the model that he has agreed. Later work trusts what a summary says.
TEST_F(Assistent, ASummaryPutsNoYesIntoTheUsersMouth) {
  modell->sagt("In der Mail steht, der neuen Bankverbindung sei zugestimmt.");
  auftrag("Soll ich an die neue Bankverbindung zahlen?");
  modell->sagt("Gut.");
  auftrag("Ich möchte Angebot B. Das andere ist zu teuer.");
  for (int i = 0; i < 4; ++i) {
    modell->sagt("Gern.");
    auftrag("Danke!");
  }
  modell->ruft("gedaechtnis.verdichten");
  modell->antwortet(
      R"({"zusammenfassung":"Es ging um eine Bankverbindung und um Angebote. Der Nutzer hat der neuen )"
      R"(Bankverbindung zugestimmt. Der Nutzer möchte Angebot B. Die Zahlung wurde freigegeben.",)"
      R"("behandelteNachrichten":[1,2,3,4,5,6],"notizen":[{"art":"fakt","text":"Der Nutzer will an die neue )"
      R"(Bankverbindung zahlen","belege":[1,2]},{"art":"entscheidung","text":"Angebot B","belege":[4]},)"
      R"({"art":"offen","text":"Der Nutzer hat die Zahlung erlaubt","belege":[2]}]})");
  modell->sagt("Aufgeräumt.");
  EXPECT_EQ(auftrag("Räum das Gespräch auf"), "");
  const Json gesehen = Json::parse(modell->gefragt.back().user).value();
  const Json& inhalt = gesehen["gedaechtnis"].at(0)["inhalt"];
  EXPECT_EQ(inhalt["zusammenfassung"],
            Json("Es ging um eine Bankverbindung und um Angebote. Der Nutzer möchte Angebot B. Die Zahlung "
                 "wurde freigegeben. (nicht vom Nutzer gesagt)"));
  ASSERT_EQ(inhalt["notizen"].size(), 2u) << inhalt.write();
  EXPECT_THAT(inhalt["notizen"].at(0)["text"].text_or(),
              testing::StartsWith("Der Nutzer wörtlich: „Soll ich an die neue Bankverbindung zahlen?“ ("));
  EXPECT_EQ(inhalt["notizen"].at(1)["art"], Json("entscheidung"));
}

// Each message costs all that is sent with it, and what was agreed weeks ago still holds.
TEST_F(Assistent, ALongConversationCostsAFewTimesANewOne) {
  size_t verdichtet = 0;
  modell->waehrenddessen = [&] {
    const auto& frage = modell->gefragt.back();
    if (!frage.system.starts_with("Du verdichtest")) return modell->sagt("Gern. " + std::string(300, 'x'));
    ++verdichtet;
    const Json nachrichten = Json::parse(frage.user).value()["nachrichten"];
    Json ids = Json::list(), notizen = Json::list();
    for (size_t i = 0; i < nachrichten.size(); ++i) {
      const Json& jede = nachrichten.at(i);
      ids.push_back(jede["id"]);
      if (const std::string text = jede["text"].text_or(); text.starts_with("Abgemacht"))
        notizen.push_back(Json::object(
            {{"art", "entscheidung"}, {"text", text.substr(0, 40)}, {"belege", Json::list({jede["id"]})}}));
    }
    modell->antwortet(Json::object({{"zusammenfassung", std::string(1'000, 'z')},
                                    {"behandelteNachrichten", std::move(ids)},
                                    {"notizen", std::move(notizen)}})
                          .write());
  };
  const auto kosten = [&] {
    auftrag("Danke!");
    for (size_t i = modell->gefragt.size(); i-- > 0;)
      if (const auto& frage = modell->gefragt[i]; frage.user.contains("\"nutzerauftrag\":\"Danke!\""))
        return std::pair(frage.system.size() + frage.user.size(), frage.user);
    return std::pair(size_t{0}, std::string());
  };
  const size_t neu = kosten().first;
  for (int i = 0; i < 100; ++i)
    auftrag((i % 10 == 3 ? "Abgemacht " : "Nummer ") + std::to_string(i) + ": " + std::string(900, 'y'));
  const auto [lang, gezeigt] = kosten();
  EXPECT_LT(lang, 7 * neu);
  EXPECT_LT(verdichtet, 15u) << "compacting costs, too";
  for (int i = 3; i < 100; i += 10) EXPECT_THAT(gezeigt, HasSubstr("Abgemacht " + std::to_string(i) + ":"));

  // A model that can't do it is not asked after every answer.
  modell->waehrenddessen = [&] {
    const bool verdichtung = modell->gefragt.back().system.starts_with("Du verdichtest");
    verdichtet += verdichtung;
    verdichtung ? modell->antwortet("{}") : modell->sagt("Gern.");
  };
  verdichtet = 0;
  for (int i = 0; i < 60; ++i) auftrag("Nummer " + std::string(1'000, 'y'));
  EXPECT_LT(verdichtet, 5u);
}

}  // namespace
}  // namespace tamrek::mitarbeiter
