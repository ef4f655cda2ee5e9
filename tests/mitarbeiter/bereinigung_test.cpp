#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "base/unicode.h"
#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/gedaechtnis_umgebung.h"
#include "mitarbeiter/vergessen.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr int64_t tag = 86'400'000;

struct Bereinigung : Gedaechtnis {
  // Words that only the memory has. The chat itself stays.
  const std::vector<std::string> geheim = {"Silberfuchs", "Nebelhorn", "Kranichfeder", "Moorlicht"};

  Bereinigung() {
    for (int i = 0; i < 60; ++i)
      lernen({"Thema Nebelhorn", ("silberfuchs/" + std::to_string(i)).c_str(), "Er mag Tee."});
    auto& db = speicher.db();
    db.run("UPDATE gedaechtnis_versionen SET text='Silberfuchs heißt der Plan'||id").value();
    db.run(
          "INSERT INTO gedaechtnis_abschnitte(gespraech,von,bis,inhalt,quelle_hash,modell,zeit) "
          "VALUES(1,1,2,'{\"zusammenfassung\":\"Kranichfeder\"}','','m',1)")
        .value();
    ok(speicher.nachricht(hier, "zusammenfassung", "Es ging um Kranichfeder", jetzt));
    ok(speicher.merken(hier, "erinnerung", "Moorlicht ist das Kennwort der Runde", "Nutzer", jetzt));
    ok(aufbewahrung_einstellen(speicher, hier, {.aktiv = true, .tage = 30}, revision()));
    // The rest period begins with the last activity, which is stamped with the time given.
    jetzt += 31 * tag;
  }

  std::string dateien() {
    std::string alles;
    for (const auto& datei : std::filesystem::directory_iterator(ordner)) {
      std::ifstream strom(datei.path(), std::ios::binary);
      alles.append(std::istreambuf_iterator<char>(strom), {});
    }
    return base::lower_ascii(alles);
  }
  std::vector<std::string> gefunden() {
    const std::string alles = dateien();
    std::vector<std::string> worte;
    for (const std::string& wort : geheim)
      if (alles.contains(base::lower_ascii(wort))) worte.push_back(wort);
    return worte;
  }
  int64_t indexworte() {
    auto& db = speicher.db();
    db.script("CREATE VIRTUAL TABLE IF NOT EXISTS temp.worte USING fts5vocab(main,gedaechtnis_suche,row)")
        .value();
    return db.one<int64_t>("SELECT count(*) FROM temp.worte").value();
  }
};

