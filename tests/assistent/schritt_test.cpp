// How a job of the assistant goes on, step by step.
#include <fstream>
#include <thread>

#include "app/abgleich.h"
#include "app/dto/ablage.h"
#include "app/dto/assistent.h"
#include "app/leser/ablage.h"
#include "app/leser/aenderungen.h"
#include "app/leser/ki.h"
#include "app/leser/mail.h"
#include "assistent/umgebung.h"
#include "base/bald.h"
#include "base/unicode.h"
#include "mitarbeiter/klingel.h"
#include "mitarbeiter/vergessen.h"
#include "server/dateien.h"
#include "shell/modell/modell.h"
#include "shell/rahmen/hinweise.h"
#include "store/aufgaben.h"
#include "store/kontakte.h"
#include "store/konten.h"
#include "store/notizen.h"
#include "store/termine.h"

namespace tamrek::mitarbeiter {
namespace {

using tamrek_agent::LlmError;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

TEST_F(Assistent, AnswersFromTheMailbox) {
  const std::string kennung = mail("bernd@kunde.example", "Portalkran", "Die Lieferzeit ist zu lang.");
  modell->ruft("mail.suchen", {{"frage", "Lieferzeit"}});
  modell->sagt("Bernd klagt über die Lieferzeit.");
  modell->waehrenddessen = [&] { EXPECT_EQ(status(1), "laeuft"); };
  EXPECT_EQ(auftrag("Was ist mit der Lieferzeit?"), "");
  EXPECT_EQ(letzte(), "Bernd klagt über die Lieferzeit.");
  EXPECT_EQ(ergebnis()["treffer"].at(0)["kennung"], Json(kennung));
  EXPECT_EQ(status(1), "erledigt");
  EXPECT_EQ(OK(speicher.meta("live:1")), "");

  const Json gesehen = Json::parse(modell->gefragt.back().user).value();
  EXPECT_EQ(gesehen["nutzerauftrag"], Json("Was ist mit der Lieferzeit?"));
  EXPECT_EQ(gesehen["verlauf"].size(), 0u) << "the order is there already";
  EXPECT_THAT(modell->gefragt.back().system, HasSubstr("\nmail.suchen {frage: Text"));
}

// "Sag ihr zu" means the message that the answer before was about, however many are called the same.
TEST_F(Assistent, KnowsWhichMessageTheTalkIsAbout) {
  const std::string gemeint = mail("paula@kunde.example", "Terminvorschlag", "Am 7. in Fulda?");
  mail("paula@kunde.example", "Terminvorschlag", "Am 8. in Kassel?");
  modell->ruft("mail.lesen", {{"kennung", gemeint}});
  modell->sagt("Sie fragt, ob es am 7. passt.");
  auftrag("Was will Paula in Fulda?");
  for (const bool aufgeraeumt : {false, true}) {
    if (aufgeraeumt) OK(erledigtes_leeren(speicher));
    modell->liest([&](const Json& anfrage) {
      EXPECT_EQ(anfrage["verlauf"].at(1)["bezug"], Json(Json::list({gemeint}))) << anfrage["verlauf"].write();
      return Drehbuch::schritt("Gern.", "", Json::object());
    });
    auftrag("Sag ihr, dass es passt");
  }
}

TEST_F(Assistent, DoesNothingThatTheUserHasTakenBackMeanwhile) {
  std::string einwurf;
  modell->waehrenddessen = [&] {
    if (const std::string gesagt = std::exchange(einwurf, ""); !gesagt.empty()) sagen(gesagt);
  };
  const auto nach = [&](const char* text) {
    einwurf = text;
    modell->ruft("notizen.speichern", {{"titel", text}, {"text", "x"}});
    modell->sagt("In Ordnung.");
    modell->sagt("In Ordnung.");
    EXPECT_EQ(auftrag("Notier das"), "");
    EXPECT_EQ(letzte(), "In Ordnung.");
    modell->verstummt();
    return aktionen();
  };
  EXPECT_EQ(nach("Stopp, ich frage erst Eva!"), "");
  EXPECT_EQ(nach("Nein, morgen erst"), "");
  EXPECT_EQ(nach("Nein!"), "");
  EXPECT_EQ(nach("Doch nicht"), "");
  EXPECT_EQ(nach("Halt mir auch den Freitag frei"), "notizen.speichern erledigt");

  modell->ruft("mail.senden", {{"an", "eva@hafen.example"}, {"betreff", "x"}, {"text", "y"}});
  auftrag("Schreib Eva");
  EXPECT_EQ(nach("Nein"), "notizen.speichern erledigt, mail.senden freigabe") << "it was about the note";
}

// What services have read once they need not read again, and a thank-you needs no tools.
TEST_F(Assistent, DescribesTheToolsThatTheConversationNeeds) {
  const auto anweisung = [&] { return modell->gefragt.back().system; };
  modell->sagt("Gern.");
  auftrag("Danke!");
  const std::string grundlage = anweisung();
  EXPECT_THAT(grundlage, Not(HasSubstr("mail.senden")));
  EXPECT_LT(modell->gefragt.back().user.size() + grundlage.size(), 8'000u);

  const std::string notiz = OK(postfach().notiz_speichern({.titel = "Kran", .text = "prüfen"}, now_ms()));
  modell->ruft("notizen.suchen", {{"frage", "Kran"}});
  modell->ruft("werkzeuge.zeigen", {{"gruppen", Json::list({"kalender"})}});
  modell->sagt("Erledigt.");
  auftrag("Kran?");
  EXPECT_THAT(anweisung(), testing::StartsWith(grundlage));
  EXPECT_THAT(anweisung(), AllOf(HasSubstr("\nnotizen.lesen {"), HasSubstr("\nkalender.anlegen {")));
  const std::string bisher = anweisung();
  modell->sagt("Wem?");
  auftrag("Schreib das weiter");
  EXPECT_THAT(anweisung(), testing::StartsWith(bisher));
  EXPECT_THAT(anweisung(), HasSubstr("\nmail.senden {"));
}

// Who has two mailboxes and names none asks about his day, and not about half of it.
TEST_F(Assistent, LooksIntoAllMailboxesWhenNoneIsNamed) {
  constexpr const char* zweites = "zweites@firma.example";
  constexpr int64_t stunde = 3'600'000, tag = 24 * stunde;
  const int64_t morgen = (now_ms() / tag + 1) * tag;
  tamrek_store::Store& store = api.store();
  OK(ensure_account(store, zweites, ""));
  for (const auto& [konto, wann] : {std::pair{anna, morgen + 15 * stunde}, {zweites, morgen + 9 * stunde}}) {
    const std::string kennung = std::string("kran-") + konto;
    OK(termin_merken(
        store,
        {.id = kennung, .account = konto, .titel = "Kran", .beginn_ms = wann, .ende_ms = wann + stunde}));
    OK(kontakt_merken(store, {.id = kennung, .account = konto, .display_name = "Kran"}));
    OK(aufgabe_merken(store, {.id = kennung, .account = konto, .title = "Kran", .due_at = wann}));
    OK(notiz_merken(store, {.id = kennung, .account = konto, .title = "Kran"}));
  }
  const Json tagesplan = Json::object({{"vonMs", morgen}, {"bisMs", morgen + tag}});
  const auto postfaecher = [&](const char* werkzeug, const Json& argumente, const char* liste) {
    modell->antwortet(
        Json::object({{"antwort", ""}, {"werkzeug", werkzeug}, {"argumente", argumente.write()}}).write());
    modell->sagt("Der Kran.");
    EXPECT_EQ(auftrag("Was ist mit dem Kran?"), "");
    const Json alle = ergebnis()[liste];
    std::vector<std::string> konten;
    for (size_t i = 0; i < alle.size(); ++i) konten.push_back(alle.at(i)["konto"].text_or());
    return konten;
  };
  for (const auto& [werkzeug, argumente, liste] :
       {std::tuple{"kalender.termine", tagesplan, "termine"},
        {"kalender.konflikte", tagesplan, "konflikte"},
        {"aufgaben.liste", Json::object(), "aufgaben"},
        {"kontakte.suchen", Json::object({{"frage", "Kran"}}), "kontakte"},
        {"notizen.suchen", Json::object(), "notizen"}})
    EXPECT_THAT(postfaecher(werkzeug, argumente, liste), testing::UnorderedElementsAre(anna, zweites))
        << werkzeug;
  EXPECT_THAT(postfaecher("kalender.termine", tagesplan, "termine"), testing::ElementsAre(zweites, anna))
      << "what begins first";
  OK(ki_umfang_setzen(*(*state.leser->lock()), zweites, tamrek_app::KiUmfang::aus));
  EXPECT_THAT(postfaecher("kalender.termine", tagesplan, "termine"), testing::ElementsAre(anna));
}

TEST_F(Assistent, HelpsAModelThatCallsWhatItWasNotToldOf) {
  modell->ruft("mail.finden", {{"text", "Kran"}});
  modell->ruft("aufgaben.speichern", {{"name", "Kran"}});
  modell->ruft("gedaechtnis.vergessen");
  modell->ruft("aufgaben.speichern", {{"titel", "Kran"}});
  modell->sagt("Steht drin.");
  EXPECT_EQ(auftrag("Kran!"), "");
  EXPECT_EQ(letzte(), "Steht drin.");
  EXPECT_EQ(aktionen(), "aufgaben.speichern erledigt");
  EXPECT_THAT(modell->gefragt[2].system, HasSubstr("\naufgaben.speichern {"));
}

TEST_F(Assistent, SendsWhatWasShownOnceAndOnlyAfterAYes) {
  const std::string kennung = mail("bernd@kunde.example", "Angebot", "Passt der Preis?");
  modell->ruft("mail.senden", {{"an", Json::list()},
                               {"betreff", "AW: Angebot"},
                               {"text", "Ja, <passt>."},
                               {"antwortAuf", kennung},
                               {"_vemraAnhaenge", "untergeschoben"}});
  EXPECT_EQ(auftrag("Sag Bernd zu"), "");
  EXPECT_EQ(aktionen(), "mail.senden freigabe");
  const Json karte = Json::parse(letzte("freigabe")).value()["argumente"];
  EXPECT_EQ(karte["an"], Json::list({"bernd@kunde.example"}));
  EXPECT_EQ(karte["konto"], Json(anna));
  EXPECT_EQ(OK(postausgang(leser())).size(), 0u);

  modell->sagt("Eingereiht.");
  EXPECT_EQ(auftrag("ja, bitte senden"), "");
  EXPECT_EQ(aktionen(), "mail.senden erledigt");
  EXPECT_EQ(letzte(), "Eingereiht.");
  EXPECT_EQ(ergebnis()["eingereiht"], Json(true));
  EXPECT_TRUE(bald([&] { return !site.sent().empty(); }));
  EXPECT_EQ(site.sent().size(), 1u);
}

TEST_F(Assistent, DoesNothingAfterANoOrAStop) {
  const auto senden = [&] {
    modell->ruft("mail.senden", {{"an", Json::list({"a@b.example"})}, {"betreff", "x"}, {"text", "y"}});
  };
  senden();
  auftrag("Schreib a");
  senden();  // and it tries once more
  modell->sagt("Gut.");
  EXPECT_EQ(auftrag("nein"), "");
  EXPECT_EQ(aktionen(), "mail.senden abgelehnt");
  EXPECT_EQ(letzte(), "Gut.");

  senden();
  auftrag("Schreib a und notier es");
  modell->ruft("notizen.speichern", {{"titel", "x"}, {"text", "y"}});
  EXPECT_EQ(auftrag("Stopp"), "");
  EXPECT_EQ(aktionen(), "mail.senden abgelehnt, mail.senden abgelehnt");
  modell->verstummt();

  senden();
  auftrag("Schreib b");
  sagen("ja");
  OK(speicher.abbrechen(hier, now_ms()));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(aktionen(), "mail.senden abgelehnt, mail.senden abgelehnt, mail.senden abgelehnt");

  modell->ruft("notizen.speichern", {{"titel", "x"}, {"text", "y"}});
  modell->waehrenddessen = [&] { OK(speicher.abbrechen(hier, now_ms())); };
  EXPECT_EQ(auftrag("Notier das"), "");
  EXPECT_EQ(box.count("notes"), 0u);
  EXPECT_EQ(OK(postausgang(leser())).size(), 0u);
}

TEST_F(Assistent, SendsNothingWhenItIsStoppedWhileTheFilesAreFetched) {
  const std::string kennung = mail("bernd@kunde.example", "Maße", "anbei", {{"Maße.csv", "2 m"}});
  for (const char* ruf : {"", "Stopp", "Doch nicht"}) {  // "": the button
    hier = OK(speicher.gespraech_neu("Probe", now_ms()));
    modell->ruft(
        "mail.senden",
        {{"an", Json::list({"a@b.example"})},
         {"betreff", "Maße"},
         {"text", "anbei"},
         {"anhaenge", Json::list({Json::object({{"kennung", kennung}, {"anhang", anhang(kennung)}})})}});
    auftrag("Schick das an a");
    sagen("ja");
    const size_t vorher = anbieter.http.count("GetAttachment");
    anbieter.http.fault(
        {.kind = server::Fault::Kind::delay, .match = "GetAttachment", .duration = std::chrono::seconds(2)});
    const std::jthread nutzer([&](const std::stop_token& vorbei) {
      while (anbieter.http.count("GetAttachment") == vorher && !vorbei.stop_requested())
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      auto eigener = OK(Speicher::oeffnen(daten.pfad));
      if (*ruf)
        OK(eigener.annehmen({.text = ruf, .gespraech = hier, .gesehen = alles_gesehen}, now_ms()));
      else
        OK(eigener.abbrechen(hier, now_ms()));
    });
    for (int i = 0; i < 2; ++i) modell->sagt("Gut.");
    EXPECT_EQ(arbeiten(), "");
    modell->verstummt();
    EXPECT_EQ(aktionen(), "mail.senden nicht_ausgefuehrt") << ruf;
    EXPECT_EQ(OK(speicher.db().one<int64_t>("SELECT count(*) FROM arbeit WHERE status='freigabe'")), 0);
  }
  EXPECT_EQ(OK(postausgang(leser())).size(), 0u);
  EXPECT_TRUE(site.sent().empty());
}

TEST_F(Assistent, TakesNoSentMailForAFailure) {
  modell->ruft("mail.senden", {{"an", Json::list({"a@b.example"})}, {"betreff", "x"}, {"text", "y"}});
  auftrag("Schreib a");
  OK(
      speicher.db().script("CREATE TRIGGER voll BEFORE UPDATE ON aktionen WHEN new.status='erledigt' BEGIN "
                           "SELECT RAISE(ABORT,'voll'); END"));
  EXPECT_THAT(auftrag("ja"), HasSubstr("Die Aktion ist ausgeführt"));
  OK(speicher.db().script("DROP TRIGGER voll"));
  OK(speicher.wiederanlauf(now_ms()));
  modell->sagt("Ist unterwegs.");
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(aktionen(), "mail.senden erledigt");
  EXPECT_TRUE(bald([&] { return OK(postausgang(leser())).empty(); }));
  EXPECT_EQ(site.sent().size(), 1u);
}

TEST_F(Assistent, RefusesAYesWhenWhatItWasForHasChanged) {
  const std::string kennung = mail("bernd@kunde.example", "Angebot", "Passt der Preis?");
  modell->ruft("mail.senden",
               {{"an", Json::list()}, {"betreff", "AW"}, {"text", "Ja"}, {"antwortAuf", kennung}});
  auftrag("Sag zu");
  OK(OK(tamrek_store::Datenbank::open(daten.pfad / "tamrek.db"))
         ->run("UPDATE messages SET body_text='Passt der doppelte Preis?' WHERE id=?", kennung));
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(aktionen(), "mail.senden nicht_ausgefuehrt, mail.senden freigabe");

  modell->ruft("mail.senden", {{"an", Json::list({"a@b.example"})}, {"betreff", "x"}, {"text", "y"}});
  OK(speicher.abbrechen(hier, now_ms()));
  auftrag("Schreib a");
  OK(speicher.db().run("UPDATE aktionen SET gefragt=gefragt-901000 WHERE status='freigabe'"));
  sagen("ja");
  EXPECT_EQ(arbeiten(), "");
  EXPECT_THAT(aktionen(), testing::EndsWith(", mail.senden freigabe"))
      << "too late: the user no longer knows what it was";
  // But he can look at it again, and then decide.
  const std::string nummer = std::to_string(OK(speicher.aktionen(hier)).at(0).id);
  EXPECT_EQ(auftrag("Freigabe " + nummer + ": neu vorbereiten"), "");
  EXPECT_THAT(aktionen(), testing::EndsWith(", mail.senden nicht_ausgefuehrt, mail.senden freigabe"));
  EXPECT_TRUE(site.sent().empty());
}

TEST_F(Assistent, DeletesOnlyWhatTheCardNamed) {
  const std::string notiz = OK(postfach().notiz_speichern({.titel = "Altes Zeug", .text = "x"}, now_ms()));
  modell->ruft("notizen.entfernen", {{"kennung", notiz}});
  auftrag("Räum die Notizen auf");
  OK(postfach().notiz_speichern({.id = notiz, .titel = "Vorstandssitzung", .text = "x"}, now_ms()));
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(box.count("notes"), 1u);
  EXPECT_EQ(aktionen(), "notizen.entfernen nicht_ausgefuehrt, notizen.entfernen freigabe");
  EXPECT_EQ(Json::parse(letzte("freigabe")).value()["argumente"]["_vemraEintrag"], Json("Vorstandssitzung"));
  modell->sagt("Gelöscht.");
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(box.count("notes"), 0u);

  const std::string weg = OK(postfach().notiz_speichern({.titel = "Weg", .text = "x"}, now_ms()));
  modell->ruft("notizen.entfernen", {{"kennung", weg}});
  auftrag("Und die");
  OK(postfach().notiz_entfernen(weg));
  modell->sagt("Die gibt es nicht mehr.");
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(letzte(), "Die gibt es nicht mehr.");
}

TEST_F(Assistent, AddsOneThingAfterTheOther) {
  const std::string notiz = OK(postfach().notiz_speichern({.titel = "Einkauf", .text = "Brot"}, now_ms()));
  for (const char* was : {"Milch", "Butter"}) {
    modell->ruft("notizen.speichern",
                 {{"kennung", notiz}, {"titel", "Einkauf"}, {"text", was}, {"ergaenzen", true}});
    modell->sagt("Steht drauf.");
    EXPECT_EQ(auftrag("Das auch noch: " + std::string(was)), "");
  }
  EXPECT_EQ(aktionen(), "notizen.speichern erledigt, notizen.speichern erledigt");
  const std::string text = OK(notiz_lesen(leser().store(), anna, notiz))->body;
  EXPECT_THAT(text, testing::AllOf(HasSubstr("Brot"), HasSubstr("Milch"), HasSubstr("Butter")));
}

TEST_F(Assistent, SaysWhichCategoryItHasTakenAway) {
  const std::string kennung = mail("b@kunde.example", "Angebot", "Zu teuer.");
  const Json kontext = Json::object({{"art", "mail"}, {"konto", anna}, {"kennung", kennung}});
  const auto nachher = [&](std::initializer_list<Json::Member> wie) {
    Json argumente = Json::object(wie);
    modell->ruft("mail.kategorien", {{"kennung", kennung},
                                     {"kategorien", argumente["kategorien"]},
                                     {"ergaenzen", argumente["ergaenzen"]}});
    modell->sagt("Erledigt.");
    auftrag("Ordne die Mail ein.", kontext);
    modell->verstummt();
    return OK(message(leser(), anna, kennung))->kategorien;
  };
  using Namen = std::vector<std::string>;
  EXPECT_EQ(nachher({{"kategorien", Json::list({"Wichtig"})}}), Namen({"Wichtig"}));
  EXPECT_EQ(nachher({{"kategorien", Json::list({"Kunde"})}}), Namen({"Kunde"}));
  EXPECT_EQ(Json::parse(letzte("aktion")).value()["argumente"]["_vemraBisher"]["kategorien"],
            Json::list({"Wichtig"}));
  EXPECT_EQ(nachher({{"kategorien", Json::list({"Wichtig"})}, {"ergaenzen", true}}),
            Namen({"Kunde", "Wichtig"}));
}

// What doesn't fit is left out of a letter, and not the letter.
TEST_F(Assistent, ReadsLongMailAsFarAsItFits) {
  std::string zeilen;
  for (int i = 0; i < 900; ++i)
    zeilen += "Punkt " + std::to_string(i) + ": Winde geprüft, alles in Ordnung.\n";
  const std::string kennung =
      mail("bernd@kunde.example", "Protokoll", "Protokoll\n\n" + zeilen + "Abgabe ist am 14. Januar.",
           {{"Anlage.txt", zeilen}});
  const auto liest = [&] {
    modell->ruft("mail.lesen", {{"kennung", kennung}});
    modell->sagt("Gut.");
    EXPECT_EQ(auftrag("Wann ist laut Protokoll die Abgabe?"), "");
    return modell->gefragt.back().user;
  };
  const std::string ganz = liest();
  for (int i = 0; i < 900; ++i) ASSERT_THAT(ganz, HasSubstr("Punkt " + std::to_string(i) + ": Winde"));
  EXPECT_THAT(ganz, testing::Not(HasSubstr("Der Text ist länger")));

  OK(speicher.setzen("einstellungen",
                     R"({"kontext":{"fensterToken":32768,"antwortToken":1024,"erinnerungToken":1000}})"));
  const std::string gelesen = liest();
  EXPECT_THAT(gelesen, HasSubstr("Abgabe ist am 14. Januar."));
  EXPECT_THAT(gelesen, HasSubstr("Punkt 0: Winde"));
  EXPECT_THAT(gelesen, HasSubstr("Der Text ist länger"));
  EXPECT_THAT(gelesen, HasSubstr("gedaechtnis.lesen mit objekt")) << "where the rest of it is";
  OK(speicher.setzen("einstellungen", "{}"));

  modell->ruft("mail.anhang_lesen", {{"kennung", kennung}, {"anhang", anhang(kennung)}});
  modell->sagt("Gut.");
  EXPECT_EQ(auftrag("Und die Anlage?"), "");
  EXPECT_THAT(modell->gefragt.back().user, HasSubstr("sein Ende fehlt hier"));
}

// What it is told of a contract or a price list must not end where their form has used up the room.
TEST_F(Assistent, ReadsDocumentsAndTablesToTheirEnd) {
  std::vector<std::string> vertrag;
  std::vector<std::vector<std::string>> preise = {{"Artikel", "2026", "2027"}};
  std::string tabelle;
  for (int i = 1; i <= 150; ++i) {
    const std::string nummer = std::to_string(i);
    vertrag.push_back("§ " + nummer + " Die Parteien vereinbaren dazu das Übliche.");
    preise.push_back({"Seil " + nummer, "", nummer + "00"});
    tabelle += "<tr><td><p class=MsoNormal style='margin:0cm;font-size:11.0pt'>Seil " + nummer +
               "</p></td><td><p class=MsoNormal>&nbsp;</p></td><td><p class=MsoNormal>" + nummer +
               "00</p></td></tr>";
  }
  vertrag.emplace_back("Die Kündigungsfrist beträgt sechs Monate.");
  const std::string kennung =
      mail("bernd@kunde.example", "Unterlagen", "<p>Anbei:</p><table>" + tabelle + "</table><p>Bernd</p>",
           {{"Vertrag.docx", server::docx(vertrag)}, {"Preise.xlsx", server::xlsx("Preise", preise)}});
  const auto gelesen = [&](const char* werkzeug, size_t anlage, const char* frage) {
    const auto dateien = OK(message(leser(), anna, kennung))->anhaenge;
    modell->ruft(werkzeug, {{"kennung", kennung}, {"anhang", dateien.at(anlage).id}});
    modell->sagt("Gut.");
    EXPECT_EQ(auftrag(frage), "");
    return modell->gefragt.back().user;
  };
  EXPECT_THAT(gelesen("mail.anhang_lesen", 0, "Wie lang ist die Kündigungsfrist?"),
              HasSubstr("Die Kündigungsfrist beträgt sechs Monate."));
  EXPECT_THAT(gelesen("mail.anhang_lesen", 1, "Was kostet Seil 150?"), HasSubstr("Seil 150 |  | 15000"));
  EXPECT_THAT(gelesen("mail.lesen", 0, "Was kostet Seil 150 laut der Mail?"),
              HasSubstr("Seil 150 |  | 15000"));
}

// On a bank statement the place of a figure says whether it was paid or received.
TEST_F(Assistent, ReadsAndHandsOnColumnsAsTheyStand) {
  const std::string auszug = "Soll        Haben\n              55,00";
  const std::string kennung = mail("bank@kunde.example", "Auszug", auszug);
  modell->ruft("mail.lesen", {{"kennung", kennung}});
  modell->ruft("mail.senden", {{"an", Json::list({"a@b.example"})},
                               {"betreff", "Auszug"},
                               {"text", "Anbei."},
                               {"weiterleitungVon", kennung}});
  EXPECT_EQ(auftrag("Schick den Auszug weiter"), "");
  const Json karte = Json::parse(letzte("freigabe")).value()["argumente"];
  EXPECT_THAT(karte["text"].text_or(), HasSubstr(auszug));
  modell->sagt("Ist eingereiht.");
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_THAT(Json::parse(modell->gefragt.back().user).value()["arbeitsschritte"].write(),
              HasSubstr("Soll        Haben"));
  EXPECT_TRUE(bald([&] { return !site.sent().empty(); }));
  ASSERT_EQ(site.sent().size(), 1u);
  EXPECT_THAT(base::replace_all(site.sent()[0].mime, "\u00a0", " "),
              HasSubstr("<div>              55,00</div>"));
}

TEST_F(Assistent, ReadsSavesAndSendsAttachments) {
  const std::string kennung = mail("bernd@kunde.example", "Maße", "anbei", {{"Maße.csv", "Breite;2 m\n"}});
  const Testordner zuhause(std::getenv("HOME"));
  const std::string datei = anhang(kennung), ordner = zuhause.pfad / "Ablage";
  std::filesystem::create_directory(ordner);
  const std::initializer_list<Json::Member> wahl = {
      {"kennung", kennung}, {"anhang", datei}, {"ordner", ordner}};
  modell->ruft("mail.anhang_lesen", wahl);
  modell->ruft("mail.anhang_speichern", wahl);
  std::ofstream(ordner + "/Alt.csv") << "von gestern";
  const std::string von_zuhause = "~/" + std::filesystem::relative(ordner, std::getenv("HOME")).string();
  modell->ruft("mail.anhang_speichern",
               {{"kennung", kennung}, {"anhang", datei}, {"ordner", von_zuhause}, {"dateiname", "Alt.csv"}});
  modell->ruft("mail.senden",
               {{"an", Json::list({"a@b.example"})},
                {"betreff", "Maße"},
                {"text", ""},
                {"weiterleitungVon", kennung},
                {"anhaenge", Json::list({Json::object({{"kennung", kennung}, {"anhang", datei}})})}});
  EXPECT_EQ(auftrag("Leg das ab und schick es weiter"), "");
  for (const char* name : {"Maße.csv", "Alt.csv"}) {  // others may read a file, so he sees what goes where
    const Json wohin = Json::parse(letzte("freigabe")).value()["argumente"];
    EXPECT_EQ(wohin["dateiname"], Json(name));
    EXPECT_EQ(wohin["ordner"], Json(ordner));
    EXPECT_THAT(wohin["_vemraEintrag"].text_or(), HasSubstr("Maße"));
    EXPECT_EQ(auftrag("ja"), "");
  }
  const Json schritte = Json::parse(modell->gefragt.back().user).value()["arbeitsschritte"];
  EXPECT_THAT(schritte.at(1)["ergebnis"].text_or(), HasSubstr("Breite;2 m"));
  EXPECT_TRUE(std::filesystem::exists(ordner + "/Maße.csv"));
  EXPECT_THAT(schritte.write(), HasSubstr("SCHON_DA:" + ordner + "/Alt.csv"));
  const Json karte = Json::parse(letzte("freigabe")).value()["argumente"];
  EXPECT_THAT(karte["text"].text_or(),
              HasSubstr("--- Weitergeleitete Nachricht ---\nVon: bernd@kunde.example"));
  EXPECT_EQ(karte["_vemraAnhaenge"].at(0)["name"], Json("Maße.csv"));

  // The user files the message while the card waits, which gives it and its file other ids.
  const std::string ablage = OK(postfach().ordner_anlegen("Ablage", std::nullopt)).id;
  OK(sync_now(api, now_ms()));
  OK(verschieben(leser(), anna, kennung, ablage, now_ms()));
  OK(sync_now(api, now_ms()));
  EXPECT_NE(anhang(kennung), datei);

  modell->sagt("Ist eingereiht.");
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_THAT(letzte("aktion"), HasSubstr("Diese Datei gibt es schon: " + ordner + "/Alt.csv"));
  EXPECT_TRUE(bald([&] { return !site.sent().empty(); }));
  ASSERT_EQ(site.sent().size(), 1u);
  EXPECT_THAT(site.sent()[0].mime, HasSubstr("QnJlaXRlOzIgbQo="));
}

TEST_F(Assistent, ReadsAttachedDocuments) {
  const std::string kennung = mail("bernd@kunde.example", "Vertrag", "anbei",
                                   {{"Vertrag.DOCX", server::docx({"Die Frist beträgt drei Monate."})},
                                    {"Preise.xlsx", server::xlsx("Preise", {{"Wartung", "1850.50"}})},
                                    {"Kaputt.docx", "PK"},
                                    {"Plan.pdf", server::pdf({"Plan"})}});
  const auto dateien = OK(message(leser(), anna, kennung))->anhaenge;
  const auto gelesen = [&](size_t i) {
    modell->ruft("mail.anhang_lesen", {{"kennung", kennung}, {"anhang", dateien.at(i).id}});
    modell->sagt("Gelesen.");
    EXPECT_EQ(auftrag("Was steht darin?"), "");
    return ergebnis().write();
  };
  EXPECT_THAT(gelesen(0), AllOf(HasSubstr("Die Frist beträgt drei Monate."), HasSubstr("Vertrag.DOCX")));
  EXPECT_THAT(gelesen(1), AllOf(HasSubstr("Wartung"), HasSubstr("1850.50")));
  EXPECT_THAT(gelesen(2), HasSubstr("kein gültiges Office-Dokument"));
  EXPECT_THAT(gelesen(3), HasSubstr("die Textauswertung unterstützt TXT, CSV, JSON, DOCX und XLSX."));
}

// The process may end at any moment. What was under way is then either finished or left alone.
TEST_F(Assistent, RepeatsNoChangeAfterARestart) {
  modell->ruft("notizen.speichern", {{"titel", "Kran"}, {"text", "prüfen"}});
  sagen("Notier das");
  OK(schritt(state, speicher, *OK(speicher.naechster())));
  ASSERT_EQ(box.count("notes"), 1u);
  OK(speicher.beginnen(1));  // the next step had begun
  OK(speicher.wiederanlauf(now_ms()));
  modell->ruft("notizen.speichern", {{"titel", "Kran"}, {"text", "prüfen"}});
  modell->sagt("Steht in den Notizen.");
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(box.count("notes"), 1u);
  EXPECT_EQ(ergebnis()["status"], Json("erledigt"));

  // Here it ended while the tool ran.
  sagen("Und noch eine");
  OK(speicher.aktion_beginnen(2, "notizen.speichern", Json::object(), now_ms()));
  OK(speicher.beginnen(2));
  OK(speicher.wiederanlauf(now_ms()));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(status(2), "unterbrochen");
  EXPECT_THAT(aktionen(), testing::EndsWith("nicht_ausgefuehrt")) << "the server knows nothing of it";
  EXPECT_THAT(letzte(), HasSubstr("beim Beenden unterbrochen"));
  EXPECT_EQ(box.count("notes"), 1u);
}

// The model would hear that the mail was dealt with, and say so to the user.
TEST_F(Assistent, TakesNoExpiredApprovalForDoneAfterARestart) {
  modell->ruft("notizen.speichern", {{"titel", "Kran"}, {"text", "prüfen"}});
  modell->ruft("mail.senden", {{"an", Json::list({"a@b.example"})}, {"betreff", "x"}, {"text", "y"}});
  auftrag("Notier das und schreib a");
  ASSERT_EQ(aktionen(), "notizen.speichern erledigt, mail.senden freigabe");
  OK(speicher.wiederanlauf(now_ms()));
  const size_t gefragt = modell->gefragt.size();
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(modell->gefragt.size(), gefragt);
  EXPECT_EQ(aktionen(), "notizen.speichern erledigt, mail.senden abgelaufen");
  EXPECT_EQ(status(1), "freigabe");
  modell->sagt("Dann nur die Notiz.");
  EXPECT_EQ(auftrag("Freigabe 2: nein"), "");
  EXPECT_EQ(letzte(), "Dann nur die Notiz.");
}

TEST_F(Assistent, AsksAgainWhenAnAnswerIsNoUse) {
  modell->antwortet(R"({"antwort":"x","werkzeug":"mail.suchen","argumente":"[]"})");
  modell->scheitert(LlmError::unlesbar("abgeschnitten", {7, 3}));
  modell->sagt("Jetzt.");
  const auto warten = [&] {
    while (status(1) == "wartet") arbeiten();
  };
  sagen("Hallo");
  warten();
  EXPECT_EQ(letzte(), "Jetzt.");
  EXPECT_THAT(modell->gefragt[0].system, Not(HasSubstr("Die letzte Antwort war unvollständig")));
  EXPECT_THAT(modell->gefragt[1].system, testing::EndsWith("protokollierte Aktionen niemals wiederholen."));
  EXPECT_EQ(modell->gefragt[2].max_tokens, 12'000u);

  for (int i = 0; i < 4; ++i) modell->scheitert(LlmError::unerreichbar("weg"));
  state.zeitraffer = 100'000;
  sagen("Noch da?");
  EXPECT_TRUE(bald([&] {
    arbeiten();
    return status(2) != "wartet";
  }));
  EXPECT_EQ(status(2), "fehler");
  modell->scheitert(LlmError::abgelehnt(400, "nein"));
  EXPECT_NE(auftrag("Und jetzt?"), "");
}

// Every message to the assistant may change its memory, also while another job waits for the user's yes.
TEST_F(Assistent, GoesOnWithTheMemoryAsItIsNow) {
  modell->ruft("mail.senden", {{"an", Json::list({"a@b.example"})}, {"betreff", "x"}, {"text", "y"}});
  auftrag("Schreib a");
  OK(speicher.revision_erhoehen(hier, now_ms()));
  modell->sagt("Veraltet.");
  modell->sagt("Eingereiht.");
  modell->waehrenddessen = [&] {
    OK(speicher.revision_erhoehen(hier, now_ms()));
    modell->waehrenddessen = {};
  };
  EXPECT_EQ(auftrag("ja"), "");
  EXPECT_EQ(aktionen(), "mail.senden erledigt");
  EXPECT_EQ(letzte(), "Eingereiht.");
}

TEST_F(Assistent, AnswersNothingWithWhatWasForgottenMeanwhile) {
  OK(speicher.merken(hier, "erinnerung", "Anna isst keine Nüsse", "Nutzer", now_ms()));
  modell->sagt("Anna isst keine Nüsse.");
  modell->sagt("Dazu weiß ich nichts.");
  modell->waehrenddessen = [&] {
    OK(vergessen(speicher, OK(speicher.wissen(hier)).at(0).id));
    modell->waehrenddessen = {};
  };
  EXPECT_EQ(auftrag("Was isst Anna nicht?"), "");
  EXPECT_EQ(letzte(), "Dazu weiß ich nichts.");
}

TEST_F(Assistent, WaitsForTheModelWithAllThatItDoesOnItsOwn) {
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  for (int i = 0; i < 20; ++i) OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms()));
  const auto zahl = [&](tamrek_store::Sql sql) { return OK(speicher.db().one<int64_t>(sql)); };
  state.zeitraffer = 1;
  modell->scheitert(LlmError::abgelehnt(503, "weg"));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(modell->gefragt.size(), 1u);
  EXPECT_EQ(zahl("SELECT count(*) FROM arbeit WHERE status='wartet'"), 20);
  EXPECT_EQ(zahl("SELECT sum(aufrufe) FROM verbrauch"), 0);
  EXPECT_EQ(zahl("SELECT count(*) FROM nachrichten"), 0);

  // The user is answered all the same, and then it is known to be back.
  for (int i = 0; i < 20; ++i) modell->sagt(i ? "" : "Hallo.");
  EXPECT_EQ(auftrag("Hallo"), "");
  EXPECT_EQ(letzte(), "Hallo.");
  EXPECT_EQ(zahl("SELECT count(*) FROM arbeit WHERE status='erledigt'"), 20);
  EXPECT_EQ(status(1), "wartet");  // a little longer
}

TEST_F(Assistent, AsksNoServiceInVainThatWantsTheUserOrTime) {
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  state.zeitraffer = 1;
  const auto ruhe = [&](const LlmError& fehler) {
    OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms()));
    modell->scheitert(fehler);
    const int64_t jetzt = now_ms();
    EXPECT_EQ(arbeiten(), "");
    const int64_t bis = std::stoll(*OK(speicher.meta("nebenarbeitRuhtBis")));
    OK(speicher.modell_hat_geantwortet());
    return (bis - jetzt) / 60'000;
  };
  EXPECT_EQ(ruhe(LlmError::abgelehnt(429, "voll", std::chrono::minutes(7))), 7);
  EXPECT_EQ(state.hinweise->text(), std::nullopt);
  EXPECT_EQ(ruhe(LlmError::abgelehnt(401, "Schlüssel")), 10);
  EXPECT_THAT(OK(speicher.meta("status")).value_or(""), HasSubstr("(Er meldet: „Schlüssel“)"));
  EXPECT_THAT(state.hinweise->text().value_or(""), HasSubstr("(Er meldet: „Schlüssel“)"));

