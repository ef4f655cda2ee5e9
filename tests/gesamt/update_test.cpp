// The program replaces itself.
#include <sys/wait.h>

#include "gesamt/gesamt.h"
#include "shell/rahmen/fassung.h"
#include "update/herausgeber.h"

using base::Json;
using testing::HasSubstr;
using namespace std::chrono_literals;

namespace {

struct Update : Gesamt {
  Herausgeber herausgeber;
  const std::filesystem::path programmdatei = herausgeber.ordner / "tamrek";

  Update() {
    std::filesystem::copy_file(PROBE, programmdatei);
    programm = std::make_unique<Programm>(
        daten,
        std::vector<std::string>{"--ca", server::ca_file(), "--updates", herausgeber.manifest(),
                                 "--updates-key", herausgeber.oeffentlich()},
        programmdatei);
  }
};

TEST_F(Update, EndsInOrderAndStartsTheNewFile) {
  ASSERT_TRUE(exchange());
  const std::string neues = "#!/bin/sh\necho \"$1 $3\" > '" + (daten / "neu").string() + "'\n";
  const std::string paket = Herausgeber::lesen(herausgeber.herausgeben("99.0.0", neues));
  EXPECT_EQ(rufen("update_pruefen").write(), R"({"eingerichtet":true,"hinweise":"Mehr Ruhe.","jetzige":")" +
                                                 std::string(tamrek::fassung) +
                                                 R"(","neue":"99.0.0","verfuegbar":true})");
  ews.fault({.kind = server::Fault::Kind::delay, .match = "CreateItem", .duration = 1s});
  rufen("senden",
        {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Eilig"}, {"html", "<p>Hallo</p>"}});
  programm->beginnen("update_einspielen");
  ASSERT_TRUE(bald([&] { return Herausgeber::lesen(daten / "neu").ends_with('\n'); }));
  EXPECT_EQ(Herausgeber::lesen(daten / "neu"), "--ca --updates\n") << "it was started otherwise";
  EXPECT_EQ(Herausgeber::lesen(programmdatei), paket);
  EXPECT_THAT(versandt(), testing::ElementsAre("Eilig"));
}

TEST_F(Update, GoesOnWhenNothingCanBeInstalled) {
  const auto paket = herausgeber.herausgeben("99.0.0", "das neue Programm");
  const std::string anfang = "Die Aktualisierung liess sich nicht einspielen: ";
  const std::string vorher = Herausgeber::lesen(programmdatei);
  std::ofstream(paket) << "etwas anderes";
  EXPECT_EQ(klage("update_einspielen"), anfang + "die Signatur passt nicht zur Datei");
  herausgeber.server.fault({.kind = server::Fault::Kind::cut, .match = "/tamrek-"});
  EXPECT_THAT(klage("update_einspielen"), HasSubstr("kam nicht zustande oder brach ab"));
  rufen("fenster_oeffnen", {{"pfad", "index.html"}, {"titel", ""}, {"art", "bearbeiten"}});
  EXPECT_THAT(klage("update_einspielen"), HasSubstr("ein Dokument ist noch zum Bearbeiten offen"));
  herausgeber.signieren(programmdatei);  // whoever has this version already isn't offered it
  EXPECT_EQ(klage("update_einspielen"), "Es liegt keine neuere Fassung bereit.");
  std::ofstream(herausgeber.angebot() / "update.json") << "x";
  EXPECT_THAT(klage("update_pruefen"), HasSubstr("Die Suche nach Aktualisierungen ging nicht: "));
  EXPECT_EQ(Herausgeber::lesen(programmdatei), vorher);
}

}  // namespace
