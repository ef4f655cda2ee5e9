// What the conversation shows of a job, whatever the model says about it.
#include "app/dto/ablage.h"
#include "app/leser/ablage.h"
#include "app/leser/aenderungen.h"
#include "assistent/umgebung.h"
#include "base/bald.h"
#include "shell/mitarbeiter/stand.h"
#include "shell/modell/modell.h"
#include "store/einblick.h"

namespace tamrek::mitarbeiter {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

struct Protokoll : Assistent {
  // What stands below the user's last message, without the model's words: "+ werkzeug „was“" was done,
  // "- werkzeug „was“" wasn't.
  std::string gezeigt() {
    std::string alle;
    for (const auto& jede : OK(speicher.verlauf(hier, 100))) {
      if (jede.rolle == "nutzer") alle.clear();
      if (jede.rolle != "aktion") continue;
      const Json text = Json::parse(jede.text).value();
      alle += (alle.empty() ? "" : ", ") + std::string(text["grund"].is_null() ? "+ " : "- ") +
              text["werkzeug"].text_or() + " „" + text["was"].text_or() + "“";
    }
    return alle;
  }
  std::vector<tamrek_app::AufgabeDto> aufgaben() {
    auto hier = leser();
    return OK(tamrek_app::aufgaben(hier, anna, 50));
  }
};

TEST_F(Protokoll, ARefusalIsToldWhenTheModelClaimsSuccess) {
  modell->ruft("aufgaben.speichern", {{"titel", "Steuer"}, {"kennung", "gibt-es-nicht"}, {"erledigt", true}});
  modell->sagt("Abgehakt.");
  EXPECT_EQ(auftrag("Hak die Steuer ab"), "");
  EXPECT_EQ(gezeigt(), "- aufgaben.speichern „Steuer“");
  EXPECT_EQ(aufgaben().size(), 0u);

  // The next answer has to know it as well.
  modell->sagt("Nein, das hat nicht geklappt.");
  auftrag("Ist die Steuer abgehakt?");
  EXPECT_THAT(modell->gefragt.back().user, HasSubstr("aufgaben.speichern „Steuer“: nicht ausgeführt. "));

  // There is no such tool, and the model talks as if there were.
  modell->ruft("termine.loeschen", {{"titel", "Zahnarzt"}});
  modell->sagt("Der Termin ist gelöscht.");
  auftrag("Lösch den Zahnarzt");
  EXPECT_EQ(gezeigt(), "-  „“");
}

TEST_F(Protokoll, OnlyWhatStaysRefusedIsTold) {
  const auto anlegen = [&](const std::string& titel, const Json& faellig) {
    modell->ruft("aufgaben.speichern", {{"titel", titel}, {"faelligMs", faellig}});
  };
  anlegen("Steuer", "morgen");
  anlegen("Miete", "morgen");
  anlegen("Miete", "2031-05-04");
  modell->ruft("aufgaben.suchen", {{"frage", "Steuer"}});
  modell->sagt("Beides angelegt.");
  auftrag("Leg Aufgaben für Steuer und Miete an");
  EXPECT_EQ(gezeigt(), "+ aufgaben.speichern „Miete“, - aufgaben.speichern „Steuer“");
  EXPECT_THAT(OK(speicher.verlauf(hier, 100)).back().text,
              HasSubstr("Vemra hat dazu falsche Angaben gemacht."))
      << "the model has heard of JJJJ-MM-TT";
}

TEST_F(Protokoll, WhatWasDoneStaysInTheConversation) {
  modell->ruft("aufgaben.speichern",
               {{"titel", "Kran prüfen"}, {"erledigt", true}});  // a new one begins open
  modell->ruft("aufgaben.speichern", {{"titel", "Kran prüfen"}});
  modell->waehrenddessen = [&] {
    if (modell->gefragt.size() == 3) OK(speicher.abbrechen(hier, now_ms()));
  };
  auftrag("Neue Aufgabe: Kran prüfen");
  modell->waehrenddessen = {};
  EXPECT_THAT(letzte(), HasSubstr("gestoppt"));
  EXPECT_EQ(gezeigt(), "+ aufgaben.speichern „Kran prüfen“");
  ASSERT_EQ(aufgaben().size(), 1u);
  EXPECT_FALSE(aufgaben()[0].erledigt);
}

TEST_F(Protokoll, TheModelLearnsWhatWasDoneAtNight) {
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  OK(speicher.merken(hier, "regel", "Rechnungen werden Aufgaben", "Nutzer", now_ms()));
  modell->ruft("aufgaben.speichern", {{"titel", "Rechnung 7 zahlen"}, {"konto", anna}});
  modell->sagt("");
  OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms()));
  arbeiten();
  hier = OK(speicher.gespraech_neu("Morgens", now_ms()));
  modell->ruft("mitarbeiter.stand");
  modell->sagt("Ich habe eine Aufgabe angelegt.");
  auftrag("Was hast du heute Nacht gemacht?");
  const Json tat = ergebnis()["aktionen"].at(0);
  EXPECT_EQ(tat["was"], Json("Rechnung 7 zahlen")) << ergebnis().write();
  EXPECT_EQ(tat["status"], Json("erledigt"));
}