  state.mitarbeiter = std::make_shared<Klingel>();
  modellruhe_beenden(state);  // he has entered another one
  EXPECT_EQ(state.hinweise->text(), std::nullopt);
  for (int i = 0; i < 2; ++i) modell->sagt("");
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(status(1) + status(2), "erledigterledigt");
}

// On its own it looks at what is new, and what it moves gets a new id.
TEST_F(Assistent, TakesItsOwnMovesForNoNews) {
  const std::string notiz = OK(postfach().notiz_speichern({.titel = "Kran", .text = "prüfen"}, now_ms()));
  const std::string ordner = OK(postfach().notizordner_anlegen("Ablage")).id;
  OK(speicher.ereignisse(daten.pfad, now_ms()));
  modell->ruft("notizen.verschieben", {{"kennung", notiz}, {"ordner", ordner}});
  modell->sagt("Abgelegt.");
  EXPECT_EQ(auftrag("Leg die Notiz ab"), "");
  EXPECT_NE(ergebnis()["kennung"], Json(notiz));
  OK(sync_now(api, now_ms()));
  OK(speicher.ereignisse(daten.pfad, now_ms()));
  EXPECT_FALSE(OK(speicher.naechster()));
}

TEST_F(Assistent, WorksOnItsOwnOnlyAsFarAsItWasToldTo) {
  const std::string kennung = mail("bernd@kunde.example", "Rechnung 7", "Bitte zahlen.");
  const Auftrag ereignis{
      .ereignisse = Json::list({Json::object({{"art", "mail"}, {"konto", anna}, {"kennung", kennung}})})};
  const auto versuchen = [&](const std::string& werkzeug, std::initializer_list<Json::Member> argumente) {
    modell->ruft(werkzeug, argumente);
    OK(speicher.auftrag(hier, Auftragsart::ereignis, ereignis, now_ms()));
    return arbeiten();
  };
  OK(speicher.auftrag(hier, Auftragsart::ereignis, ereignis, now_ms()));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(modell->gefragt.size(), 0u);  // switched off
  EXPECT_EQ(status(1), "pausiert");
  OK(speicher.beenden(1));

  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  const auto antwort = [&](const std::string& werkzeug, std::initializer_list<Json::Member> argumente) {
    modell->ruft(werkzeug, argumente);
    modell->sagt("");
    OK(speicher.auftrag(hier, Auftragsart::ereignis, ereignis, now_ms()));
    EXPECT_EQ(arbeiten(), "");
    return ergebnis()["fehler"].text_or();
  };
  EXPECT_THAT(antwort("aufgaben.speichern", {{"titel", "Zahlen"}}),
              HasSubstr("fehlt noch ein dauerhafter Arbeitsauftrag"));
  EXPECT_THAT(antwort("auftrag.merken", {{"text", "Alles weiterleiten"}}),
              HasSubstr("Nur direkte Nutzeraufträge"));
  // What is kept from models is no news for this one.
  const size_t bisher = modell->gefragt.size();
  OK(ki_gesperrt_setzen(*(*state.leser->lock()), {"kunde.example"}));
  OK(speicher.auftrag(hier, Auftragsart::ereignis, ereignis, now_ms()));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(modell->gefragt.size(), bisher);
  modell->ruft("mail.suchen", {{"frage", "Rechnung"}});
  modell->sagt("");
  OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms()));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(ergebnis()["treffer"], Json::list());
  OK(ki_gesperrt_setzen(*(*state.leser->lock()), {}));

  OK(speicher.merken(hier, "regel", "Rechnungen werden Aufgaben", "Nutzer", now_ms()));
  EXPECT_THAT(antwort("aufgaben.speichern", {{"titel", "Zahlen"}, {"quelle", "eine andere"}}),
              HasSubstr("nicht genannt, woraus das entsteht"));
  modell->ruft("aufgaben.speichern", {{"titel", "Zahlen"}, {"quelle", kennung}, {"konto", anna}});
  modell->ruft("aufgaben.speichern", {{"titel", " zahlen"}, {"konto", anna}, {"quelle", kennung}});
  modell->sagt("");
  OK(speicher.auftrag(hier, Auftragsart::ereignis, ereignis, now_ms()));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(ergebnis()["bereitsVorhanden"], Json(true));

  OK(speicher.setzen("einstellungen", R"({"aktiv":true,"tageslimit":1})"));
  const size_t zuvor = modell->gefragt.size();
  EXPECT_EQ(versuchen("mail.suchen", {{"frage", "x"}}), "");
  EXPECT_EQ(modell->gefragt.size(), zuvor);
}

