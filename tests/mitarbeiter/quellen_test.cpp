#include "mitarbeiter/quellen.h"

#include "mitarbeiter/fadenpflege.h"
#include "mitarbeiter/gedaechtnis_umgebung.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::HasSubstr;

struct Probesystem : Quellenleser {
  std::string kennung;
  Json antwort;
  std::function<void()> waehrenddessen;
  Result<std::string> abdruck(const Fachreferenz&) override { return kennung; }
  Result<Json> lesen(const Fachreferenz&, const std::string&) override {
    if (waehrenddessen) waehrenddessen();
    if (antwort.is_null()) return std::unexpected("geheime Einzelheit");
    return antwort;
  }
};

struct Quellen : Gedaechtnis {
  int64_t budget = lernen({"Atlas", "atlas/budget", "Das Budget ist 5."});
  tamrek_app::anbindungen::Verbindung crm{
      .kennung = "crm",
      .name = "CRM",
      .basisUrl = "https://crm.example",
      .aktiv = true,
      .werkzeuge = {
          {.kennung = "projekt",
           .beschreibung = "liest",
           .aktiv = true,
           .wirkung = tamrek_app::anbindungen::Wirkung::lesen,
           .schema = Json::parse(R"({"type":"object","properties":{"id":{"type":"integer"}}})").value(),
           .pfad = "/projekt"}}};
  Probesystem system;

  Quellen() {
    EXPECT_EQ(tamrek_app::anbindungen::Konfiguration{.verbindungen = {crm}}.speichern(ordner),
              (std::expected<void, std::string>()));
    system.kennung = crm.abdruck();
  }
  Result<void> einrichten(const std::string& aendern = "") {
    Json referenz =
        Json::parse(
            R"({"anbindung":"crm","werkzeug":"projekt","mandant":"","konto":"","objekttyp":"Projekt",)"
            R"("kennung":"42","argumente":{"id":42},"kennungArgument":"/id","mandantArgument":"",)"
            R"("kontoArgument":"","kennungPfad":"/id","mandantPfad":"","kontoPfad":"","wertPfad":)"
            R"("/budget","erwarteterWert":5})")
            .value();
    if (!aendern.empty()) referenz.set(aendern, "anders");
    const Json befehl = Json::object(
        {{"art", "einstellen"},
         {"id", budget},
         {"einstellung", Json::object({{"wichtig", false}, {"intervallTage", 30}, {"referenz", referenz}})}});
    return pflege_befehl(speicher, hier, TRY(base::read_json<Pflegebefehl>(befehl)),
                         {.revision = revision(), .datenverzeichnis = ordner}, jetzt);
  }
};

TEST_F(Quellen, CompareOneFieldOfTheRightObject) {
  ok(einrichten());
  EXPECT_EQ(ok(fakten(speicher, hier))[0].pflege.zustand, "pruefen");
  const struct {
    const char *antwort, *status;
  } faelle[] = {{R"({"id":42,"budget":5})", "bestaetigt"},      {R"({"id":"42","budget":5})", "bestaetigt"},
                {R"({"id":42,"budget":5.0})", "abweichung"},    {R"({"id":42,"budget":7})", "abweichung"},
                {R"({"id":43,"budget":5})", "falsches_objekt"}, {R"({"budget":5})", "falsches_objekt"},
                {R"({"id":42})", "nicht_verfuegbar"},           {"null", "nicht_verfuegbar"}};
  for (const auto& [antwort, status] : faelle) {
    system.antwort = Json::parse(antwort).value();
    const auto geprueft = ok(quelle_pruefen(speicher, hier, budget, system));
    EXPECT_EQ(geprueft.pflege.pruefstatus, status) << antwort;
    EXPECT_EQ(geprueft.pflege.erneutPruefen, geprueft.pflege.pruefstatus != "bestaetigt") << antwort;
    EXPECT_FALSE(geprueft.hinweis.contains("geheim"));
    EXPECT_EQ(geprueft.revision, revision());
  }
  EXPECT_EQ(ok(fakten(speicher, hier))[0].text, "Das Budget ist 5.");

  system.antwort = Json::parse(R"({"id":42,"budget":5})").value();
  system.waehrenddessen = [&] { ok(speicher.revision_erhoehen(hier, jetzt)); };
  EXPECT_THAT(fehler(quelle_pruefen(speicher, hier, budget, system)), HasSubstr("Ergebnis verworfen"));
  EXPECT_EQ(ok(fakten(speicher, hier))[0].pflege.pruefstatus, "nicht_verfuegbar");
}

TEST_F(Quellen, AreOnlySetUpWhenTheAnswerCanBeChecked) {
  EXPECT_THAT(fehler(einrichten("anbindung")), HasSubstr("zuerst unter Anbindungen"));
  EXPECT_THAT(fehler(einrichten("werkzeug")), HasSubstr("Lesewerkzeug fehlt"));
  EXPECT_THAT(fehler(einrichten("kennung")), HasSubstr("Objektkennung"));
  EXPECT_THAT(fehler(einrichten("wertPfad")), HasSubstr("JSON-Pointer"));
  EXPECT_THAT(fehler(einrichten("argumente")), HasSubstr("braucht System"));
  EXPECT_THAT(fehler(quelle_pruefen(speicher, hier, budget, system)), HasSubstr("keine Fachquelle"));
}

}  // namespace
}  // namespace tamrek::mitarbeiter