TEST_F(Bereinigung, LeavesNothingOfTheMemoryInTheFiles) {
  EXPECT_EQ(gefunden(), geheim);
  ok(speicher.nachricht(hier, "aktion", "Aufgabe angelegt", 1));
  const auto chat = ok(speicher.verlauf(hier, 1'000));
  const Json vorschau = ok(bereinigung_vorschau(speicher, hier, jetzt));
  ASSERT_EQ(vorschau["moeglich"], Json(true)) << vorschau["schutzgruende"].write();
  const std::string marke = vorschau["marke"].text_or();
  const Json ergebnis = ok(bereinigung_ausfuehren(speicher, hier, marke, jetzt));
  EXPECT_EQ(ergebnis["umfang"], vorschau["umfang"]);
  EXPECT_THAT(gefunden(), ElementsAre());
  EXPECT_EQ(indexworte(), 0);
  EXPECT_EQ(ok(speicher.verlauf(hier, 1'000))[0].text, chat[0].text);
  EXPECT_EQ(ok(speicher.verlauf(hier, 1'000)).back().text, "Aufgabe angelegt")
      << "what was done stays on record";
  EXPECT_EQ(ok(bereinigung_ausfuehren(speicher, hier, marke, jetzt + tag)), ergebnis);
  EXPECT_THAT(fehler(abschnitt_sperren(speicher, hier, 1, false, jetzt)), HasSubstr("wurde bereinigt"));

  // It learns again from what comes later.
  lernen({"Neu", "neu/farbe", "Die Farbe ist Blau."});
  EXPECT_EQ(ok(fakten(speicher, hier)).size(), 1u);
  EXPECT_GT(indexworte(), 0);
}

TEST_F(Bereinigung, ForgetsAnEntryInTheFilesToo) {
  const auto bleibt = [&] { return testing::Contains("Moorlicht"); };
  const int64_t id = ok(speicher.wissen(hier)).at(0).id;
  // Somebody still reads the old state, so the file cannot be overwritten yet.
  auto leser = tamrek_store::Datenbank::open(ordner / "mitarbeiter.db").value();
  leser->script("BEGIN; SELECT count(*) FROM wissen").value();
  speicher.db().script("PRAGMA busy_timeout=50").value();
  EXPECT_TRUE(ok(vergessen(speicher, id)));
  EXPECT_THAT(fehler(restlos(speicher, "Vergessen")), HasSubstr("Vergessen, aber Reste"));
  EXPECT_THAT(gefunden(), bleibt());
  leser->script("COMMIT").value();
  // What the log holds is copied into the file in the background, which may just be happening.
  speicher.db().script("PRAGMA busy_timeout=10000").value();
  ok(spuren_tilgen(speicher));
  EXPECT_THAT(gefunden(), testing::Not(bleibt()));
  EXPECT_FALSE(ok(vergessen(speicher, id)));
}

// The same words may be somebody's address on a card that waits for a yes.
TEST_F(Gedaechtnis, ForgettingAnEntryChangesNoOtherWork) {
  const std::string adresse = "eva@x.example";
  ok(speicher.merken(hier, "erinnerung", adresse, "Nutzer", jetzt));
  ok(speicher.auftrag(hier, Auftragsart::chat, {.text = "Schreib Eva"}, jetzt));
  const int64_t arbeit = ok(speicher.naechster())->id;
  const Json brief = Json::object({{"an", Json::list({adresse})}, {"text", ""}}),
             gemerkt = Json::object({{"text", adresse}});
  ok(speicher.vorschau(arbeit, "mail.senden", brief, jetzt));
  ok(speicher.aktion_beginnen(arbeit, "gedaechtnis.merken", gemerkt, jetzt));
  EXPECT_TRUE(ok(vergessen(speicher, ok(speicher.wissen(hier)).at(0).id)));
  const auto aktionen = ok(speicher.aktionen(hier));
  EXPECT_EQ(aktionen.at(0).argumente["text"], Json("[vergessen]"));
  EXPECT_EQ(aktionen.at(1).argumente, brief);

  speicher.db().run("INSERT INTO wissen(art,text,quelle,zeit) VALUES('bereinigt','','',1)").value();
  const auto leer = speicher.db().one<int64_t>("SELECT max(id) FROM wissen").value();
  EXPECT_FALSE(ok(vergessen(speicher, leer)));
}

// Whoever deletes an entry wants to be rid of what it says, and of nothing else.
TEST_F(Gedaechtnis, OnlyFactsThatSayTheSameAreForgottenWithAnEntry) {
  struct Fall {
    const char *art, *eintrag, *fakt;
    bool geht;
  };
  constexpr const char* angebote = "Angebote an Müller immer als PDF schicken.";
  constexpr const char* beides =
      "Angebote an Müller immer als PDF schicken. Müller zahlt Angebote immer bar.";
  const Fall faelle[] = {
      {"erinnerung", "Mein Sohn heißt Paul", "Mein Sohn heißt Paul.", true},
      {"erinnerung", "Mein Sohn heißt Paul", "Der Sohn heißt Paul", true},
      {"erinnerung", "Der Sohn heißt Paul", "Der Sohn heißt Paul und ist sieben", true},
      {"erinnerung", "Mein Sohn heißt Paul", "Mein Sohn mag Tee", false},
      {"regel", angebote, "Angebote an Müller immer als PDF", true},
      {"regel", angebote, "Angebote an Müller gelten immer 30 Tage", false},
      {"regel", beides, "Müller zahlt Angebote immer bar", false},
  };
  for (const Fall& fall : faelle) {
    SCOPED_TRACE(std::string(fall.eintrag) + " / " + fall.fakt);
    const std::string schluessel = "fall/" + std::to_string(&fall - faelle);
    const int64_t fakt = lernen({"Thema", schluessel.c_str(), fall.fakt});
    // Both were told in one message.
    speicher.db()
        .run("UPDATE nachrichten SET text=?||' '||text WHERE id=(SELECT max(id) FROM nachrichten)",
             fall.eintrag)
        .value();
    ok(speicher.merken(hier, fall.art, fall.eintrag, "Nutzer", jetzt));
    EXPECT_TRUE(ok(vergessen(speicher, ok(speicher.wissen(hier)).at(0).id)));
    EXPECT_EQ(ok(speicher.bereinigt("erinnerung", fakt)), fall.geht);
  }
}

TEST_F(Gedaechtnis, AFactOutlivesAFormerValueThatIsForgotten) {
  lernen({"Atlas", "budget", "Das Budget liegt bei 5000"});
  lernen({"Atlas", "budget", "Das Budget liegt bei 7000", true});
  ok(speicher.merken(hier, "erinnerung", "Das Budget liegt bei 5000", "Nutzer", jetzt));
  EXPECT_TRUE(ok(vergessen(speicher, ok(speicher.wissen(hier)).at(0).id)));
  ASSERT_EQ(ok(fakten(speicher, hier)).size(), 1u);
  EXPECT_EQ(ok(fakten(speicher, hier))[0].text, "Das Budget liegt bei 7000");
  EXPECT_EQ(speicher.db()
                .one<int64_t>("SELECT count(*) FROM gedaechtnis_versionen WHERE text||zitat LIKE '%5000%'")
                .value(),
            0);
}

TEST_F(Bereinigung, DeletesOnlyWhatWasShown) {
  const std::string marke = ok(bereinigung_vorschau(speicher, hier, jetzt))["marke"].text_or();
  EXPECT_THAT(fehler(bereinigung_ausfuehren(speicher, hier, "x", jetzt)),
              HasSubstr("zuerst eine Löschvorschau"));
  EXPECT_THAT(fehler(bereinigung_ausfuehren(speicher, hier, marke, jetzt + 600'001)),
              HasSubstr("abgelaufen"));
  speicher.db().run("UPDATE nachrichten SET text=text||'!' WHERE id=1").value();
  EXPECT_THAT(fehler(bereinigung_ausfuehren(speicher, hier, marke, jetzt)), HasSubstr("weitergearbeitet"));
  EXPECT_EQ(gefunden(), geheim);
}

TEST_F(Bereinigung, SaysWhyAnArchiveIsProtected) {
  auto& db = speicher.db();
  const auto gruende = [&] {
    std::vector<Schutz> arten;
    for (const auto& grund : ok(aufbewahrung_stand(speicher, hier, jetzt)).schutzgruende)
      arten.push_back(grund.art);
    return arten;
  };
  // Ends that nothing changes any more don't protect for ever.
  db.run("UPDATE arbeit SET status='fehler' WHERE id=1").value();
  const int64_t aktion = ok(speicher.aktion_beginnen(1, "mail.senden", Json::object(), 1));
  ok(speicher.aktion_ende(aktion, Aktionsstand::nicht_ausgefuehrt, Json()));
  EXPECT_THAT(gruende(), ElementsAre());
  // What came into the mailboxes belongs to no conversation.
  db.run("UPDATE arbeit SET status='wartet',art='ereignis' WHERE id=1").value();
  EXPECT_THAT(gruende(), ElementsAre());
  db.run("UPDATE arbeit SET art='chat' WHERE id=1").value();
  ok(speicher.aktion_ende(aktion, Aktionsstand::ausgang_pruefen, Json()));
  db.run("INSERT INTO gedaechtnis_pflege(erinnerung,wichtig) VALUES(1,1)").value();
  db.run("INSERT INTO gedaechtnis_konflikte(erinnerung,alt,neu,grund,zeit) VALUES(1,1,2,'',1)").value();
  ok(speicher.gespraech_neu("Anderes", 1));
  db.run("UPDATE nachrichten SET gespraech=2 WHERE id=1").value();
  EXPECT_THAT(gruende(), ElementsAre(Schutz::arbeit, Schutz::freigaben, Schutz::angeheftet,
                                     Schutz::widerspruch, Schutz::bezuege));
  jetzt -= 2 * tag;
  EXPECT_EQ(gruende()[0], Schutz::ruhezeit);
}

// Wherever the program is killed, the archive is as before or clean, and the next start finishes the rest.
TEST_F(Bereinigung, SurvivesBeingKilled) {
  const std::string marke = ok(bereinigung_vorschau(speicher, hier, jetzt))["marke"].text_or();
  const auto vorlage = ordner / "vorlage", kopie = ordner / "kopie";
  std::filesystem::create_directory(vorlage);
  speicher.db().script("VACUUM INTO '" + (vorlage / "mitarbeiter.db").string() + "'").value();
  int sauber = 0, unberuehrt = 0;
  for (int versuch = 0; versuch < 400 && sauber < 10; ++versuch) {  // a busy machine needs longer
    std::filesystem::remove_all(kopie);
    std::filesystem::copy(vorlage, kopie);
    const pid_t kind = fork();
    if (kind == 0) {
      auto eigener = Speicher::oeffnen(kopie);
      if (eigener) (void)bereinigung_ausfuehren(*eigener, hier, marke, jetzt);
      _exit(0);
    }
    usleep(static_cast<useconds_t>(versuch * 1'500));
    kill(kind, SIGKILL);
    waitpid(kind, nullptr, 0);

    Speicher danach = ok(Speicher::oeffnen(kopie));
    ok(spuren_tilgen(danach));
    const Umfang umfang = ok(aufbewahrung_stand(danach, hier, jetzt)).umfang;
    if (umfang.erinnerungen == 0) {
      ++sauber;
      EXPECT_EQ(umfang.versionen + umfang.manuell + umfang.abschnitte, 0);
      std::ifstream strom(kopie / "mitarbeiter.db", std::ios::binary);
      const std::string bytes(std::istreambuf_iterator<char>(strom), {});
      EXPECT_FALSE(bytes.contains("Silberfuchs")) << versuch;
    } else {
      ++unberuehrt;
      EXPECT_EQ(umfang.erinnerungen, 60);
      EXPECT_EQ(umfang.manuell, 1);
      EXPECT_EQ(fehler(bereinigung_ausfuehren(danach, hier, marke, jetzt)), "") << versuch;
    }
  }
  EXPECT_GT(unberuehrt, 0);
  EXPECT_GT(sauber, 0);
}

}  // namespace
}  // namespace tamrek::mitarbeiter
