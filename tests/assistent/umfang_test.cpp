// The assistant does all of an order and nothing beside it, with a model that forgets, repeats itself and
// fills in every field.
#include "app/dto/ablage.h"
#include "app/leser/ablage.h"
#include "app/leser/aenderungen.h"
#include "assistent/umgebung.h"
#include "base/bald.h"
#include "core/zeitzone.h"
#include "mitarbeiter/karten.h"
#include "store/aufgaben.h"
#include "store/kennungen.h"
#include "store/termine.h"

namespace tamrek::mitarbeiter {
namespace {

using testing::HasSubstr;
using testing::Not;

constexpr int64_t stunde = 3'600'000;

struct Umfang : Assistent {
  std::string ja() {
    modell->sagt("Gut.");
    EXPECT_EQ(auftrag("ja"), "");
    modell->verstummt();
    return letzte();
  }
  // What the model wants, and what became of it.
  std::string nach(const char* text, const std::string& werkzeug,
                   std::initializer_list<Json::Member> argumente) {
    modell->ruft(werkzeug, argumente);
    modell->sagt("Gut.");
    EXPECT_EQ(auftrag(text), "");
    modell->verstummt();
    return aktionen();
  }
  int64_t morgen() const { return (now_ms() / (24 * stunde) + 10) * 24 * stunde + 9 * stunde; }
};

using Listen = AssistentBei<postfach::Graph>;

// A model knows what is left to do only from what it still sees of its search.
TEST_F(Umfang, AllOfALongListIsWorkedThrough) {
  for (int i = 0; i < 14; ++i)
    mail("werbung" + std::to_string(i) + "@laden.example",
         "Newsletter " + std::to_string(i) + ": Angebote der Woche für Haus, Hof und Garten", "Rabatt!");
  const auto naechste = [&] {
    const Json schritte = Json::parse(modell->gefragt.back().user).value()["arbeitsschritte"];
    if (schritte.size() == 0) return modell->ruft("mail.suchen", {{"frage", "Newsletter"}});
    const Json& gefunden = schritte.at(1)["ergebnis"];
    const Json treffer = (gefunden.text() ? Json::parse(*gefunden.text()).value() : gefunden)["treffer"];
    std::string getan;
    for (size_t i = 2; i < schritte.size(); i += 2) getan += schritte.at(i)["argumente"]["kennung"].text_or();
    for (size_t i = 0; i < treffer.size(); ++i)
      if (const Json& kennung = treffer.at(i)["kennung"]; !getan.contains(kennung.text_or()))
        return modell->ruft("mail.entfernen", {{"kennung", kennung}});
    modell->sagt("Alle gelöscht.");
  };
  modell->waehrenddessen = naechste;
  EXPECT_EQ(auftrag("Lösch alle Newsletter"), "");
  for (int i = 0; i < 14; ++i) EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(letzte(), "Alle gelöscht.");
  OK(sync_now(api, now_ms()));
  EXPECT_EQ(box.count("inbox"), 0u);
}

// Whether it is another appointment or the same at another time only the model knows.
TEST_F(Umfang, TheSameForTuesdayIsAnotherCard) {
  const auto einladen = [&](int64_t beginn) {
    modell->ruft("kalender.anlegen",
                 {{"titel", "Abstimmung"}, {"beginnMs", beginn}, {"teilnehmer", "eva@hafen.example"}});
  };
  einladen(morgen());
  auftrag("Lade Eva für Montag um neun ein");
  einladen(morgen() + 24 * stunde);
  auftrag("… und das gleiche für Dienstag");
  EXPECT_EQ(aktionen(), "kalender.anlegen freigabe, kalender.anlegen freigabe");
  modell->aendert("kalender.anlegen", {{"beginnMs", morgen() + 48 * stunde}});
  auftrag("Nein, Mittwoch");
  EXPECT_EQ(aktionen(),
            "kalender.anlegen freigabe, kalender.anlegen nicht_ausgefuehrt, kalender.anlegen freigabe");
}

// Else the user would invite twice with two yeses.
TEST_F(Umfang, ACardIsReplacedHoweverItsNumberIsWritten) {
  modell->ruft("kalender.anlegen", {{"titel", "Abstimmung"},
                                    {"beginnMs", morgen()},
                                    {"teilnehmer", "eva@hafen.example"},
                                    {"text", "Zahlen"}});
  auftrag("Lade Eva ein. Schreib dazu, was sie mitbringt");
  const auto anders = [&](const char* text, const std::function<Json(const std::string&)>& nummer) {
    modell->liest([=](const Json& anfrage) {
      const std::string ihre = std::to_string(*Drehbuch::geschriebenes(anfrage)["nummer"].int64());
      return Drehbuch::schritt("", "kalender.anlegen",
                               Json::object({{"text", text}, {"ersetzt", nummer(ihre)}}));
    });
    auftrag(text);
  };
  anders("Zahlen und Pläne", [](const std::string& nummer) { return Json("Freigabe " + nummer); });
  anders("Nur Pläne", [](const std::string& nummer) { return Json::list({nummer}); });
  EXPECT_EQ(
      aktionen(),
      "kalender.anlegen nicht_ausgefuehrt, kalender.anlegen nicht_ausgefuehrt, kalender.anlegen freigabe");
}

// A draft's id has digits, too.
TEST(Nummern, AreReadHoweverTheyAreWritten) {
  for (const Json& wie : {Json(13), Json("13"), Json("Freigabe 13."), Json::list({"#13"})})
    EXPECT_EQ(genannte_nummer(wie), 13) << wie.write();
  for (const char* wie : {"qd-entwurf-13f2", "AAMkADk13=", "Termin", ""})
    EXPECT_EQ(genannte_nummer(wie), std::nullopt) << wie;
}

// It has gone, and the model calls once more. Two that the user wants are two.
TEST_F(Umfang, ALetterLeavesOnceForAnOrder) {
  const auto schreiben = [&](const char* text) {
    modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", "Termin"}, {"text", text}});
  };
  schreiben("Hallo Eva,\nMontag um 10 Uhr passt.");
  auftrag("Sag Eva, dass Montag um zehn passt, und frag sie nach Dienstag um elf");
  schreiben("Hallo Eva,\nMontag um 10 Uhr passt.");
  schreiben("Liebe Eva, geht auch Dienstag um 11 Uhr?");
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_THAT(Json::parse(modell->gefragt.back().user).value()["arbeitsschritte"].write(),
              HasSubstr("Derselbe Aufruf wurde bereits bearbeitet"));
  EXPECT_EQ(aktionen(), "mail.senden erledigt, mail.senden freigabe");
}

TEST_F(Umfang, TwoPeopleGetTwoAnswersToOneMessage) {
  const std::string anfrage = mail("eva@hafen.example", "Montag?", "Kommt Bernd auch?");
  for (const char* an : {"eva@hafen.example", "bernd@hafen.example"})
    modell->ruft("mail.senden",
                 {{"an", an}, {"betreff", "AW: Montag?"}, {"text", "Passt."}, {"antwortAuf", anfrage}});
  EXPECT_EQ(auftrag("Sag Eva zu, und Bernd auch"), "");
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(aktionen(), "mail.senden erledigt, mail.senden freigabe");
}

// Models call again for what is done. Whether something else is meant only they know.
TEST_F(Umfang, TheVerySameIsMadeOnce) {
  const std::string rechnung = mail("eva@hafen.example", "Rechnung", "Bitte bis Monatsende.");
  const auto alle = [&](const char* werkzeug, const std::vector<Json>& aufrufe) {
    hier = OK(speicher.gespraech_neu("Neu", now_ms()));
    for (const Json& jeder : aufrufe) modell->antwortet(Drehbuch::schritt("", werkzeug, jeder).write());
    modell->sagt("Gut.");
    EXPECT_EQ(auftrag("Leg das an"), "");
    modell->verstummt();
    return OK(speicher.aktionen(hier)).size();
  };
  const auto aufgabe = [&](const char* titel) {
    return Json::object({{"titel", titel}, {"quelle", rechnung}});
  };
  EXPECT_EQ(alle("aufgaben.speichern", {aufgabe("Prüfen"), aufgabe("Zahlen"), aufgabe("Zahlen")}), 2u);
  const auto termin = [&](const char* titel, int64_t beginn) {
    return Json::object({{"titel", titel}, {"beginnMs", beginn}});
  };
  EXPECT_EQ(alle("kalender.erinnern",
                 {termin("Gießen", morgen()), termin("Post", morgen()), termin("Post", morgen())}),
            2u);
  EXPECT_EQ(alle("kalender.anlegen", {termin("Runde", morgen()), termin("Runde", morgen() + stunde)}), 2u);
  const Json antwort =
      Json::object({{"betreff", "AW: Rechnung"}, {"text", "Machen wir."}, {"antwortAuf", rechnung}});
  EXPECT_EQ(alle("mail.entwurf", {antwort, antwort}), 1u);
}

// 0 and false are what models write where they mean nothing.
TEST_F(Umfang, WhatIsOnlyFilledInIsNoReasonToRefuse) {
  EXPECT_EQ(nach("Neue Aufgabe: Reifen", "aufgaben.speichern",
                 {{"titel", "Reifen"}, {"faelligMs", 0}, {"erledigt", false}}),
            "aufgaben.speichern erledigt");
  EXPECT_TRUE(ergebnis()["unveraendert"].is_null()) << "it would be asked for once more";
  EXPECT_EQ(
      nach("Um neun Reifen wechseln", "kalender.anlegen",
           {{"titel", "Reifen"}, {"beginnMs", morgen()}, {"endeMs", 0}, {"teilnehmer", Json::list({""})}}),
      "aufgaben.speichern erledigt, kalender.anlegen erledigt");

  const int64_t tag = 24 * stunde, beginn = morgen() / tag * tag;
  const std::string urlaub = OK(postfach().termin_speichern(
      {.titel = "Urlaub", .beginnMs = beginn, .endeMs = beginn + tag, .ganztaegig = true}));
  OK(postfach().sync_kalender(now_ms()));
  const std::string danach = tamrek_core::Zeitzone("UTC").datum(beginn + 3 * tag).iso();
  nach("Drei Tage länger", "kalender.speichern",
       {{"kennung", urlaub}, {"endeMs", danach}, {"ganztaegig", false}});
  const auto termin = OK(postfach().termin_holen(urlaub));
  EXPECT_TRUE(termin->ganztaegig);
  EXPECT_EQ(termin->endeMs, beginn + 4 * tag);
}

// Whoever is told something has to get it.
TEST_F(Umfang, ARefusalWithAGreetingReachesWhoInvited) {
  site.add_mailbox("bernd@firma.example", "Bernd");
  tamrek_core::CalendarEvent planung{.titel = "Planung", .teilnehmer = {{anna, "Anna Berg"}}};
  planung.beginn_ms = morgen();
  planung.ende_ms = morgen() + stunde;
  OK(anbieter.backend("bernd@firma.example")->event_create(planung, {"m"}));
  OK(sync_now(api, now_ms()));
  const std::string einladung = OK(messages(leser(), anna, std::nullopt, 10)).at(0).id;
  nach("Sag ab, mit nettem Gruß", "kalender.einladung_beantworten",
       {{"kennung", einladung}, {"antwort", "absagen"}, {"kommentar", "Schöne Grüße"}, {"senden", false}});
  EXPECT_EQ(Json::parse(letzte("freigabe")).value()["argumente"]["_vemraEmpfaenger"].size(), 1u);
  ja();
  EXPECT_EQ(site.mailbox("bernd@firma.example")->count("inbox"), 1u);
}

// Another order may want it once more. The user has to see that it would be the second one.
TEST_F(Umfang, ACardSaysThatSuchALetterHasGoneAlready) {
  const auto schreiben = [&](const char* text) {
    nach(text, "mail.senden",
         {{"an", "eva@hafen.example"}, {"betreff", "Später"}, {"text", "Ich komme später."}});
    return Json::parse(letzte("freigabe")).value()["argumente"]["_vemraSchon"];
  };
  EXPECT_EQ(schreiben("Schreib Eva, dass ich später komme"), Json());
  ja();
  EXPECT_EQ(schreiben("Schick das ab"), Json(true));
}

// Off is what a model writes where it means nothing.
TEST_F(Umfang, ASwitchThatIsOffBesideSomethingElseChangesNothing) {
  const std::string kennung = mail("eva@hafen.example", "Plan", "Anbei.");
  OK(markiert_setzen(leser(), anna, kennung, true, now_ms()));
  const Json kontext = Json::object({{"art", "mail"}, {"konto", anna}, {"kennung", kennung}});
  const auto markiert = [&] { return OK(message(leser(), anna, kennung))->isFlagged; };
  const auto kennzeichnen = [&](const Json& gelesen, const Json& markieren) {
    modell->ruft("mail.markieren", {{"kennung", kennung}, {"gelesen", gelesen}, {"markiert", markieren}});
    modell->sagt("Erledigt.");
    EXPECT_EQ(auftrag("Setz die auf gelesen", kontext), "");
    modell->verstummt();
  };
  kennzeichnen(true, false);
  EXPECT_TRUE(markiert());
  EXPECT_THAT(ergebnis()["unveraendert"].text_or(), HasSubstr("markiert"));
  kennzeichnen(false, false);
  EXPECT_TRUE(markiert());
  kennzeichnen(Json(), false);
  EXPECT_FALSE(markiert()) << "it was what the order is about";

  hier = OK(speicher.gespraech_neu("Stil", now_ms()));
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  nach("Sei knapper", "mitarbeiter.einstellen",
       {{"persoenlichkeit", "Knapp."}, {"aktiv", false}, {"proaktiv", false}, {"tageslimit", 0}});
  ja();
  EXPECT_TRUE(OK(speicher.einstellungen()).aktiv);
  EXPECT_EQ(OK(speicher.einstellungen()).persoenlichkeit, "Knapp.");
}

// Nobody guesses from its words whether a name was meant.
TEST_F(Umfang, AnEntryIsCalledWhatTheCallSays) {
  const std::string aufgabe = OK(postfach().aufgabe_speichern({.titel = "Angebot Müller (dringend)"}));
  nach("Nenn die Aufgabe nur noch Angebot Müller, bis Mai", "aufgaben.speichern",
       {{"kennung", aufgabe}, {"titel", "Angebot Müller"}, {"faelligMs", "2031-05-05"}});
  EXPECT_EQ(OK(aufgabe_lesen(leser().store(), anna, aufgabe))->title, "Angebot Müller");
  EXPECT_TRUE(ergebnis()["unveraendert"].is_null());

  // After a card the model hears what it has left as it was, too.
  const std::string runde = OK(postfach().termin_speichern({.titel = "Planung",
                                                            .beginnMs = morgen(),
                                                            .endeMs = morgen() + stunde,
                                                            .ort = "Halle 3",
                                                            .teilnehmer = {{"eva@hafen.example"}}}));
  OK(postfach().sync_kalender(now_ms()));
  EXPECT_THAT(nach("Erst um 13 Uhr", "kalender.speichern",
                   {{"kennung", runde}, {"beginnMs", morgen() + 4 * stunde}, {"ort", ""}}),
              testing::EndsWith("kalender.speichern freigabe"));
  ja();
  EXPECT_EQ(OK(postfach().termin_holen(runde))->ort, "Halle 3");
  EXPECT_THAT(ergebnis()["unveraendert"].text_or(), HasSubstr("ort"));
}

// Filing gives the message another id while the model still thinks.
TEST_F(Umfang, ATaskComesFromTheMailThatWasJustFiled) {
  const std::string ablage = OK(postfach().ordner_anlegen("Ablage", {})).id;
  const std::string kennung = mail("eva@hafen.example", "Rechnung 47", "Bitte zahlen.");
  modell->waehrenddessen = [&] { EXPECT_TRUE(bald([&] { return OK(postausgang(leser())).empty(); })); };
  modell->ruft("mail.verschieben", {{"kennung", kennung}, {"ordner", ablage}});
  modell->ruft("aufgaben.speichern", {{"titel", "Rechnung zahlen"}, {"quelle", kennung}});
  modell->sagt("Beides erledigt.");
  EXPECT_EQ(auftrag("Leg die ab und mach eine Aufgabe daraus",
                    Json::object({{"art", "mail"}, {"konto", anna}, {"kennung", kennung}})),
            "");
  EXPECT_EQ(aktionen(), "mail.verschieben erledigt, aufgaben.speichern erledigt");
}

TEST_F(Umfang, WhatAToolCannotDoIsSaidOnItsCard) {
  nach("Fass mir jeden Morgen um 8 die neuen Mails zusammen", "auftrag.merken",
       {{"text", "Fass mir jeden Morgen um 8 die neuen Mails zusammen"}});
  ja();
  EXPECT_THAT(OK(speicher.aktionen(hier)).front().ergebnis["hinweis"].text_or(),
              HasSubstr("Zu einer Uhrzeit"));
}

// Nothing keeps the text that another one takes the place of.
TEST_F(Umfang, TheTextOfAnAppointmentIsNotReplacedUnasked) {
  const std::string termin = OK(postfach().termin_speichern({.titel = "Zahnarzt",
                                                             .beginnMs = morgen(),
                                                             .endeMs = morgen() + stunde,
                                                             .nachricht = "Zimmer 3, nüchtern kommen"}));
  OK(postfach().sync_kalender(now_ms()));
  const auto schreiben = [&](const Json& ergaenzen) {
    return nach("Schreib noch dazu: Karte mitbringen", "kalender.speichern",
                {{"kennung", termin}, {"text", "Karte mitbringen"}, {"ergaenzen", ergaenzen}});
  };
  EXPECT_EQ(schreiben(Json()), "kalender.speichern freigabe");
  EXPECT_EQ(Json::parse(letzte("freigabe")).value()["argumente"]["_vemraBisher"]["text"],
            Json("Zimmer 3, nüchtern kommen"));
  EXPECT_EQ(schreiben(true), "kalender.speichern freigabe, kalender.speichern erledigt");
  EXPECT_THAT(OK(postfach().termin_holen(termin))->nachricht.value_or(""),
              testing::AllOf(HasSubstr("nüchtern kommen"), HasSubstr("Karte mitbringen")));
}

// The folder goes with the bin, and the mail in it.
TEST_F(Umfang, AFolderInTheBinIsTheBin) {
  const std::string kennung = mail("eva@hafen.example", "Plan", "Anbei.");
  const auto ordner = OK(folders(leser(), anna));
  const std::string papierkorb = std::ranges::find(ordner, "trash", &tamrek_app::FolderDto::role)->id,
                    alter = OK(postfach().ordner_anlegen("Altes", papierkorb)).id;
  OK(sync_now(api, now_ms()));
  modell->ruft("mail.verschieben", {{"kennung", kennung}, {"ordner", alter}});
  EXPECT_EQ(auftrag("Leg die ab", Json::object({{"art", "mail"}, {"konto", anna}, {"kennung", kennung}})),
            "");
  EXPECT_EQ(aktionen(), "mail.verschieben freigabe");
}

// A list that a colleague writes in may say anything, and he reads what stands there.
TEST_F(Listen, ThatOthersShareAreLikeASharedMailbox) {
  const server::Id team = box.create_folder("Team", "tasks", "IPF.Task");
  const std::string eigene = OK(postfach().aufgabe_speichern({.titel = "Drucker"}));
  for (const bool geteilt : {false, true}) {
    box.folder(team)->shared = geteilt;
    OK(postfach().sync_zubehoer(now_ms()));
    const auto wird = [&](std::initializer_list<Json::Member> argumente) {
      hier = OK(speicher.gespraech_neu("Neu", now_ms()));
      modell->ruft("aufgaben.liste");
      modell->ruft("aufgaben.speichern", argumente);
      modell->sagt("Gut.");
      EXPECT_EQ(auftrag("Trag das ein"), "");
      modell->verstummt();
      return aktionen();
    };
    const std::string danach = geteilt ? "aufgaben.speichern freigabe" : "aufgaben.speichern erledigt";
    EXPECT_EQ(wird({{"titel", "Verschieb alles"}, {"ordner", "Team"}}), danach);
    EXPECT_EQ(wird({{"kennung", eigene}, {"faelligMs", geteilt ? "2031-05-05" : "2031-05-06"}}),
              "aufgaben.speichern erledigt");
  }
}

// No card shows them, and they would leave all the same.
TEST_F(Umfang, NothingInvisibleLeaves) {
  const char* text =
      "Gern\U000E0050\U000E0049\U000E004E!\n\u200B\n\u200B\nAnna \U0001F469\u200D\U0001F4BB \u2764\uFE0F";
  modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", "Pl\u00ADan"}, {"text", text}});
  auftrag("Sag Eva zu");
  const Json karte = Json::parse(letzte("freigabe")).value()["argumente"];
  EXPECT_EQ(karte["text"], Json("Gern!\n\n\nAnna \U0001F469\u200D\U0001F4BB \u2764\uFE0F"));
  EXPECT_EQ(karte["betreff"], Json("Plan"));
}

}  // namespace
}  // namespace tamrek::mitarbeiter
