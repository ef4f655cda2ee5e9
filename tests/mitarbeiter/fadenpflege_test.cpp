#include "mitarbeiter/fadenpflege.h"

#include "mitarbeiter/gedaechtnis_umgebung.h"

namespace tamrek::mitarbeiter {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Fadenpflege : Gedaechtnis {
  int64_t budget = lernen({"Atlas", "atlas/budget", "Das Budget ist 5.000 Euro."});
  int64_t termin = lernen({"Borealis", "borealis/termin", "Der Termin ist am Montag."});

  Result<void> tun(const std::string& befehl, std::optional<int64_t> gesehen = {}) {
    return pflege_befehl(speicher, hier, TRY(base::from_json<Pflegebefehl>(befehl)),
                         {.revision = gesehen.value_or(revision()), .datenverzeichnis = ordner}, jetzt);
  }
  std::string zuordnung() {  // of everything: "fact@thread" and "message@thread"
    return speicher.db()
        .one<std::string>(
            "SELECT group_concat(x) FROM (SELECT e.schluessel||'@'||f.titel x FROM gedaechtnis_erinnerungen "
            "e "
            "JOIN gedaechtnis_faeden f ON f.id=e.faden UNION ALL SELECT "
            "z.nachricht||'@'||f.titel||z.sicherheit "
            "FROM gedaechtnis_zuordnung z JOIN gedaechtnis_faeden f ON f.id=z.faden UNION ALL SELECT "
            "quelle||'>'||ziel FROM gedaechtnis_faden_alias ORDER BY x)")
        .value();
  }
};

TEST_F(Fadenpflege, EveryChangeOfThreadsCanBeUndoneOnce) {
  const std::string vorher = zuordnung();
  for (const char* befehl :
       {R"({"art":"umbenennen","faden":1,"titel":" Projekt Atlas "})",
        R"({"art":"zusammenfuehren","quelle":1,"ziel":2})", R"({"art":"zuordnen","id":1,"ziel":2})",
        R"({"art":"abtrennen","id":1,"titel":"Geld"})"}) {
    ok(tun(befehl));
    EXPECT_NE(zuordnung(), vorher) << befehl;
    const auto protokoll = ok(pflege_protokoll(speicher, hier));
    ASSERT_TRUE(protokoll.at(0).rueckgaengigMoeglich) << befehl;
    const std::string zurueck = R"({"art":"rueckgaengig","id":)" + std::to_string(protokoll.at(0).id) + "}";
    ok(tun(zurueck));
    EXPECT_EQ(zuordnung(), vorher) << befehl;
    EXPECT_THAT(fehler(tun(zurueck)), HasSubstr("weitergearbeitet"));
  }
  EXPECT_EQ(ok(faeden(speicher, hier)).size(), 2u);
}

TEST_F(Fadenpflege, RefusesWhatTheUserCouldNotHaveMeant) {
  const std::string vorher = zuordnung();
  EXPECT_THAT(fehler(tun(R"({"art":"index_leeren"})", revision() - 1)), HasSubstr("inzwischen geändert"));
  EXPECT_THAT(fehler(tun(R"({"art":"umbenennen","faden":1,"titel":"BOREALIS"})")),
              HasSubstr("bereits vorhanden"));
  EXPECT_THAT(fehler(tun(R"({"art":"zusammenfuehren","quelle":1,"ziel":1})")),
              HasSubstr("Zwei verschiedene"));
  EXPECT_THAT(fehler(tun(R"({"art":"zuordnen","id":1,"ziel":99})")), HasSubstr("Gesprächsbereich"));
  EXPECT_THAT(fehler(tun(R"({"art":"zuordnen","id":1,"ziel":2,"mehr":3})")), HasSubstr("unknown field"));
  EXPECT_THAT(fehler(tun(R"({"art":"loeschen"})")), HasSubstr("unknown variant"));
  EXPECT_EQ(zuordnung(), vorher);
  EXPECT_TRUE(ok(pflege_protokoll(speicher, hier)).empty());
}

TEST_F(Fadenpflege, WhatIsLearnedLaterFollowsAMergedThread) {
  ok(tun(R"({"art":"zusammenfuehren","quelle":1,"ziel":2})"));
  lernen({"Atlas", "atlas/leitung", "Die Leitung hat Frau Kern."});
  EXPECT_THAT(ok(faeden(speicher, hier)), ElementsAre(testing::Field(&Faden::titel, "Borealis")));
  EXPECT_EQ(ok(faeden(speicher, hier))[0].nachrichten, 3);
}

}  // namespace
}  // namespace tamrek::mitarbeiter