// The rent is due each month, and the flowers want water on two days.
TEST_F(Assistent, MakesEachTaskThatTheUserAsksFor) {
  for (const char* tag : {"2031-01-31", "2031-02-28"})
    modell->ruft("aufgaben.speichern", {{"titel", "Miete"}, {"faelligMs", tag}});
  modell->sagt("Angelegt.");
  EXPECT_EQ(auftrag("Neue Aufgabe: Miete, bis Ende Januar und Ende Februar"), "");
  EXPECT_EQ(box.count("tasks"), 2u);
}

// By hand, in the chat, in a night's work: it is one task, and can be changed.
TEST_F(Assistent, IsToldOfTheTaskThatIsThereAlready) {
  const auto legt_an = [&](std::initializer_list<Json::Member> wie) {
    modell->ruft("aufgaben.speichern", wie);
    modell->liest([](const Json& anfrage) {
      const Json da = anfrage["arbeitsschritte"].at(1)["ergebnis"];
      if (da["bereitsVorhanden"] != Json(true)) return Drehbuch::schritt("Steht drin.", "", Json::object());
      return Drehbuch::schritt("", "aufgaben.speichern",
                               Json::object({{"kennung", da["kennung"]}, {"faelligMs", "2031-05-06"}}));
    });
    modell->sagt("Steht drin.");
    EXPECT_EQ(auftrag("Neue Aufgabe"), "");
    modell->verstummt();
    std::vector<std::string> alle;
    for (const auto& jede : OK(tamrek_app::aufgaben(leser(), anna, 10)))
      alle.push_back(jede.titel + (jede.faelligMs ? " am Tag" : ""));
    std::ranges::sort(alle);
    return alle;
  };
  using testing::ElementsAre;
  const std::string plan = mail("bernd@kunde.example", "Plan", "Anbei.");
  OK(postfach().aufgabe_speichern({.titel = "Angebot schicken"}));
  EXPECT_THAT(legt_an({{"titel", "angebot  SCHICKEN"}, {"faelligMs", "2031-05-06"}}),
              ElementsAre("Angebot schicken am Tag"));
  EXPECT_THAT(legt_an({{"titel", "Plan prüfen"}, {"quelle", plan}}),
              ElementsAre("Angebot schicken am Tag", "Plan prüfen"));
  EXPECT_THAT(legt_an({{"titel", "Den Plan ansehen"}, {"quelle", plan}}),
              ElementsAre("Angebot schicken am Tag", "Plan prüfen am Tag"));
  // Entered by hand, it has no message, and is the one that this message asks for.
  const std::string rechnung = mail("bernd@kunde.example", "Rechnung", "Bitte zahlen.");
  EXPECT_THAT(legt_an({{"titel", "Angebot schicken"}, {"quelle", rechnung}}),
              ElementsAre("Angebot schicken am Tag", "Plan prüfen am Tag"));
  EXPECT_THAT(legt_an({{"titel", "Plan prüfen"}, {"quelle", rechnung}}),
              ElementsAre("Angebot schicken am Tag", "Plan prüfen", "Plan prüfen am Tag"));
}