// Moving gives a mail another id, and a card from the night is too old for a yes after the start in the
// morning.
TEST_F(Protokoll, WhatHappenedAtNightKeepsItsName) {
  const std::string rechnung = mail("eva@hafen.example", "Rechnung 7", "Bitte zahlen.");
  box.create_folder("Ablage 7");
  OK(sync_now(api, now_ms()));
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  OK(speicher.merken(hier, "regel", "Rechnungen kommen in die Ablage", "Nutzer", now_ms()));
  modell->ruft("mail.verschieben", {{"kennung", rechnung}, {"ordner", "ablage 7"}});
  modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", "Eingang"}, {"text", "Danke."}});
  auto einblick = tamrek_store::Einblick::oeffnen(daten.pfad).value();
  const auto kurz = einblick.kurzfassung(tamrek_store::Eintragsart::mail, {anna, rechnung}).value().value();
  const Json neues = Json::object({{"art", "mail"},
                                   {"konto", anna},
                                   {"kennung", rechnung},
                                   {"titel", kurz.titel},
                                   {"inhalt", kurz.inhalt}});
  OK(speicher.auftrag(hier, Auftragsart::ereignis, {.ereignisse = Json::list({neues})}, now_ms()));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(aktionen(), "mail.verschieben erledigt, mail.senden freigabe");
  OK(sync_now(api, now_ms()));
  OK(speicher.wiederanlauf(now_ms()));

  hier = OK(speicher.gespraech_neu("Morgens", now_ms()));
  EXPECT_EQ(OK(stand(speicher, hier, daten.pfad, std::nullopt))["fragende"].write(), "[1]")
      << "he has seen none";
  modell->ruft("mitarbeiter.stand");
  modell->sagt("Das:\n\n```hintergrund\n```");
  auftrag("Was hast du heute Nacht gemacht?");
  const Json taten = ergebnis()["aktionen"];
  ASSERT_EQ(taten.size(), 2u) << taten.write();
  EXPECT_THAT(taten.at(1)["was"].text_or(), HasSubstr("Rechnung 7"));
  EXPECT_THAT(letzte(),
              HasSubstr(R"("offen":[{"id":2,"neues":true,"was":"Eingang","werkzeug":"mail.senden"}])"));
}

TEST_F(Protokoll, NobodyIsInvitedToWhatIsOver) {
  const int64_t stunde = 3'600'000;
  for (const int64_t ende : {now_ms() - stunde, now_ms() + stunde}) {
    modell->ruft("kalender.anlegen", {{"titel", "Abstimmung"},
                                      {"beginnMs", ende - stunde},
                                      {"endeMs", ende},
                                      {"teilnehmer", "eva@hafen.example"}});
    auftrag("Lad Eva ein");
    OK(speicher.wiederanlauf(now_ms()));
    const std::string nummer = std::to_string(OK(speicher.aktionen(hier)).front().id);
    const std::string klage = auftrag("Freigabe " + nummer + ": neu vorbereiten");
    EXPECT_EQ(klage.contains("vorbei"), ende < now_ms()) << klage;
  }
}

// The next card of a job is the last thing in the conversation, however the one before it was decided.
TEST_F(Protokoll, AYesCountsForTheNextCard) {
  for (const char* entschieden : {"ja", "nein", "Freigeben", "Ablehnen"}) {
    for (const char* betreff : {"Eins", "Zwei"})
      modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", betreff}, {"text", entschieden}});
    modell->sagt("Beides ist erledigt.");
    auftrag("Schreib Eva zweimal");
    const Aktion erste = OK(speicher.aktionen(hier)).front();
    if (std::string(entschieden).ends_with("en"))
      OK(Speicher::oeffnen(daten.pfad).value().entscheiden(hier, erste.id, entschieden[0] == 'F', now_ms()));
    else
      sagen(entschieden);
    EXPECT_EQ(arbeiten(), "");
    EXPECT_EQ(auftrag("ja"), "");
    EXPECT_EQ(OK(speicher.aktionen(hier)).front().status, Aktionsstand::erledigt) << "after " << entschieden;
  }
}

