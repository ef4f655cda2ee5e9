#include <fstream>
#include <thread>

#include "mitarbeiter/umgebung.h"
#include "mitarbeiter/vergessen.h"
#include "store/aufgaben.h"
#include "store/kennungen.h"
#include "store/konten.h"
#include "store/nachrichten.h"
#include "store/ordner.h"
#include "store/protokoll.h"
#include "store/termine.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;

struct Assistentenspeicher : MitSpeicher {
  static constexpr int64_t alles_gesehen = std::numeric_limits<int64_t>::max();

  std::string letzte_nachricht() { return ok(speicher.verlauf(hier, 1)).at(0).text; }
  std::string status_von(int64_t aktion) {
    for (const Aktion& jede : ok(speicher.aktionen(hier)))
      if (jede.id == aktion) return std::string(base::text_of(jede.status));
    return "";
  }
  // A chat job that asks for an approval.
  int64_t freigabe_offen() {
    ok(speicher.auftrag(hier, Auftragsart::chat, {}, jetzt));
    const int64_t arbeit = ok(speicher.naechster())->id;
    EXPECT_TRUE(ok(speicher.vorschau(arbeit, "mail.senden", Json::object({{"an", "a@b.de"}}), jetzt)));
    ok(speicher.auf_freigabe_warten(arbeit, {}));
    return ok(speicher.aktionen(hier)).at(0).id;
  }
};

// The tables as they were before conversations, and before there was a memory.
constexpr const char* ohne_gespraeche =
    "CREATE TABLE meta(id TEXT PRIMARY KEY, wert TEXT NOT NULL);"
    "CREATE TABLE nachrichten(id INTEGER PRIMARY KEY, rolle TEXT NOT NULL, text TEXT NOT NULL, zeit INTEGER "
    "NOT NULL);"
    "CREATE TABLE wissen(id INTEGER PRIMARY KEY, art TEXT NOT NULL, text TEXT NOT NULL, quelle TEXT NOT "
    "NULL, "
    "zeit INTEGER NOT NULL);"
    "CREATE TABLE arbeit(id INTEGER PRIMARY KEY, art TEXT NOT NULL, inhalt TEXT NOT NULL, status TEXT NOT "
    "NULL "
    "DEFAULT 'wartet', zeit INTEGER NOT NULL);"
    "CREATE TABLE aktionen(id INTEGER PRIMARY KEY, arbeit INTEGER NOT NULL, werkzeug TEXT NOT NULL, "
    "argumente "
    "TEXT NOT NULL, status TEXT NOT NULL, ergebnis TEXT, zeit INTEGER NOT NULL)";
// … before a memory could be cleaned up.
constexpr const char* ohne_bereinigung =
    "ALTER TABLE nachrichten ADD COLUMN gespraech INTEGER NOT NULL DEFAULT 1;"
    "ALTER TABLE arbeit ADD COLUMN gespraech INTEGER NOT NULL DEFAULT 1;"
    "ALTER TABLE aktionen ADD COLUMN gespraech INTEGER NOT NULL DEFAULT 1;"
    "CREATE VIRTUAL TABLE gedaechtnis_suche USING "
    "fts5(text,content='nachrichten',content_rowid='id',tokenize="
    "'unicode61');"
    "CREATE TRIGGER gedaechtnis_suche_neu AFTER INSERT ON nachrichten BEGIN INSERT INTO "
    "gedaechtnis_suche(rowid,text) VALUES(new.id,new.text); END;"
    "INSERT INTO meta VALUES('gedaechtnisIndex1','1')";
// … and in the last days of December 2026.
constexpr const char* mit_anderen_namen =
    "ALTER TABLE gedaechtnis_pflege RENAME COLUMN stand TO abdruck; DROP INDEX nachricht_ort; CREATE INDEX "
    "nachricht_ort ON nachrichten(gespraech,id,rolle,zeit); DELETE FROM meta; CREATE TABLE "
    "fremde_worte(konto TEXT, kennung TEXT); PRAGMA user_version = 2";