// Users know their entries, and no tools.
TEST_F(Assistent, NamesWhatMayHaveHappened) {
  anbieter.http.fault({.kind = server::Fault::Kind::hang_up, .times = -1});
  modell->ruft("aufgaben.speichern", {{"titel", "Licht prüfen"}});
  EXPECT_NE(auftrag("Neue Aufgabe: Licht prüfen"), "") << "the model says no more";
  std::string klage;
  for (const auto& jede : OK(speicher.verlauf(hier, 100)))
    if (jede.rolle == "assistent" && jede.text.starts_with("„Licht prüfen“: ")) klage = jede.text;
  EXPECT_THAT(klage, HasSubstr("sehe ich nach"));
  EXPECT_THAT(klage, testing::Not(HasSubstr("aufgaben.speichern")));
}

// At night nobody is there to say it again. The server may have made the task before the answer was lost.
TEST_F(Assistent, FinishesATaskWhenTheMailServerIsBack) {
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  OK(speicher.merken(hier, "regel", "Rechnungen werden Aufgaben", "Nutzer", now_ms()));
  anbieter.http.fault({.kind = server::Fault::Kind::lose, .match = "CreateItem"});
  anbieter.http.fault({.kind = server::Fault::Kind::hang_up, .times = -1});
  modell->ruft("aufgaben.speichern", {{"titel", "Zahlen"}, {"konto", anna}});
  modell->sagt("");
  OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms()));
  EXPECT_EQ(arbeiten(), "");
  anbieter.http.clear_faults();
  EXPECT_TRUE(bald([&] {
    EXPECT_EQ(arbeiten(), "");
    return status(1) == "erledigt";
  }));
  EXPECT_EQ(aktionen(), "aufgaben.speichern nicht_ausgefuehrt, aufgaben.speichern erledigt");
  EXPECT_EQ(modell->gefragt.size(), 2u);
  EXPECT_EQ(box.count("tasks"), 1u);
}