// Models copy times into another zone, and mix up rows.
TEST_F(Protokoll, CardsSayWhatTheirEntriesSay) {
  const std::string rechnung = mail("eva@hafen.example", "Rechnung 7", "Bitte zahlen.");
  const int64_t um_drei = (now_ms() / 86'400'000 + 2) * 86'400'000 + 54'000'000;
  modell->ruft("kalender.anlegen",
               {{"titel", "Zahnarzt"}, {"beginnMs", um_drei}, {"endeMs", um_drei + 900'000}});
  modell->sagt("Eingetragen.");
  auftrag("Trag den Zahnarzt ein");
  const Json termin = ergebnis()["kennung"];
  const Json karten = Json::list(
      {Json::object(
           {{"art", "termin"}, {"kennung", termin}, {"konto", anna}, {"beginn", "2001-01-01T15:00Z"}}),
       Json::object({{"art", "mail"}, {"kennung", rechnung}, {"konto", "b@x.de"}, {"betreff", "Rechnung 8"}}),
       Json::object({{"art", "notiz"}, {"kennung", "fort"}, {"konto", anna}, {"titel", "Wie geschrieben"}})});
  modell->sagt("Das steht an:\n\n```karten\n" + karten.write() + "\n```\nViel Erfolg!");
  auftrag("Was steht an?");
  EXPECT_THAT(letzte(), HasSubstr("\"beginn\":" + std::to_string(um_drei)));
  EXPECT_THAT(letzte(), HasSubstr(R"("betreff":"Rechnung 7")"));
  EXPECT_THAT(letzte(), HasSubstr(R"("titel":"Wie geschrieben")"));
  EXPECT_THAT(letzte(), testing::EndsWith("]\n```\nViel Erfolg!"));

  // The model has made it up.
  for (const char* kennung : {"AAMkErfunden", ""}) {
    const Json mail = Json::object({{"art", "mail"}, {"kennung", kennung}, {"betreff", "Kündigung"}});
    modell->sagt("Das kam:\n\n```karten\n" + Json::list({mail}).write() + "\n```\nMehr nicht.");
    auftrag("Was kam?");
    EXPECT_EQ(letzte(), "Das kam:\n\n\nMehr nicht.");
  }
}

TEST_F(Protokoll, SilenceIsNoSuccess) {
  modell->ruft("aufgaben.liste");
  for (int i = 0; i < 3; ++i) modell->sagt(" ");
  sagen("Hak die Steuer ab");
  while (status(1) == "wartet") arbeiten();
  EXPECT_THAT(letzte(), HasSubstr("keine vollständige Arbeitsantwort"));
  modell->ruft("aufgaben.speichern", {{"titel", "Steuer"}});
  modell->sagt("");
  auftrag("Leg eine Aufgabe für die Steuer an");
  EXPECT_EQ(letzte(), "Erledigt.");
}

TEST_F(Protokoll, ADeedWithoutAnyCallWasNone) {
  for (const char* antwort :
       {"Der Friseur steht morgen um 9 Uhr im Kalender.", "Erledigt!", "Done! I've added it.", "Mach ich.",
        "Eva weiß jetzt Bescheid.", "Um wie viel Uhr?"}) {
    modell->sagt(antwort);
    auftrag("Trag den Friseur ein und sag Eva Bescheid");
    EXPECT_EQ(gezeigt(), "-  „“") << antwort;
    EXPECT_THAT(OK(speicher.verlauf(hier, 100)).back().text, HasSubstr("Nichts geändert"));
  }
  // Nor was the one that the user refused.
  modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", "Friseur"}, {"text", "x"}});
  modell->sagt("Eva weiß jetzt Bescheid.");
  auftrag("Sag Eva Bescheid");
  auftrag("Nein");
  EXPECT_THAT(OK(speicher.verlauf(hier, 100)).back().text, HasSubstr("Nichts geändert"));
}

// Only the first of two calls can know what it does.
TEST_F(Protokoll, NoCallIsDroppedInSilence) {
  const auto aufgabe = [](const char* titel) {
    return Drehbuch::schritt("", "aufgaben.speichern", Json::object({{"titel", titel}}));
  };
  modell->antwortet_mit({aufgabe("Steuer"), aufgabe("Miete")});
  modell->ruft("aufgaben.speichern", {{"titel", "Miete"}});
  modell->sagt("Beides angelegt.");
  auftrag("Leg Aufgaben für Steuer und Miete an");
  EXPECT_EQ(gezeigt(), "+ aufgaben.speichern „Steuer“, + aufgaben.speichern „Miete“");

  modell->antwortet_mit({aufgabe("Kran"), aufgabe("Bagger")});
  modell->sagt("Beides angelegt.");
  auftrag("Leg Aufgaben für Kran und Bagger an");
  EXPECT_EQ(gezeigt(), "+ aufgaben.speichern „Kran“, - aufgaben.speichern „Bagger“");
  EXPECT_EQ(aufgaben().size(), 3u);
}

// "Soll ich nachsehen?" above a card that sends: a "ja" would mean both.
TEST_F(Protokoll, ACardStandsForItself) {
  const auto gesagtes = [&] {
    std::string alles;
    for (const auto& jede : OK(speicher.verlauf(hier, 100)))
      if (jede.rolle == "fortschritt" || jede.rolle == "assistent") alles += jede.text + "|";
    return alles;
  };
  modell->antwortet(
      Drehbuch::schritt("Soll ich nachsehen?", "mail.suchen", Json::object({{"frage", "Eva"}})).write());
  modell->antwortet(
      Drehbuch::schritt("Oder lieber morgen?", "mail.senden",
                        Json::object({{"an", "eva@hafen.example"}, {"betreff", "Eins"}, {"text", "Hallo"}}))
          .write());
  modell->sagt("Das war es.");
  auftrag("Schreib Eva");
  EXPECT_EQ(gesagtes(), "");
  OK(speicher.wiederanlauf(now_ms()));
  EXPECT_EQ(gesagtes(), "") << "also after a restart";
  auftrag("Freigabe 1: nein");
  EXPECT_THAT(gesagtes(), testing::AllOf(HasSubstr("Soll ich nachsehen?"), HasSubstr("Oder lieber morgen?")));
}

// "Sag Frank, dass …, und erinnere mich morgen um 8": whoever closes the program before he has looked at the
// letter is reminded all the same, and finds in the morning where his order has stopped.
TEST_F(Protokoll, WhatNeedsNoYesIsDoneWhileACardWaits) {
  const char* befehl = "Sag Frank, dass es später wird, und erinnere mich morgen um 8 an den Müll";
  modell->hat_mehr_zu_tun = true;
  modell->ruft("mail.senden",
               {{"an", "frank@hafen.example"}, {"betreff", "Später"}, {"text", "Es wird später."}});
  modell->ruft("kalender.erinnern", {{"titel", "Müll"}, {"beginnMs", now_ms() + 86'400'000}});
  modell->ruft("mail.senden",
               {{"an", "eva@hafen.example"}, {"betreff", "Später"}, {"text", "Es wird später."}});
  EXPECT_EQ(auftrag(befehl), "");
  EXPECT_EQ(aktionen(), "mail.senden freigabe, kalender.erinnern erledigt") << "one card after the other";
  EXPECT_EQ(letzte(), "");
  EXPECT_EQ(OK(stand(speicher, hier, daten.pfad, std::nullopt))["wartend"], Json(0)) << "it looks at him";

  OK(speicher.wiederanlauf(now_ms()));
  EXPECT_THAT(letzte("aktion"),
              testing::AllOf(HasSubstr("Sag Frank, dass es später wird"), HasSubstr("„Später“")));
  EXPECT_EQ(auftrag("Freigabe 1: neu vorbereiten"), "");
  modell->ruft("mail.senden",
               {{"an", "eva@hafen.example"}, {"betreff", "Später"}, {"text", "Es wird später."}});
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_THAT(aktionen(), testing::EndsWith("mail.senden erledigt, mail.senden freigabe"));
  modell->sagt("Beide wissen Bescheid.");
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(letzte(), "Beide wissen Bescheid.");
  EXPECT_EQ(box.count("calendar"), 1u);

  // He decides while the model still thinks about the rest.
  hier = OK(speicher.gespraech_neu("Neu", now_ms()));
  modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", "Kran"}, {"text", "Er kommt."}});
  modell->sagt("Das liegt dir vor.");
  modell->sagt("Eva weiß Bescheid.");
  modell->waehrenddessen = [&] {
    if (aktionen() == "mail.senden freigabe") sagen("ja");
  };
  EXPECT_EQ(auftrag("Sag Eva, dass der Kran kommt"), "");
  EXPECT_EQ(aktionen(), "mail.senden erledigt");
  EXPECT_EQ(letzte(), "Eva weiß Bescheid.");
}

// "Alle gelöscht" stands below cards that nobody has answered yet.
TEST_F(Protokoll, AnAnswerIsFollowedByWhatIsStillOpen) {
  for (const char* betreff : {"Newsletter 1", "Newsletter 2"}) {
    modell->ruft("mail.entfernen", {{"kennung", mail("werbung@laden.example", betreff, "Rabatt!")}});
    auftrag("Lösch den Newsletter");
  }
  modell->ruft("aufgaben.speichern", {{"titel", "Newsletter abbestellen"}});
  modell->sagt("Alle Newsletter sind gelöscht, die Aufgabe ist angelegt.");
  auftrag("Leg eine Aufgabe an, sie abzubestellen");
  EXPECT_EQ(Json::parse(letzte("aktion")).value()["grund"], Json("Noch offen: 2 Freigaben"));
}

// Whoever stops an answer has been reading it.
TEST_F(Protokoll, HalfAnAnswerStays) {
  modell->sagt("Zu spät.");
  modell->waehrenddessen = [&] { OK(speicher.abbrechen(hier, now_ms())); };
  auftrag("Erzähl mir etwas");
  const auto alles = OK(speicher.verlauf(hier, 100));
  ASSERT_EQ(alles.size(), 3u);
  EXPECT_EQ(alles[1].text, "Moment …");
  EXPECT_THAT(alles[2].text, HasSubstr("gestoppt"));
}

// What works by itself speaks in the first conversation, and the user is in another one.
TEST_F(Protokoll, WorkOnTheSideIsHeardEverywhere) {
  const int64_t andere = OK(speicher.gespraech_neu("Daneben", now_ms()));
  const auto hintergrund = [&] {
    return OK(stand(speicher, andere, daten.pfad, std::nullopt))["hintergrund"];
  };
  const auto impuls = [&] { OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms())); };
  OK(speicher.setzen("einstellungen", R"({"aktiv":true,"tageslimit":10})"));
  EXPECT_TRUE(hintergrund()["neues"].is_null());
  modell->sagt("Morgen läuft die Frist ab.");
  impuls();
  arbeiten();
  const Json neues = hintergrund()["neues"];
  EXPECT_EQ(neues["text"], Json("Morgen läuft die Frist ab."));
  EXPECT_EQ(neues["vermerk"], Json("Nichts geändert"));
  OK(gelesen(speicher, *neues["id"].int64()));
  EXPECT_TRUE(hintergrund()["neues"].is_null());

  // A standing order that can't be followed.
  OK(speicher.merken(hier, "regel", "Rechnungen werden Aufgaben", "Nutzer", now_ms()));
  modell->ruft("aufgaben.speichern", {{"titel", "Rechnung 7"}, {"kennung", "gibt-es-nicht"}});
  modell->sagt("");
  impuls();
  arbeiten();
  EXPECT_THAT(hintergrund()["neues"]["text"].text_or(), HasSubstr("Rechnung 7"));

  // Or one that needs his yes.
  modell->ruft("mail.senden", {{"an", "a@b.example"}, {"betreff", "Rechnung 8"}, {"text", "Danke."}});
  impuls();
  arbeiten();
  EXPECT_EQ(hintergrund()["neues"]["rolle"], Json("freigabe"));

  while (OK(speicher.budget(now_ms(), 10))) continue;
  EXPECT_TRUE(hintergrund()["steht"].is_null()) << "nothing waits";
  impuls();
  arbeiten();
  EXPECT_THAT(hintergrund()["steht"].text_or(), HasSubstr("Tageslimit"));
  OK(speicher.wiederanlauf(now_ms()));
  EXPECT_THAT(hintergrund()["steht"].text_or(), HasSubstr("Tageslimit"));
  modell->sagt("");
  OK(speicher.setzen("einstellungen", R"({"aktiv":true,"tageslimit":20})"));
  EXPECT_TRUE(hintergrund()["steht"].is_null());
  arbeiten();
  EXPECT_FALSE(OK(speicher.spaeter_etwas()));
}

// A model claims at night what it likes, too.
TEST_F(Protokoll, NothingIsReportedThatNothingStandsBehind) {
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  OK(speicher.merken(hier, "regel", "Rechnungen werden Aufgaben", "Nutzer", now_ms()));
  for (const bool zum_zweiten_mal : {false, true}) {
    modell->ruft("aufgaben.speichern", {{"titel", "Rechnung 7 zahlen"}, {"konto", anna}});
    modell->sagt("Für Rechnung 7 habe ich eine Aufgabe angelegt.");
    OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms()));
    arbeiten();
    const Json neues = OK(stand(speicher, hier, daten.pfad, std::nullopt))["hintergrund"]["neues"];
    EXPECT_THAT(neues["text"].text_or(), HasSubstr("angelegt"));
    EXPECT_EQ(neues["vermerk"], zum_zweiten_mal ? Json("Nichts geändert") : Json());
  }
  EXPECT_EQ(aufgaben().size(), 1u);
}