TEST(Speicherfassungen, EachKeepsItsContentAndCanBeWorkedOn) {
  const Testordner ordner;
  const auto aufbau = [](Speicher& speicher) {
    return speicher.db()
        .all<std::string>(
            "SELECT t.name||': '||(SELECT group_concat(name||' '||type||' '||coalesce(dflt_value,'')) FROM "
            "pragma_table_info(t.name)) FROM pragma_table_list t WHERE t.type='table' UNION SELECT sql FROM "
            "sqlite_schema WHERE type IN ('index','trigger') AND sql IS NOT NULL ORDER BY 1")
        .value();
  };
  const auto leer = ordner.pfad / "leer", hier = ordner.pfad / "hier", dort = ordner.pfad / "dort";
  std::filesystem::create_directory(leer);
  Speicher neuer = ok(Speicher::oeffnen(leer));
  const std::string zuerst = ohne_gespraeche, gestern = "gestern";
  for (const std::string& fassung : {zuerst, zuerst + ";" + ohne_bereinigung, gestern}) {
    for (const auto& jeder : {hier, dort}) std::filesystem::remove_all(jeder);
    if (fassung == gestern)
      std::filesystem::copy(leer, hier);
    else
      std::filesystem::create_directory(hier);
    const std::string gescheitert = fassung == gestern ? "gescheitert" : "fehler";
    {
      const auto db = tamrek_store::Datenbank::open(hier / "mitarbeiter.db").value();
      db->script((fassung == gestern ? mit_anderen_namen : fassung) +
                 R"(;
          INSERT INTO nachrichten(id,rolle,text,zeit) VALUES (1,'nutzer','Die Rechnung fehlt',5);
          INSERT INTO wissen(id,art,text,quelle,zeit) VALUES (1,'regel','Kurz','Nutzer',5);
          INSERT INTO arbeit(id,art,inhalt,status,zeit) VALUES
            (1,'chat','{"nachricht":1,"text":"Die Rechnung fehlt","kontext":null}','wartet',5),
            (2,'chat','{"dialog":[{"werkzeug":"mail.lesen"},{"ergebnis":"Fremdes"}]}',')" +
                 gescheitert + R"(',5),(3,'ereignis','{"ereignisse":[]}','wartet',5);
          INSERT INTO aktionen(arbeit,werkzeug,argumente,status,ergebnis,zeit) VALUES
            (2,'notizen.speichern','{"konto":"a@b.example"}','erledigt','{"kennung":"n"}',5))")
          .value();
    }
    EXPECT_FALSE(ok(Speicher::retten(hier, 6)));
    {
      Speicher speicher = ok(Speicher::oeffnen(hier));
      EXPECT_EQ(aufbau(speicher), aufbau(neuer)) << fassung;
      EXPECT_EQ(ok(speicher.verlauf(allgemein, 5)).at(0).text, "Die Rechnung fehlt");
      EXPECT_EQ(ok(speicher.wissen(allgemein)).at(0).text, "Kurz");
      EXPECT_EQ(ok(speicher.aktionen(allgemein)).size(), 1u);
      EXPECT_EQ(speicher.db().one<std::string>("SELECT status FROM arbeit WHERE id=2").value(), "fehler");

      ok(speicher.annehmen({.text = "Noch eine Rechnung"}, 7));
      EXPECT_EQ(speicher.db()
                    .all<int64_t>("SELECT rowid FROM gedaechtnis_suche('rechnung') ORDER BY rowid")
                    .value(),
                (std::vector<int64_t>{1, 2}));
      const auto arbeit = ok(speicher.naechster());
      EXPECT_EQ(arbeit->inhalt.text, "Die Rechnung fehlt");
      ok(speicher.antworten(arbeit->id, "Welche?", 8));
      EXPECT_EQ(ok(speicher.verlauf(allgemein, 5)).at(1).text, "Welche?") << "with its question";
      ok(speicher.hintergrund_einteilen(9));
    }
    ok(Speicher::sichern(hier));
    std::filesystem::copy(hier, dort);
    Speicher speicher = ok(Speicher::oeffnen(dort));  // to this process it is another file
    EXPECT_EQ(speicher.db().one<int64_t>("SELECT total_changes()").value(), 0) << fassung;
    EXPECT_EQ(speicher.db().one<std::string>("SELECT status FROM arbeit WHERE id=3").value(), "pausiert");
  }
}

// Each kind was counted from one, and a model that names a number means one of them.
TEST(Speicherfassungen, FromTheThirdOnMemoriesAreNumberedTogether) {
  const Testordner ordner;
  const auto gemerktes = [](Speicher& speicher) {
    std::string alles;
    for (const Wissen& jedes : ok(speicher.wissen(allgemein))) alles += jedes.text + " ";
    return alles;
  };
  {
    Speicher speicher = ok(Speicher::oeffnen(ordner.pfad));
    speicher.db()
        .script(R"(
          INSERT INTO wissen(id,art,text,quelle,zeit) VALUES
            (1,'regel','Kurz','',5),(2,'regel','Geheim','',5),(3,'regel','Knapp','',5);
          INSERT INTO gedaechtnis_erinnerungen(id,gespraech,faden,schluessel) VALUES (1,1,1,'a'),(2,1,1,'b');
          INSERT INTO gedaechtnis_entfernt VALUES ('wissen',2),('objekt',1);
          INSERT INTO aktionen(arbeit,werkzeug,argumente,status,zeit) VALUES
            (1,'gedaechtnis.vergessen','{"id":1}','freigabe',5),(1,'gedaechtnis.pruefen','{"id":1}','erledigt',5);
          PRAGMA user_version = 3)")
        .value();
    EXPECT_EQ(gemerktes(speicher), "Knapp Kurz ");
  }
  ok(Speicher::sichern(ordner.pfad));
  const Testordner dort;  // to this process it is another file
  std::filesystem::copy(ordner.pfad, dort.pfad, std::filesystem::copy_options::recursive);
  Speicher speicher = ok(Speicher::oeffnen(dort.pfad));
  EXPECT_EQ(gemerktes(speicher), "Knapp Kurz ");
  const auto eins = [&](tamrek_store::Sql frage) { return speicher.db().one<std::string>(frage).value(); };
  EXPECT_EQ(eins("SELECT count(*) FROM wissen JOIN gedaechtnis_erinnerungen USING(id)"), "0");
  EXPECT_EQ(eins("SELECT group_concat(text||vorgang) FROM wissen JOIN wissen_versionen USING(id,text)"),
            "Kurzangelegt,Geheimangelegt,Knappangelegt");
  EXPECT_EQ(eins("SELECT group_concat(coalesce(text,'')) FROM aktionen LEFT JOIN wissen w ON "
                 "w.id=json_extract(argumente,'$.id')"),
            "Kurz,");
}

TEST_F(Assistentenspeicher, ADamagedMessageOrActionCostsItself) {
  const int64_t gespraech = ok(speicher.gespraech_neu("Werft", jetzt));
  for (const char* text : {"Hallo", "Guten Tag"}) ok(speicher.nachricht(gespraech, "nutzer", text, jetzt));
  EXPECT_TRUE(
      speicher.db().run("UPDATE nachrichten SET text=CAST(x'48616c6c6fff' AS text) WHERE text='Hallo'"));
  const auto verlauf = ok(speicher.verlauf(gespraech, 10));
  ASSERT_EQ(verlauf.size(), 2u);
  EXPECT_EQ(verlauf[0].text, "Hallo\xef\xbf\xbd");

  for (const char* status : {"erledigt", "kaputt"})
    EXPECT_TRUE(
        speicher.db().run("INSERT INTO aktionen(arbeit,werkzeug,argumente,status,zeit,gespraech) VALUES "
                          "(1,'mail.senden','{}',?,1,?)",
                          status, gespraech));
  EXPECT_EQ(ok(speicher.aktionen(gespraech, false)).size(), 1u);
}

TEST_F(Assistentenspeicher, SettingsHaveDefaultsAndDamagedOnesAreAnError) {
  EXPECT_EQ(ok(speicher.einstellungen()).tageslimit, 120u);
  ok(speicher.setzen("einstellungen", R"({"aktiv":true,"frueher":1,"kontext":{"fensterToken":300000}})"));
  EXPECT_TRUE(ok(speicher.einstellungen()).aktiv);
  EXPECT_EQ(ok(speicher.einstellungen()).kontext.antwortToken, 6000u);
  for (const char* kaputt : {"x", R"({"kontext":{"fenster":1}})", R"({"kontext":{"automatisch":1}})"}) {
    ok(speicher.setzen("einstellungen", kaputt));
    EXPECT_FALSE(speicher.einstellungen()) << kaputt;
  }
  KontextEinstellungen klein{.fensterToken = 16'384};
  EXPECT_FALSE(klein.passt());
  klein.antwortToken = klein.erinnerungToken = 5'461;
  EXPECT_TRUE(klein.passt());
}

TEST_F(Assistentenspeicher, TheDailyBudgetEndsAtMidnight) {
  std::vector<bool> darf;
  for (int i = 0; i < 3; ++i) darf.push_back(ok(speicher.budget(jetzt, 2)));
  darf.push_back(ok(speicher.budget(jetzt + 86'400'000, 2)));
  EXPECT_THAT(darf, ElementsAre(true, true, false, true));
}

TEST_F(Assistentenspeicher, ChatMessagesDecideOnlyWhenTheyClearlyDo) {
  struct Fall {
    const char* text;  // # stands for the number of the open approval
    const char* status;
  };
  for (const Fall& fall : {Fall{"Freigabe #: Ja, bitte senden!", "bestaetigt"},
                           {"ja bitte senden freigabe #", "bestaetigt"},
                           {"JA", "bestaetigt"},
                           {"nein danke", "abgelehnt"},
                           {"Abbrechen!", "abgelehnt"},
                           {"Nein, doch nicht", "abgelehnt"},
                           {"Freigabe #: bitte nicht senden", "abgelehnt"},
                           {"Stopp", "abgelehnt"},
                           {"ja, #", "freigabe"},
                           {"Vergiss das nicht", "freigabe"},
                           {"Nein, senden", "freigabe"},
                           {"Nein, um drei", "freigabe"},
                           {"Freigabe -#: ja", "freigabe"},
                           {"Freigabe x: ja", "freigabe"},
                           {"Freigabe # vielleicht", "freigabe"},
                           {"ja, aber schreib es freundlicher", "freigabe"}}) {
    hier = ok(speicher.gespraech_neu("Probe", jetzt));
    const int64_t id = freigabe_offen();
    std::string text = fall.text;
    if (const auto stelle = text.find('#'); stelle != text.npos) text.replace(stelle, 1, std::to_string(id));
    ok(speicher.annehmen({.text = text, .gespraech = hier, .gesehen = alles_gesehen}, jetzt));
    EXPECT_EQ(status_von(id), fall.status) << text;
    ok(speicher.abbrechen(hier, jetzt));
  }
}

// A card that a stranger's mail has brought about, below a harmless question.
TEST_F(Assistentenspeicher, ABareYesIsNoAnswerToWhatNobodyAskedFor) {
  ok(speicher.auftrag(hier, Auftragsart::ereignis, {}, jetzt));
  const auto arbeit = speicher.db().one<int64_t>("SELECT max(id) FROM arbeit").value();
  ok(speicher.vorschau(arbeit, "mail.senden", base::Json::object(), jetzt));
  const auto karte = speicher.db().one<int64_t>("SELECT max(id) FROM aktionen").value();
  ok(speicher.annehmen({.text = "ja", .gespraech = hier, .gesehen = alles_gesehen}, jetzt));
  EXPECT_EQ(status_von(karte), "freigabe");
  EXPECT_THAT(letzte_nachricht(), HasSubstr("mit ihren Schaltflächen"));
  ok(speicher.annehmen({.text = "Freigabe " + std::to_string(karte) + ": ja bitte senden", .gespraech = hier},
                       jetzt));
  EXPECT_EQ(status_von(karte), "bestaetigt");
}

TEST_F(Assistentenspeicher, AYesWrittenBeforeTheCardAppearedIsNotForIt) {
  const int64_t karte = freigabe_offen(), davor = ok(speicher.verlauf(hier, 1))[0].id - 1;
  for (int i = 0; i < 2; ++i) {
    ok(speicher.annehmen({.text = "ja", .gespraech = hier, .gesehen = davor}, jetzt));
    EXPECT_EQ(status_von(karte), "freigabe");
    EXPECT_THAT(letzte_nachricht(), HasSubstr("nichts freigegeben"));
  }
  // Now he has looked at it.
  ok(speicher.annehmen({.text = "ja", .gespraech = hier, .gesehen = alles_gesehen}, jetzt));
  EXPECT_EQ(status_von(karte), "bestaetigt");
}

// A model that obeys strangers may have told him the number beforehand.
TEST_F(Assistentenspeicher, ANumberIsNoYesToACardThatWasNotSeen) {
  const int64_t erste = freigabe_offen(), bis_hier = ok(speicher.verlauf(hier, 1))[0].id;
  const int64_t zweite = freigabe_offen();
  const auto ja_zu = [&](int64_t karte, std::optional<int64_t> gesehen) {
    ok(speicher.annehmen(
        {.text = "Freigabe " + std::to_string(karte) + ": ja", .gespraech = hier, .gesehen = gesehen},
        jetzt));
    return status_von(karte);
  };
  EXPECT_EQ(ja_zu(erste, 0), "freigabe");
  EXPECT_EQ(ja_zu(zweite, bis_hier), "freigabe");
  EXPECT_THAT(letzte_nachricht(), HasSubstr("noch nicht ganz zu sehen"));
  EXPECT_EQ(ja_zu(erste, bis_hier), "bestaetigt");
  EXPECT_EQ(ja_zu(zweite, std::nullopt), "bestaetigt") << "its own button";
}

TEST_F(Assistentenspeicher, ANoNeedsNotHaveSeenAllOfTheCard) {
  const int64_t karte = freigabe_offen();
  ok(speicher.annehmen(
      {.text = "nein", .gespraech = hier, .gesehen = ok(speicher.verlauf(hier, 1))[0].id - 1}, jetzt));
  EXPECT_EQ(status_von(karte), "abgelehnt");
}

TEST_F(Assistentenspeicher, AYesNeedsTheCardInFrontOfTheUser) {
  const int64_t erste = freigabe_offen(), zweite = freigabe_offen();
  for (const char* text : {"ja", "abbrechen", "ja"}) {
    ok(speicher.annehmen({.text = text, .gespraech = hier, .gesehen = alles_gesehen}, jetzt));
    EXPECT_THAT(letzte_nachricht(), HasSubstr("nenne die Freigabenummer"));
  }
  ok(speicher.annehmen({.text = "Freigabe " + std::to_string(zweite) + ": nein", .gespraech = hier}, jetzt));
  ok(speicher.annehmen({.text = "ja", .gespraech = hier, .gesehen = alles_gesehen},
                       jetzt));  // the card is no longer the last message
  EXPECT_EQ(status_von(erste), "freigabe");

  hier = ok(speicher.gespraech_neu("Anderes", jetzt));
  ok(speicher.annehmen({.text = "Freigabe " + std::to_string(erste) + ": ja", .gespraech = hier}, jetzt));
  EXPECT_THAT(letzte_nachricht(), HasSubstr("keine Vorschau"));
  EXPECT_FALSE(speicher.entscheiden(hier, erste, true, jetzt));
  hier = 1;
  const int64_t beginn = laufzeit_ms();
  speicher.laufzeit = [&] { return beginn + 900'001; };
  EXPECT_EQ(speicher.entscheiden(hier, erste, true, jetzt).error().text(),
            "Die Freigabe ist abgelaufen. Bitte im Chat neu vorbereiten lassen.");
  speicher.laufzeit = laufzeit_ms;
  ok(speicher.entscheiden(hier, erste, true, jetzt + 86'400'000));  // somebody set the clock
  EXPECT_EQ(ok(speicher.naechster())->art, Auftragsart::freigabe);
}

// No card outlives the program, but it still stands there, and the model doesn't know of it.
TEST_F(Assistentenspeicher, WhoAnswersACardAfterARestartHearsWhatBecameOfIt) {
  for (const auto& [text, status, antwort] :
       {std::tuple{"ja", "abgelaufen", "Die Freigabe ist abgelaufen"}, {"nein", "abgelehnt", "Abgelehnt."}}) {
    hier = ok(speicher.gespraech_neu(text, jetzt));
    const int64_t id = freigabe_offen();
    ok(speicher.wiederanlauf(jetzt));
    ok(speicher.annehmen({.text = text, .gespraech = hier, .gesehen = alles_gesehen}, jetzt));
    EXPECT_EQ(status_von(id), status);
    EXPECT_THAT(letzte_nachricht(), HasSubstr(antwort));
  }
}

TEST_F(Assistentenspeicher, ACardThatHasRunOutIsNotMeant) {
  const int64_t alte = freigabe_offen(), beginn = laufzeit_ms();
  speicher.laufzeit = [&] { return beginn + 900'001; };
  const int64_t neue = freigabe_offen();
  ok(speicher.annehmen({.text = "ja", .gespraech = hier, .gesehen = alles_gesehen}, jetzt));
  EXPECT_EQ(status_von(alte) + " " + status_von(neue), "freigabe bestaetigt");
}

TEST_F(Assistentenspeicher, WhatTheUserStoppedNeverRuns) {
  const int64_t id = freigabe_offen();
  const int64_t arbeit = speicher.db().one<int64_t>("SELECT arbeit FROM aktionen WHERE id=?", id).value();
  ok(speicher.entscheiden(hier, id, true, jetzt));
  ok(speicher.freigabe(hier, id));
  ok(speicher.abbrechen(hier, jetzt));
  EXPECT_FALSE(ok(speicher.freigabe_beginnen(id)));
  EXPECT_FALSE(ok(speicher.rueckmeldung(id)));
  EXPECT_FALSE(ok(speicher.vorschau(arbeit, "mail.senden", Json::object(), jetzt)));
  ok(speicher.fortsetzen(arbeit, {}));
  EXPECT_TRUE(ok(speicher.abgebrochen(arbeit)));
  EXPECT_FALSE(ok(speicher.naechster()));
}

TEST_F(Assistentenspeicher, ARestartRepeatsNoAction) {
  ok(speicher.auftrag(hier, Auftragsart::chat, {.text = "ohne Aktion"}, jetzt));
  const int64_t ohne = ok(speicher.naechster())->id;
  ok(speicher.beginnen(ohne));
  ok(speicher.auftrag(hier, Auftragsart::chat, {.text = "mit Aktion"}, jetzt));
  const int64_t mit = ok(speicher.naechster())->id;
  ok(speicher.beginnen(mit));
  const int64_t lief = ok(speicher.aktion_beginnen(mit, "mail.senden", Json::object(), jetzt));
  const int64_t bestaetigt = freigabe_offen();
  ok(speicher.entscheiden(hier, bestaetigt, true, jetzt));

  ok(speicher.wiederanlauf(jetzt));
  EXPECT_EQ(status_von(lief), "ausgang_unbekannt");
  // The user has said yes and nothing has begun.
  EXPECT_EQ(status_von(bestaetigt), "bestaetigt");
  const auto freigabe = ok(speicher.naechster());
  EXPECT_EQ(freigabe->inhalt.aktion, bestaetigt);
  ok(speicher.beenden(freigabe->id));
  EXPECT_EQ(ok(speicher.naechster())->id, ohne);
  ok(speicher.beenden(ohne));
  const auto klaerung = ok(speicher.naechster());
  EXPECT_EQ(klaerung->art, Auftragsart::klaerung);
  EXPECT_EQ(klaerung->inhalt.aktion, lief);
  ok(speicher.beenden(klaerung->id));
  EXPECT_FALSE(ok(speicher.naechster()));
  EXPECT_THAT(letzte_nachricht(), HasSubstr("beim Beenden unterbrochen"));
  ok(speicher.sagen(freigabe->id, "assistent", "Gesendet.", jetzt));
  const auto verlauf = ok(speicher.verlauf(hier, 100));
  const auto wo = [&](const char* worte) {
    return std::ranges::find_if(verlauf, [&](const auto& jede) { return jede.text.contains(worte); });
  };
  EXPECT_LT(wo("Ich hole das jetzt nach"), wo("Gesendet.")) << "it would look as if it had still to be sent";
}

// The process can end once more while it recovers, and the chat looks at these tables meanwhile.
TEST_F(Assistentenspeicher, ARestartIsDealtWithAsAWhole) {
  ok(speicher.auftrag(hier, Auftragsart::chat, {}, jetzt));
  const int64_t arbeit = ok(speicher.naechster())->id;
  ok(speicher.beginnen(arbeit));
  const int64_t aktion = ok(speicher.aktion_beginnen(arbeit, "mail.senden", Json::object(), jetzt));
  const auto nachrichten = ok(speicher.verlauf(hier, 100)).size();
  // Fails at the last step, the message.
  speicher.db()
      .script("CREATE TRIGGER voll BEFORE INSERT ON nachrichten BEGIN SELECT RAISE(ABORT,'voll'); END")
      .value();
  EXPECT_FALSE(speicher.wiederanlauf(jetzt));
  EXPECT_EQ(status_von(aktion), "laeuft");
  speicher.db().script("DROP TRIGGER voll").value();
  ok(speicher.wiederanlauf(jetzt));
  EXPECT_EQ(status_von(aktion), "ausgang_unbekannt");
  EXPECT_EQ(ok(speicher.verlauf(hier, 100)).size(), nachrichten + 1);
}

TEST_F(Assistentenspeicher, OnlyWhatIsNewBecomesAnEvent) {
  EXPECT_FALSE(speicher.ereignisse(ordner, jetzt));  // no mailbox yet
  auto store = tamrek_store::Store::open(ordner / "tamrek.db").value();
  ensure_account(store, "k", "K").value();
  tamrek_core::Folder eingang;
  eingang.id = eingang.name = "ein";
  eingang.account = "k";
  eingang.role = tamrek_core::FolderRole::inbox;
  set_mail_folders(store, "k", {eingang}).value();
  const auto mail = [&](std::string id, std::string betreff, int64_t wann) {
    tamrek_core::Message m;
    m.id = std::move(id);
    m.account = "k";
    m.folder = "ein";
    m.subject = std::move(betreff);
    m.received_at = wann;
    upsert_message(store, m).value();
  };
  const auto aufgabe = [&](std::string id) {
    tamrek_core::Task t;
    t.id = t.title = std::move(id);
    t.account = "k";
    aufgabe_merken(store, t).value();
  };
  mail("alt", "Alt", jetzt - 1);
  aufgabe("a1");
  using tamrek_store::Eintragsart;
  set_geladen_bis(store, "k", Eintragsart::aufgabe, 0).value();
  ok(speicher.ereignisse(ordner, jetzt));
  EXPECT_FALSE(ok(speicher.naechster()));

  for (int i = 0; i < 6; ++i) mail("m" + std::to_string(i), "Betreff " + std::to_string(i), jetzt + i);
  aufgabe("a2");
  ok(speicher.ereignisse(ordner, jetzt + 60'000));
  mail("verschoben", "Betreff 3", jetzt + 3);
  mail("m6", "Betreff 6", jetzt + 6);
  ok(speicher.ereignisse(ordner, jetzt + 120'000));
  ok(speicher.setzen("einstellungen", R"({"aktiv":true,"tageslimit":10})"));
  while (ok(speicher.budget(jetzt, 10))) continue;
  EXPECT_THAT(ok(speicher.hintergrund_steht(jetzt)).value_or(""),
              HasSubstr("7 Mails warten, die erste seit Di 14.11.2023 23:13"));
  std::vector<size_t> mengen;
  while (const auto naechster = ok(speicher.naechster())) {
    mengen.push_back(naechster->inhalt.ereignisse.size());
    ok(speicher.beenden(naechster->id));
  }
  EXPECT_THAT(mengen, ElementsAre(5, 2, 1)) << "the last one joined a job that had not begun";

  // The clock was ahead by a day when it was switched on, and has been put right before the next look.
  mail("zuvor", "Zuvor", jetzt + 130'000);
  ok(speicher.setzen("seit", ""));
  ok(speicher.ereignisse(ordner, jetzt + 86'400'000));
  EXPECT_FALSE(ok(speicher.naechster()));
  for (const char* neue : {"Gleich danach", "Danach"}) {
    mail(neue, neue, jetzt + 140'000);
    ok(speicher.ereignisse(ordner, jetzt + 180'000));
    const auto naechster = ok(speicher.naechster());
    ASSERT_TRUE(naechster) << neue;
    EXPECT_EQ(naechster->inhalt.ereignisse.size(), 1u);
    ok(speicher.beenden(naechster->id));
  }

  // It was years behind.
  mail("noch älter", "Noch älter", jetzt - 86'400'000);
  ok(speicher.setzen("seit", ""));
  ok(speicher.ereignisse(ordner, 1'577'836'800'000));
  EXPECT_FALSE(ok(speicher.naechster()));
  mail("zuletzt", "Zuletzt", jetzt + 200'000);
  ok(speicher.ereignisse(ordner, jetzt + 200'000));
  EXPECT_TRUE(ok(speicher.naechster()));
}

TEST_F(Assistentenspeicher, AppointmentsThatCameIntoSightAreNoNews) {
  constexpr int64_t tag = 86'400'000;
  auto store = tamrek_store::Store::open(ordner / "tamrek.db").value();
  ensure_account(store, "k", "K").value();
  const auto termin = [&](std::string id, int64_t tage, const char* serie = nullptr) {
    tamrek_core::CalendarEvent neu{.id = id, .account = "k", .titel = id, .beginn_ms = jetzt + tage * tag};
    neu.ende_ms = neu.beginn_ms + 1;
    if (serie) neu.extensions["ews.serientermin"] = serie;
    termin_merken(store, neu).value();
  };
  const auto neues = [&] {
    ok(speicher.ereignisse(ordner, jetzt));
    std::vector<std::string> titel;
    while (const auto naechster = ok(speicher.naechster())) {
      const base::Json alle = naechster->inhalt.ereignisse;
      for (size_t i = 0; i < alle.size(); ++i) titel.push_back(alle.at(i)["titel"].text_or());
      ok(speicher.beenden(naechster->id));
    }
    return titel;
  };
  const auto geladen = [&](int64_t tage) {
    set_geladen_bis(store, "k", tamrek_store::Eintragsart::termin, jetzt + tage * tag).value();
  };
  // Switched on while the calendar still comes.
  termin("alt 1", 1);
  EXPECT_THAT(neues(), ElementsAre());
  termin("alt 2", 2);
  termin("Jour fixe 1", 7, "serie");
  geladen(366);
  EXPECT_THAT(neues(), ElementsAre());
  // A day later a day more is here.
  termin("Jahrestag", 366);
  termin("Jour fixe 52", 366, "serie");
  geladen(367);
  EXPECT_THAT(neues(), ElementsAre());
  termin("Abnahme", 3);
  termin("Jour fixe verlegt", 8, "serie");
  for (const int woche : {2, 1, 3}) termin("Training " + std::to_string(woche), 7 * woche, "training");
  EXPECT_THAT(neues(), ElementsAre("Abnahme", "Training 1"));
  // The clock was two years ahead, and the calendar of that time here.
  geladen(2 * 365 + 366);
  EXPECT_THAT(neues(), ElementsAre());
  termin("Kran", 4);
  geladen(366);
  EXPECT_THAT(neues(), ElementsAre());
  // The same calendar on another kind of server, where everything has another id.
  konto_leeren(store, "k").value();
  termin("Abnahme dort", 3);
  EXPECT_THAT(neues(), ElementsAre());
  termin("Kran dort", 4);
  set_konto_wert(store, "k", "protokoll", "graph").value();
  geladen(366);
  EXPECT_THAT(neues(), ElementsAre());
  termin("Richtfest", 5);
  EXPECT_THAT(neues(), ElementsAre("Richtfest"));
  // On another server of the same kind they keep the key by which they are known again.
  for (int i = 0; i < 6; ++i) termin("Montage " + std::to_string(i), 6);
  EXPECT_EQ(neues().size(), 6u);
  for (int i = 0; i < 6; ++i) {
    const std::string id = "Montage " + std::to_string(i);
    umbenennen(store, tamrek_store::Eintragsart::termin, "k", id, id + " dort").value();
  }
  EXPECT_THAT(neues(), ElementsAre());
  termin("Einweihung", 7);
  EXPECT_THAT(neues(), ElementsAre("Einweihung"));
}

TEST_F(Assistentenspeicher, AFinishedJobKeepsWhoseMailItReadAndNothingOfIt) {
  const Json mail = Json::object({{"konto", "a@b.example"}, {"text", "Geheimes"}}),
             auswahl = Json::object({{"art", "mail"}, {"inhalt", "Geheim"}, {"konto", "c@d.example"}});
  const Auftrag inhalt{
      .text = "Was schreibt Eva?",
      .nachricht = 1,
      .kontext = auswahl,
      .ereignisse = Json::list({Json::object({{"konto", "e@f.example"}, {"inhalt", "Geheim"}})}),
      .dialog = Json::list({Json::object({{"werkzeug", "mail.lesen"}, {"argumente", Json::object()}}),
                            Json::object({{"ergebnis", mail.write().substr(0, mail.write().size() - 3)}})})};
  for (int i = 0; i < 2; ++i) ok(speicher.auftrag(hier, Auftragsart::chat, inhalt, jetzt));
  ok(speicher.beenden(1));
  speicher.db().run("INSERT INTO gedaechtnis_objekte VALUES(1,1,1,0,'Geheim','x')").value();
  ok(erledigtes_leeren(speicher));
  EXPECT_TRUE(ok(speicher.bereinigt("objekt", 1)));
  const auto gelesen = [&](int64_t arbeit) {
    return speicher.db().one<std::string>("SELECT inhalt FROM arbeit WHERE id=?", arbeit).value();
  };
  EXPECT_THAT(gelesen(1), testing::AllOf(HasSubstr("Was schreibt Eva?"), testing::Not(HasSubstr("Geheim"))));
  EXPECT_THAT(gelesen(2), HasSubstr("Geheim"));
  const auto danach = speicher.db().one<int64_t>("SELECT total_changes()").value();
  ok(erledigtes_leeren(speicher));
  EXPECT_EQ(speicher.db().one<int64_t>("SELECT total_changes()").value(), danach);
  for (const char* konto : {"a@b.example", "c@d.example", "e@f.example"})
    EXPECT_THAT(ok(herkunft(speicher, {konto})).arbeiten, ElementsAre(1, 2)) << konto;
}

TEST_F(Assistentenspeicher, WritersOnSeveralThreadsWaitForEachOther) {
  std::vector<std::jthread> alle;
  for (int t = 0; t < 4; ++t)
    alle.emplace_back([&] {
      for (int i = 0; i < 25; ++i) {
        Speicher eigener = ok(Speicher::oeffnen(ordner));
        ok(eigener.annehmen({.text = "Hallo", .gespraech = hier}, jetzt));
      }
    });
  alle.clear();
  EXPECT_EQ(ok(speicher.verlauf(hier, 1000)).size(), 100u);
}

TEST_F(Assistentenspeicher, WhatTheUserHasToldOutlivesTheFile) {
  namespace fs = std::filesystem;
  ok(speicher.gespraech_neu("Messe", jetzt));
  for (int i = 0; i < 300; ++i) {
    ok(speicher.nachricht(hier, "nutzer", "Frage " + std::string(300, 'x'), jetzt));
    if (i < 20) ok(speicher.merken(hier, "regel", "Regel " + std::to_string(i), "Nutzer", jetzt));
  }
  {  // what comes from here on stands in the log alone
    const auto allein = speicher.db().protokoll().fuer_sich();
    ASSERT_TRUE(speicher.db().run("PRAGMA wal_checkpoint(TRUNCATE)"));
  }
  ok(speicher.gespraech_aendern(1, "Umbenannt", false));
  ok(Speicher::sichern(ordner));
  const fs::path stand = ordner / "stand", daten = ordner / "daten", datei = daten / "mitarbeiter.db",
                 protokoll = daten / "mitarbeiter.db-wal";
  fs::create_directory(stand);
  for (const auto& jede : fs::directory_iterator(ordner))
    if (jede.is_regular_file()) fs::copy(jede.path(), stand);

  std::vector<std::pair<std::string, std::function<void()>>> faelle = {
      {"missing", [&] { fs::remove(datei); }},
      {"missing with its log", [&] { fs::remove(datei), fs::remove(protokoll); }},
      {"0 bytes", [&] { fs::resize_file(datei, 0), fs::remove(protokoll); }},
      {"log missing", [&] { fs::remove(protokoll); }},
      {"first page of zeros", [&] {
         std::fstream strom(datei, std::ios::binary | std::ios::in | std::ios::out);
         strom << std::string(4096, '\0');
       }}};
  for (uintmax_t zehntel = 1; zehntel < 10; zehntel += 4)
    faelle.emplace_back("cut at " + std::to_string(zehntel) + "/10", [&, zehntel] {
      Speicher::oeffnen(daten).value();  // its end empties the log into the file
      fs::resize_file(datei, fs::file_size(datei) * zehntel / 10);
    });
  for (const auto& [name, schaden] : faelle) {
    fs::remove_all(daten);
    fs::copy(stand, daten);
    schaden();
    EXPECT_TRUE(ok(Speicher::retten(daten, jetzt + 1))) << name;
    Speicher gerettet = ok(Speicher::oeffnen(daten));
    EXPECT_EQ(ok(gerettet.wissen(hier)).size(), 20u) << name;
    EXPECT_EQ(ok(gerettet.gespraeche()).size(), 2u) << name;
    EXPECT_EQ(gerettet.db().one<std::string>("SELECT titel FROM gespraeche WHERE id = 1").value(),
              "Umbenannt")
        << name;
    EXPECT_EQ(gerettet.db().one<int64_t>("SELECT count(*) FROM nachrichten").value(), 300) << name;
    EXPECT_EQ(gerettet.db().one<int64_t>("SELECT count(*) FROM wissen_versionen").value(), 20) << name;
    EXPECT_FALSE(ok(Speicher::retten(daten, jetzt + 2))) << name;
  }
}

TEST(Suchwoerter, AreLongDistinctAndSorted) {
  EXPECT_THAT(suchwoerter("Die Rechnung, die Rechnung ab 2024!"), ElementsAre("2024", "die", "rechnung"));
}

}  // namespace
}  // namespace tamrek::mitarbeiter