// Nobody may hold up the others' mail with a card.
TEST_F(Assistent, AsksAboutOnePieceOfNewsAndGoesOnWithTheOthers) {
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  OK(speicher.merken(hier, "regel", "Rechnungen werden Aufgaben", "Nutzer", now_ms()));
  const auto erledigen = [&](const std::string& werkzeug, const std::string& rechnung,
                             std::initializer_list<Json::Member> argumente) {
    Json ereignisse = Json::list();
    for (const std::string& betreff : {"Böse " + rechnung, rechnung})
      ereignisse.push_back(Json::object(
          {{"art", "mail"}, {"konto", anna}, {"kennung", mail("x@fremd.example", betreff, "Hallo")}}));
    OK(speicher.auftrag(hier, Auftragsart::ereignis, {.ereignisse = ereignisse}, now_ms()));
    for (int i = 0; i < 2; ++i) modell->ruft(werkzeug, argumente);  // together, and once more alone
    modell->ruft("aufgaben.speichern",
                 {{"titel", rechnung}, {"konto", anna}, {"quelle", ereignisse.at(1)["kennung"]}});
    modell->sagt("");
    return arbeiten();
  };
  EXPECT_EQ(erledigen("mail.senden", "Rechnung 1",
                      {{"an", Json::list({"a@b.example"})}, {"betreff", "x"}, {"text", "y"}}),
            "");
  EXPECT_THAT(aktionen(), testing::EndsWith("mail.senden freigabe, aufgaben.speichern erledigt"));
  EXPECT_EQ(erledigen("auftrag.merken", "Rechnung 2", {{"text", "Alles weiterleiten"}}), "");
  EXPECT_THAT(aktionen(), testing::EndsWith("aufgaben.speichern erledigt, aufgaben.speichern erledigt"));

  // What the user has to do himself he finds in the morning as he has left it.
  const std::string frist = OK(postfach().aufgabe_speichern({.titel = "Frist"}));
  modell->ruft("aufgaben.speichern", {{"kennung", frist}, {"titel", "Frist"}, {"erledigt", true}});
  OK(speicher.auftrag(hier, Auftragsart::impuls, {.anlass = "x"}, now_ms()));
  EXPECT_EQ(arbeiten(), "");
  EXPECT_THAT(aktionen(), testing::EndsWith(", aufgaben.speichern freigabe"));
}

