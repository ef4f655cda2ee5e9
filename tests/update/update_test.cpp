#include "update/update.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "update/herausgeber.h"

namespace tamrek_update {
namespace {

using std::string;
using testing::HasSubstr;

string klage(const auto& ergebnis) {
  return ergebnis ? "" : ergebnis.error();
}

struct Update : testing::Test {
  Herausgeber herausgeber;
  base::http::Client netz{{.ca_files = {server::ca_file()}}};
  Quelle quelle = Quelle::einrichten(herausgeber.manifest(), herausgeber.oeffentlich()).value();

  static void schreiben(const std::filesystem::path& datei, const string& inhalt) {
    std::ofstream(datei, std::ios::binary) << inhalt;
  }
};

TEST_F(Update, ANewerVersionIsFetchedAndTakesThePlaceOfTheOldOne) {
  const auto paket = herausgeber.herausgeben("0.10.0", "das neue Programm");
  const auto angebot = quelle.fragen(netz, "0.9.12").value();
  ASSERT_TRUE(angebot);
  EXPECT_EQ(angebot->fassung, "0.10.0");
  EXPECT_EQ(angebot->hinweise, "Mehr Ruhe.");
  const auto neues = quelle.holen(netz, *angebot);
  ASSERT_TRUE(neues) << klage(neues);

  const auto programm = herausgeber.ordner / "tamrek";
  schreiben(programm, "das alte Programm");
  ::chmod(programm.c_str(), 0755);
  ASSERT_TRUE(ersetzbar(programm));
  ASSERT_TRUE(ersetzen(programm, *neues));
  EXPECT_EQ(Herausgeber::lesen(programm), Herausgeber::lesen(paket));
  struct stat angaben {};
  ::stat(programm.c_str(), &angaben);
  EXPECT_EQ(angaben.st_mode & 0777, 0755u);
  EXPECT_THAT(klage(ersetzbar(herausgeber.ordner / "weg/tamrek")), HasSubstr("darf nur ersetzen, wer"));
}

TEST_F(Update, OnlyNewerVersionsForThisSystemAreOffered) {
  const auto datei = herausgeber.herausgeben("0.3.40", "x");
  for (const char* jetzige : {"0.3.40", "0.3.41", "0.10.0", "1.0.0"})
    EXPECT_FALSE(quelle.fragen(netz, jetzige).value()) << jetzige;
  EXPECT_TRUE(quelle.fragen(netz, "0.3.9").value());

  const std::pair<const char*, const char*> auskuenfte[] = {
      {R"({"version":"9.0.0","notes":null,"platforms":{"toaster":{"url":"https://x","signature":""}}})", ""},
      {R"({"version":"neueste","platforms":{}})", "keine Fassung der Form 1.2.3"},
      {R"({"version":"1.2.3.4","platforms":{}})", "keine Fassung der Form 1.2.3"},
      {"<html>Wartung</html>", "die Auskunft ist unlesbar: "},
  };
  for (const auto& [text, grund] : auskuenfte) {
    schreiben(herausgeber.angebot() / "update.json", text);
    const auto antwort = quelle.fragen(netz, "0.3.40");
    EXPECT_FALSE(antwort.value_or(std::nullopt)) << text;
    EXPECT_THAT(klage(antwort), HasSubstr(grund)) << text;
  }
  std::filesystem::remove(herausgeber.angebot() / "update.json");
  EXPECT_THAT(klage(quelle.fragen(netz, "0.3.40")), HasSubstr("antwortete mit 404 Not Found"));
}

TEST_F(Update, NothingIsTakenThatTheMakerDidNotSignAsThisVersion) {
  const auto alte = herausgeber.herausgeben("1.0.0", "mit dem alten Fehler");
  const auto altes_angebot = quelle.fragen(netz, "0.1.0").value().value();
  const auto neue = herausgeber.herausgeben("2.0.0", "das neue Programm");
  const auto angebot = quelle.fragen(netz, "0.1.0").value().value();
  const auto grund = [&](const Angebot& was) { return klage(quelle.holen(netz, was)); };

  for (const char* inhalt : {"das neue Progamm", "das neue", "", "das neue Programm "}) {
    schreiben(neue, inhalt);
    EXPECT_EQ(grund(angebot), "die Signatur passt nicht zur Datei") << inhalt;
  }
  Angebot rueckschritt = altes_angebot;
  rueckschritt.fassung = "2.0.0";
  EXPECT_EQ(grund(rueckschritt), "die Signatur gehört zu einer anderen Fassung");
  // Who changes the signed comment breaks the signature.
  rueckschritt.signatur.replace(rueckschritt.signatur.find("version:1"), 9, "version:2");
  EXPECT_EQ(grund(rueckschritt), "die Signatur passt nicht zur Datei");

  herausgeber.schluesselpaar("fremder");
  herausgeber.herausgeben("2.0.0", "das neue Programm", "fremder");
  EXPECT_EQ(grund(quelle.fragen(netz, "0.1.0").value().value()),
            "die Signatur gehört zu einem anderen Schlüssel");
  for (const char* signatur : {"", "a\nb\nc\nd\n", "\n\n\n\n\n"}) {
    rueckschritt.signatur = signatur;
    EXPECT_EQ(grund(rueckschritt), "die Signatur ist unlesbar");
  }
  rueckschritt.paket = "http://firma.example/tamrek";
  EXPECT_THAT(grund(rueckschritt), HasSubstr("nicht über https"));
}

TEST_F(Update, BothKindsOfSignaturesAreKnown) {
  const auto datei = herausgeber.ordner / "programm";
  schreiben(datei, "Programm");
  const string signieren = "minisign -S -s '" + (herausgeber.ordner / "schluessel").string() + "' -m '" +
                           datei.string() + "' >/dev/null ";
  const auto schluessel =
      Pruefschluessel::lesen(Herausgeber::lesen(herausgeber.ordner / "schluessel.pub")).value();
  for (const char* art : {"", "-l"}) {
    ASSERT_EQ(std::system((signieren + art).c_str()), 0);
    const string signatur = Herausgeber::lesen(datei.string() + ".minisig");
    EXPECT_TRUE(schluessel.pruefen("Programm", signatur)) << art;
    EXPECT_FALSE(schluessel.pruefen("Programn", signatur)) << art;
  }
}

TEST_F(Update, WithoutAnAddressAndAKeyThereAreNoUpdates) {
  const string schluessel = herausgeber.oeffentlich();
  EXPECT_FALSE(Quelle::einrichten("", schluessel));
  EXPECT_FALSE(Quelle::einrichten("http://firma.example/update.json", schluessel));
  EXPECT_FALSE(Quelle::einrichten("https://firma.example/update.json", ""));
  EXPECT_FALSE(Quelle::einrichten("https://firma.example/update.json", schluessel.substr(0, 100)));
  EXPECT_TRUE(Quelle::einrichten("https://firma.example/update.json", schluessel));
}

}  // namespace
}  // namespace tamrek_update