// Standing orders wait, and nobody would know.
TEST_F(Protokoll, AModelThatIsAwayIsNamedUntilItAnswers) {
  const auto steht = [&] {
    return OK(stand(speicher, hier, daten.pfad, std::nullopt))["hintergrund"]["steht"].text_or();
  };
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  for (const int fehler : {503, 401}) {
    modell->scheitert(tamrek_agent::LlmError::abgelehnt(fehler, "no"));
    OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms()));
    arbeiten();
    EXPECT_THAT(steht(), HasSubstr("Die KI war zuletzt nicht erreichbar"));
    EXPECT_EQ(modellruhe(state), fehler == 401) << "a wrong key stays wrong";
    modell->sagt("Guten Morgen.");
    for (int i = 0; i < 2; ++i) modell->sagt("");  // to what has waited, also since the first time
    auftrag("Guten Morgen");
    EXPECT_EQ(steht(), "");
    EXPECT_FALSE(modellruhe(state));
    modell->verstummt();
  }
}

// What he has corrected he can't approve any more, also where the correction needs no yes.
TEST_F(Protokoll, ACorrectionTakesTheOldCardBack) {
  const int64_t stunde = 3'600'000;
  const auto geht_nicht_mehr = [&](const char* danach) {
    EXPECT_EQ(aktionen(), danach);
    const Aktion alte = OK(speicher.aktionen(hier)).back();
    EXPECT_FALSE(speicher.entscheiden(hier, alte.id, /*ja=*/true, now_ms()));
  };
  modell->ruft("kalender.anlegen", {{"titel", "Rückruf"}, {"beginnMs", now_ms() - stunde}});
  auftrag("Erinnere mich um zwei an den Rückruf");
  EXPECT_EQ(aktionen(), "kalender.anlegen freigabe") << "that is over";
  modell->aendert("kalender.anlegen", {{"beginnMs", now_ms() + stunde}});
  modell->sagt("Ich erinnere dich.");
  auftrag("Nein, um vier");
  geht_nicht_mehr("kalender.anlegen nicht_ausgefuehrt, kalender.anlegen erledigt");

  hier = OK(speicher.gespraech_neu("Briefe", now_ms()));
  modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", "Absage"}, {"text", "Nein danke."}});
  auftrag("Sag Eva ab");
  modell->aendert("mail.entwurf");
  modell->sagt("Der Entwurf liegt bereit.");
  auftrag("Lieber nur als Entwurf");
  geht_nicht_mehr("mail.senden nicht_ausgefuehrt, mail.entwurf erledigt");
}

