#include "mitarbeiter/initiative.h"

#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/gedaechtnis_umgebung.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::HasSubstr;

struct Initiative : Gedaechtnis {
  const std::vector<int64_t> geladen = {lernen({"Atlas", "budget", "Das Budget ist 5."}),
                                        lernen({"Atlas", "termin", "Der Termin ist am Montag."}),
                                        lernen({"Atlas", "leitung", "Die Leitung hat Frau Kern."})};

  std::string antwort(const std::string& frage = "Und?") {
    ok(speicher.auftrag(hier, Auftragsart::chat, {.text = frage}, jetzt));
    const int64_t arbeit = ok(speicher.naechster())->id;
    EXPECT_TRUE(ok(antwort_speichern(speicher, hier, arbeit, "Fertig.", geladen, jetzt)));
    EXPECT_FALSE(ok(antwort_speichern(speicher, hier, arbeit, "Noch einmal.", geladen, jetzt)));
    return ok(speicher.verlauf(hier, 1)).at(0).text;
  }
};

TEST_F(Initiative, OffersTheMostUrgentThingOnce) {
  // A topic that has rested long enough, seen from another one.
  ok(aufbewahrung_einstellen(speicher, hier, {.aktiv = true, .tage = 1}, revision()));
  speicher.db().run("INSERT INTO gedaechtnis_pflege(erinnerung,gueltig_bis) VALUES(2,1)").value();
  lernen({"Atlas", "budget", "Das Budget ist 7."});
  EXPECT_EQ(antwort("Bitte nicht jetzt"), "Fertig.");
  EXPECT_THAT(antwort(), HasSubstr("Zu Erinnerung 1 liegen widersprüchliche"));
  EXPECT_THAT(antwort(), HasSubstr("Die Gültigkeit von Erinnerung 2 ist abgelaufen"));
  EXPECT_EQ(antwort(), "Fertig.");  // the general offer waits a day
  jetzt += 86'400'000;
  EXPECT_THAT(antwort(), HasSubstr("passende Pflege"));
  EXPECT_EQ(antwort(), "Fertig.");

  auto& db = speicher.db();
  db.run("UPDATE gedaechtnis_konflikte SET status='geklärt'").value();
  db.run("UPDATE arbeit SET status='erledigt'").value();
  hier = ok(speicher.gespraech_neu("Neu", jetzt));
  jetzt += 3 * 86'400'000;
  EXPECT_THAT(antwort(), HasSubstr("ruhendes Themenarchiv"));
  EXPECT_EQ(antwort(), "Fertig.");
}

}  // namespace
}  // namespace tamrek::mitarbeiter
