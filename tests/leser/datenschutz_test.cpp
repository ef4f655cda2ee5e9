#include "app/datenschutz.h"

#include <fstream>

#include "app/rueckmeldung.h"
#include "leser/hilfen.h"
#include "server/http.h"
#include "server/zertifikat.h"

using namespace tamrek_app;
using namespace tamrek_app::datenschutz;
namespace fs = std::filesystem;

namespace {

struct Datenschutz : testing::Test {
  Ordner ordner;
  fs::path daten = ordner.pfad / "daten";
  std::vector<std::string> geschuetzt;
  std::string fehler;
  Schutz schutz =
      [this](const fs::path& pfad) -> std::expected<void, tamrek_store::verschluesselung::EaFehler> {
    if (!fehler.empty()) return std::unexpected(tamrek_store::verschluesselung::EaFehler{{}, fehler});
    geschuetzt.push_back(fs::relative(pfad, ordner.pfad));
    return {};
  };
  void schreiben(const std::string& name) { std::ofstream(daten / name) << "x"; }
};

}  // namespace

TEST_F(Datenschutz, IsWishedForAndCarriedOutAtTheStart) {
  ok(beim_start(daten, schutz));
  EXPECT_FALSE(fs::exists(daten));
  ok(anfordern(daten, schutz));
  EXPECT_TRUE(stand(daten).angefordert);
  fs::create_directory(daten / "index");
  schreiben("index/a");
  schreiben("efs.fehler");
  geschuetzt.clear();
  ok(beim_start(daten, schutz));
  EXPECT_THAT(geschuetzt, testing::IsSupersetOf({"daten", "daten/index", "daten/index/a"}));
  EXPECT_EQ(base::to_json(stand(daten)), R"({"aktiv":true,"angefordert":false,"fehler":null})");

  // Once protected, the program never starts on unprotected data.
  fehler = "kaputt";
  EXPECT_EQ(klage(beim_start(daten, schutz)), daten.string() + ": kaputt");
  fehler = "";
  fs::create_symlink("/", daten / "index/link");
  EXPECT_EQ(klage(beim_start(daten, schutz)),
            "Verknüpfung im Datenverzeichnis: " + (daten / "index/link").string());
}

TEST_F(Datenschutz, AWishThatCannotBeFulfilledDoesNotHoldUpTheStart) {
  fehler = "geht hier nicht";
  EXPECT_EQ(klage(anfordern(daten, schutz)), "geht hier nicht");
  EXPECT_TRUE(fs::is_empty(daten));  // the file it was tried on is gone
  schreiben("efs.anfordern");
  ok(beim_start(daten, schutz));
  EXPECT_FALSE(stand(daten).angefordert);
  EXPECT_EQ(stand(daten).fehler, daten.string() + ": geht hier nicht");
}

TEST(Rueckmeldungen, TheBodyHasTheCircumstancesAndTheLog) {
  Rueckmeldung meldung{.titel = "Titel", .text = " Es klemmt. ", .system = "Linux"};
  EXPECT_EQ(meldung.rumpf(), "Es klemmt.\n\n---\n\n* Fassung: —\n* System: Linux\n* Postfächer: —\n");
  meldung.protokoll = " a\nb\n\n";
  EXPECT_TRUE(
      meldung.rumpf().ends_with("* Postfächer: —\n\n<details><summary>Leistungsprotokoll (letzte "
                                "Zeilen)</summary>\n\n```\n a\nb\n```\n\n"
                                "</details>\n"));
  EXPECT_EQ(klage(meldung.taugt()), "");
  for (int i = 0; i < 160; ++i) meldung.titel += i < 155 ? "ä" : " ";
  EXPECT_EQ(klage(meldung.taugt()), "Die Überschrift ist zu lang — sie soll in eine Zeile passen.");
}

TEST(Rueckmeldungen, TheLogIsCutAtTheBeginningOfALine) {
  std::string protokoll;
  for (int i = 0; i < 1999; ++i) protokoll += "ü\n";
  EXPECT_EQ(protokoll_kuerzen(protokoll + "xy"), protokoll + "xy");
  const std::string gekuerzt = protokoll_kuerzen("Anfang" + protokoll + "xy");
  EXPECT_EQ(gekuerzt, "… (gekürzt)\n" + protokoll.substr(3) + "xy");
  EXPECT_EQ(protokoll_kuerzen(std::string(4001, 'x')), "… (gekürzt)\n" + std::string(4000, 'x'));
}

TEST(Rueckmeldungen, ATicketNeedsItsAddress) {
  EXPECT_EQ(base::from_json<Vorgang>(R"({"url":"https://x"})").value().nummer, 0u);
  EXPECT_FALSE(base::from_json<Vorgang>(R"({"nummer":1})"));
}

TEST(Rueckmeldungen, GoToTheServiceAndNowhereElse) {
  struct Meldestelle : server::Service {
    server::Response antwort;
    server::Response answer(const server::Request&) override { return antwort; }
  };
  const auto stelle = std::make_shared<Meldestelle>();
  const server::HttpServer dienst(stelle, /*tls=*/true);
  const base::http::Client netz({.ca_files = {server::ca_file()}});
  const Rueckmeldung meldung{.titel = " Titel ", .text = "Es klemmt.", .art = "fehler "};
  const auto gesendet = [&](int status, std::string text) {
    stelle->antwort = {.status = status, .headers = {}, .body = std::move(text), .stream = {}};
    return senden(netz, " " + dienst.url() + "/vorgang ", meldung);
  };

  EXPECT_EQ(ok(gesendet(201, R"({"url":"https://x/12","nummer":12,"neu":true})")).nummer, 12u);
  EXPECT_EQ(dienst.log().at(0).body,
            R"({"art":"fehler","rumpf":)" + base::to_json(meldung.rumpf()) + R"(,"titel":"Titel"})");
  EXPECT_EQ(klage(gesendet(500, std::string(1000, 'x'))),
            "Der Dienst lehnte ab (500 Internal Server Error). " + std::string(300, 'x'));
  EXPECT_THAT(klage(gesendet(200, "<html>")),
              testing::MatchesRegex("Die Antwort des Dienstes war nicht zu lesen: .*\\. Er sagte: <html>"));

  const auto ohne = [&](std::string_view ziel, const Rueckmeldung& was) {
    return klage(senden(netz, ziel, was));
  };
  EXPECT_THAT(ohne(" ", {}), testing::StartsWith("Für Rückmeldungen ist noch keine Adresse hinterlegt"));
  EXPECT_EQ(ohne("HTTPS://x", meldung), "Die Adresse für Rückmeldungen muss mit https:// beginnen.");
  EXPECT_THAT(ohne("https://localhost:1", {}), testing::StartsWith("Ohne Überschrift"));
  EXPECT_THAT(ohne("https://localhost:1", meldung), testing::StartsWith("Der Dienst war nicht erreichbar: "));
}