// "Ja" is no order that anybody could follow next week, and nobody works by the clock.
TEST_F(Protokoll, AStandingOrderSaysWhatIsToBeDone) {
  const auto regeln = [&] {
    std::string alle;
    for (const Wissen& jedes : OK(speicher.wissen(hier))) alle += jedes.text + "|";
    return alle;
  };
  modell->sagt("Soll ich Newsletter immer in den Ordner Newsletter legen?");
  auftrag("Räum die Newsletter auf");
  modell->ruft("auftrag.merken", {{"text", "Newsletter in den Ordner Newsletter legen"}});
  modell->sagt("Gemerkt.");
  EXPECT_EQ(auftrag("Ja, mach das bitte immer so"), "");
  EXPECT_EQ(aktionen(), "auftrag.merken freigabe") << "he sees the rule first";
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(regeln(), "Newsletter in den Ordner Newsletter legen|");

  modell->ruft("auftrag.merken", {{"text", "Neue Mails um 8 zusammenfassen"}});
  modell->sagt("Gemerkt.");
  EXPECT_EQ(auftrag("Fass mir jeden Morgen um 8 die neuen Mails zusammen"), "");
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_THAT(ergebnis()["hinweis"].text_or(), HasSubstr("Zu einer Uhrzeit"));
}