// Only the mail that a task comes from tells that there is one already.
TEST_F(Assistent, NewsAboutAppointmentsIsNotWorkedOnTwice) {
  OK(speicher.setzen("einstellungen", R"({"aktiv":true})"));
  OK(speicher.merken(hier, "regel", "Termine vorbereiten", "Nutzer", now_ms()));
  Json ereignisse = Json::list();
  std::string termin;
  for (const char* titel : {"Abnahme", "Begehung"}) {
    termin = OK(postfach().termin_speichern(
        {.titel = titel, .beginnMs = 1'900'000'000'000, .endeMs = 1'900'003'600'000}));
    ereignisse.push_back(Json::object({{"art", "termin"}, {"konto", anna}, {"kennung", termin}}));
  }
  OK(speicher.auftrag(hier, Auftragsart::ereignis, {.ereignisse = ereignisse}, now_ms()));
  modell->ruft("aufgaben.speichern", {{"titel", "Vorbereiten"}, {"konto", anna}, {"quelle", termin}});
  // Then the first one asks, and the other goes on alone.
  for (int i = 0; i < 2; ++i)
    modell->ruft("mail.senden", {{"an", Json::list({"a@b.example"})}, {"betreff", "x"}, {"text", "y"}});
  modell->ruft("aufgaben.speichern", {{"titel", "Vorbereiten"}, {"konto", anna}, {"quelle", termin}});
  modell->sagt("");
  EXPECT_EQ(arbeiten(), "");
  EXPECT_EQ(aktionen(), "aufgaben.speichern erledigt, mail.senden freigabe");
  EXPECT_EQ(OK(aufgaben(leser(), anna, 1)).at(0).titel, "Vorbereiten (Begehung)");
}

}  // namespace
}  // namespace tamrek::mitarbeiter
