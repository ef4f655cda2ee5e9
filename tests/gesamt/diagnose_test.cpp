// What users can tell the makers of the program, and what they give away with it.
#include "gesamt/gesamt.h"

using base::Json;
using testing::HasSubstr;
using testing::Not;

namespace {

// Gives a number to reports of faults only.
struct Meldestelle : server::Service {
  server::Response answer(const server::Request& request) override {
    const bool fehler = request.body.contains(R"("art":"fehler")");
    return {.status = 201,
            .headers = {},
            .body = fehler ? R"({"url":"https://vorgang.example/7","nummer":7})"
                           : R"({"url":"https://vorgang.example/wunsch"})",
            .stream = {}};
  }
};

using Diagnose = Gesamt;

TEST_F(Diagnose, AReportHoldsWhatWasShownAndTheLogNamesNobody) {
  starten();
  EXPECT_FALSE(exchange("ganz-falsches-Kennwort-123"));
  ASSERT_TRUE(exchange());
  // Much goes wrong with mail that nobody else should hear of.
  box.deliver("bernd@kunde.example", "Kündigung Meier", "Vertraulich!");
  rufen("sync_now");
  ews.fault({.kind = server::Fault::Kind::refuse, .match = "", .status = 500, .times = -1});
  rufen("senden", {{"an", Json::list({"bernd@kunde.example"})},
                   {"betreff", "Kündigung Meier"},
                   {"html", "<p>Vertraulich!</p>"}});
  (void)klage("sync_now");
  (void)klage("termin_speichern", {{"titel", "Kündigung Meier"},
                                   {"beginnMs", 1893456000000},
                                   {"endeMs", 1893459600000},
                                   {"ganztaegig", false},
                                   {"teilnehmer", Json::list()}});
  programm->schliessen();
  starten();
  (void)klage("sync_now");

  const server::HttpServer dienst(std::make_shared<Meldestelle>(), /*tls=*/true);
  rufen("rueckmeldung_ziel_setzen", {{"ziel", dienst.url() + "/vorgang"}});
  const Json umstaende = rufen("rueckmeldung_umstaende");
  const std::string protokoll = umstaende["protokoll"].text_or();
  EXPECT_THAT(protokoll, HasSubstr("\tstart\t0\tQXV Vemra"));
  EXPECT_THAT(protokoll, HasSubstr("termin_speichern: Postfach: Der Server meldet einen Fehler (500)"));
  EXPECT_THAT(protokoll, HasSubstr("\tfehler\t0\tSynchronisierung: "));
  for (const char* geheimnis : {"anna", "bernd", "Meier", "Vertraulich", "geheim", "Kennwort-123"})
    EXPECT_THAT(protokoll, Not(HasSubstr(geheimnis)));

  rufen("protokoll_marke", {{"text", "erst danach"}});
  const Json vorgang = rufen("rueckmeldung_senden", {{"titel", "Suche"},
                                                     {"text", "Sie klemmt."},
                                                     {"art", "fehler"},
                                                     {"mitProtokoll", true},
                                                     {"protokoll", protokoll}});
  EXPECT_EQ(vorgang["nummer"], Json(7));
  const std::string gesendet = Json::parse(dienst.log().at(0).body).value()["rumpf"].text_or();
  for (const char* jedes : {"fassung", "system", "postfaecher", "protokoll"})
    EXPECT_THAT(gesendet, HasSubstr(umstaende[jedes].text_or())) << jedes;
  EXPECT_THAT(gesendet, Not(HasSubstr("erst danach")));

  const Json wunsch =
      rufen("rueckmeldung_senden",
            {{"titel", "Größere Schrift"}, {"text", "Bitte."}, {"art", "wunsch"}, {"mitProtokoll", false}});
  EXPECT_EQ(wunsch["nummer"], Json(0));
}

}  // namespace