TEST_F(Protokoll, OfALongMessageItRemembersTheSentenceThatIsMeant) {
  const struct {
    const char *werkzeug, *genannt, *gemerkt;
    bool gefragt = true;
  } faelle[] = {
      {"gedaechtnis.merken", "Freitags bin ich  nicht da", "Das stimmt nicht: Freitags bin ich nicht da.",
       false},
      {"gedaechtnis.merken", "Newsletter kommen freitags weg", "Newsletter kommen freitags weg"},
      {"auftrag.merken", "Newsletter kommen weg", "Newsletter kommen weg, aber nicht die von Eva!"},
  };
  for (const auto& [werkzeug, genannt, gemerkt, gefragt] : faelle) {
    modell->ruft(werkzeug, {{"text", genannt}});
    modell->sagt("Gemerkt.");
    EXPECT_EQ(
        auftrag(
            "Sag Frank ab. Das stimmt nicht: Freitags bin ich nicht da. Newsletter kommen weg, aber nicht "
            "die von Eva!"),
        "");
    EXPECT_EQ(aktionen().ends_with("freigabe"), gefragt) << genannt;
    if (gefragt) {
      EXPECT_EQ(auftrag("ja"), "");
    }
    EXPECT_EQ(OK(speicher.wissen(hier)).front().text, gemerkt);
  }
}

// What works on the side asks in the first conversation, whichever one the user has open.
TEST_F(Protokoll, AConversationTellsThatItAsks) {
  modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", "Eingang"}, {"text", "Danke."}});
  modell->sagt("Gut.");
  auftrag("Schreib Eva");
  const int64_t andere = OK(speicher.gespraech_neu("Daneben", now_ms()));
  const auto fragende = [&] {
    return OK(stand(speicher, andere, daten.pfad, std::nullopt))["fragende"].write();
  };
  EXPECT_EQ(fragende(), "[1]");
  EXPECT_EQ(auftrag("nein"), "");
  EXPECT_EQ(fragende(), "[]");
}

TEST_F(Protokoll, NineOClockIsNineHere) {
  for (const char* zone : {":00Z", ""})
    modell->ruft("kalender.anlegen", {{"titel", "Zahnarzt"},
                                      {"beginnMs", std::string("2031-01-15T09:00") + zone},
                                      {"endeMs", std::string("2031-01-15T10:00") + zone}});
  modell->sagt("Eingetragen.");
  auftrag("Trag am 15. Januar 2031 um neun den Zahnarzt ein");
  EXPECT_EQ(gezeigt(), "+ kalender.anlegen „Zahnarzt“");
  EXPECT_THAT(ergebnis()["beginn"].text_or(), HasSubstr("09:00"));
}

// Models say the same twice, the second time with more or less of it.
TEST_F(Protokoll, OneOrderMakesOneEntry) {
  modell->ruft("aufgaben.speichern", {{"titel", "Angebot"}, {"faelligMs", "2031-01-31"}});
  modell->ruft("aufgaben.speichern", {{"titel", "Angebot"}});
  modell->sagt("Angelegt.");
  EXPECT_EQ(auftrag("Neue Aufgabe: Angebot, bis Ende Januar"), "");
  EXPECT_EQ(gezeigt(), "+ aufgaben.speichern „Angebot“");

  modell->ruft("aufgaben.speichern", {{"titel", "Miete"}});
  modell->ruft("aufgaben.speichern", {{"titel", "Miete"}, {"faelligMs", "2031-01-31"}});
  modell->sagt("Angelegt, bis Ende Januar.");
  EXPECT_EQ(auftrag("Neue Aufgabe: Miete, bis Ende Januar"), "");
  EXPECT_EQ(gezeigt(), "+ aufgaben.speichern „Miete“");
  EXPECT_THAT(ergebnis()["hinweis"].text_or(), HasSubstr("Was an ihr noch fehlt"));
  EXPECT_EQ(aufgaben().size(), 2u);
}

// The model knows by what it has made just now. When the user wants two, he gets them.
TEST_F(Protokoll, ACorrectionChangesWhatIsThere) {
  const auto zahnarzt = [&](const char* wann) {
    modell->ruft("kalender.anlegen", {{"titel", "Zahnarzt"}, {"beginnMs", wann}});
  };
  const auto im_kalender = [&] { return box.count("calendar"); };
  zahnarzt("2031-01-15T10:00");
  modell->sagt("Steht drin.");
  auftrag("Am 15. Januar 2031 um zehn Zahnarzt");
  const Json frueherer = ergebnis()["kennung"];

  modell->ruft("kalender.speichern", {{"kennung", frueherer}, {"beginnMs", "2031-01-15T10:30"}});
  modell->sagt("Geändert.");
  EXPECT_EQ(auftrag("Ach nee, halb elf"), "");
  EXPECT_THAT(modell->gefragt.at(2).user, HasSubstr(frueherer.text_or("?")));
  EXPECT_EQ(im_kalender(), 1u);
  EXPECT_THAT(gezeigt(), StartsWith("+ kalender.speichern „Zahnarzt"));

  zahnarzt("2031-03-03T10:00");
  modell->sagt("Steht drin.");
  EXPECT_EQ(auftrag("Und am 3. März nochmal"), "");
  EXPECT_EQ(im_kalender(), 2u);
}

// "Doch nicht, wieder wie vorher": the model has to know how it was.
TEST_F(Protokoll, TheModelKnowsWhatWasThereBefore) {
  modell->ruft("aufgaben.speichern", {{"titel", "Monatsbericht"}, {"faelligMs", "2031-01-20"}});
  modell->sagt("Angelegt.");
  EXPECT_EQ(auftrag("Neue Aufgabe: Monatsbericht, bis 20. Januar"), "");
  const int64_t zuerst = aufgaben().at(0).faelligMs.value_or(0);
  const Json kennung = ergebnis()["kennung"];
  modell->ruft("aufgaben.speichern", {{"kennung", kennung}, {"faelligMs", "2031-01-27"}});
  modell->sagt("Geändert.");
  EXPECT_EQ(auftrag("Doch erst eine Woche später"), "");
  ASSERT_NE(aufgaben().at(0).faelligMs.value_or(0), zuerst);

  modell->ruft("aufgaben.speichern", {{"kennung", kennung}, {"faelligMs", zuerst}});
  modell->sagt("Wie vorher.");
  EXPECT_EQ(auftrag("Ach nein, wieder wie vorher"), "");
  const std::string verlauf =
      Json::parse(modell->gefragt.at(modell->gefragt.size() - 2).user).value()["verlauf"].write();
  EXPECT_THAT(verlauf, testing::AllOf(HasSubstr(", davor {"), HasSubstr(std::to_string(zuerst)),
                                      HasSubstr("20.01.2031")));
  EXPECT_EQ(aufgaben().at(0).faelligMs, zuerst);

  // What was emptied is a change like any other.
  modell->ruft("aufgaben.speichern", {{"kennung", kennung}, {"leeren", Json::list({"faelligMs"})}});
  modell->sagt("Ohne Frist.");
  EXPECT_EQ(auftrag("Die Frist kann weg"), "");
  const Json argumente = Json::parse(letzte("aktion")).value()["argumente"];
  ASSERT_NE(argumente.find("faelligMs"), nullptr) << argumente.write();
  EXPECT_TRUE(argumente["faelligMs"].is_null());
  EXPECT_EQ(argumente["_vemraBisher"]["faelligMs"], Json(zuerst));
}

template <class Anbieter>
struct Zurueckgeholt : AssistentBei<Anbieter> {
  void abgleichen() {
    EXPECT_TRUE(bald([&] { return OK(tamrek_app::postausgang(this->leser())).empty(); }));
    OK(sync_now(this->api, now_ms()));
  }
};
TYPED_TEST_SUITE(Zurueckgeholt, tamrek_app::AlleAnbieter, tamrek_app::Namen);

// Titles repeat, and filing gives each mail another id.
TYPED_TEST(Zurueckgeholt, EveryMailComesBackByItsLineInTheRecord) {
  constexpr size_t viele = 10;
  const std::string ablage = OK(this->postfach().ordner_anlegen("Ablage", {})).id;
  for (size_t i = 0; i < viele; ++i)
    this->modell->ruft("mail.verschieben",
                       {{"kennung", this->mail("eva@hafen.example", "Motor", "Heiß.")}, {"ordner", ablage}});
  const size_t sonst = this->box.count("inbox") - viele;
  this->modell->sagt("Alle abgelegt.");
  EXPECT_EQ(this->auftrag("Leg sie ab"), "");
  this->abgleichen();
  EXPECT_EQ(this->box.count("inbox"), sonst);

  for (size_t i = 0; i < viele; ++i)
    this->modell->liest([i](const Json& anfrage) {
      EXPECT_FALSE(anfrage["verlauf"].write().contains("bezug")) << "a part of them looks like all";
      const std::string zeile = anfrage["verlauf"].at(i + 1)["text"].text_or();  // below his order
      const size_t kennung = zeile.find("Kennung ") + 8, davor = zeile.find(", davor ");
      return Drehbuch::schritt(
          "", "mail.verschieben",
          Json::object({{"kennung", zeile.substr(kennung, davor - kennung)},
                        {"ordner", Json::parse(zeile.substr(davor + 8)).value()["ordner"]}}));
    });
  this->modell->sagt("Alle sind zurück.");
  EXPECT_EQ(this->auftrag("Hol sie alle wieder zurück"), "");
  this->abgleichen();
  EXPECT_EQ(this->box.count("inbox"), sonst + viele) << this->aktionen();
}

// Only appointments remind.
TEST_F(Protokoll, AReminderBecomesAnAppointment) {
  constexpr int64_t tag = 86'400'000;
  const int64_t um_drei = (now_ms() / tag + 1) * tag + 14 * 3'600'000;
  modell->ruft("aufgaben.speichern", {{"titel", "Weidner anrufen"}, {"faelligMs", um_drei}});
  modell->ruft("kalender.erinnern", {{"titel", "Anruf bei Weidner"}, {"beginnMs", um_drei}});
  modell->sagt("Ich erinnere dich.");
  EXPECT_EQ(auftrag("Erinner mich um 15 Uhr an den Anruf bei Weidner"), "");
  EXPECT_EQ(gezeigt(), "+ kalender.erinnern „Anruf bei Weidner“");
  EXPECT_EQ(ergebnis()["erinnerung"], Json("zum Beginn")) << ergebnis().write();
  EXPECT_EQ(aufgaben().size(), 0u);
}

}  // namespace
}  // namespace tamrek::mitarbeiter
