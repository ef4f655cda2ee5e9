#include "mitarbeiter/bedeutung.h"

#include "mitarbeiter/gedaechtnis_umgebung.h"

namespace tamrek::mitarbeiter {
namespace {

using base::Json;
using testing::HasSubstr;

// Knows two subjects: money and everything else.
class Probemodell : public Einbetter {
public:
  const std::string& raum() const override { return raum_; }
  Result<std::vector<Vektor>> einbetten(const std::vector<std::string>& texte) override {
    ++fragen;
    gefragt = texte.size();
    if (waehrenddessen) waehrenddessen();
    if (kaputt) return std::unexpected("Modell aus.");
    std::vector<Vektor> alle;
    for (const std::string& text : texte) {
      const bool geld = text.contains("Budget") || text.contains("Kosten");
      alle.push_back({geld ? 3.0F : 0.1F, geld ? 0.1F : 3.0F});
    }
    return alle;
  }
  int fragen = 0;
  size_t gefragt = 0;
  bool kaputt = false;
  std::function<void()> waehrenddessen;

private:
  const std::string raum_ = "probe";
};

TEST_F(Gedaechtnis, FindsByMeaningWhatUsesOtherWords) {
  lernen({"Atlas", "atlas/budget", "Das Budget ist 5.000 Euro."});
  for (int i = 0; i < 39; ++i)
    lernen({"Anderes", ("anderes/" + std::to_string(i)).c_str(), ("Farbe " + std::to_string(i)).c_str()});
  Probemodell modell;
  EXPECT_EQ(ok(gedaechtnis_suchen(speicher, hier, "Kosten"))["erinnerungen"].size(), 0u);
  EXPECT_EQ(ok(gedaechtnis_suchen(speicher, hier, "Kosten", &modell))["indexiert"], Json(32));
  EXPECT_EQ(modell.gefragt, 32u);
  Json gefunden = ok(gedaechtnis_suchen(speicher, hier, "Kosten", &modell));
  EXPECT_EQ(modell.gefragt, 8u);
  EXPECT_EQ(gefunden["indexiert"], Json(40));
  EXPECT_EQ(gefunden["modus"], Json("hybrid"));
  ASSERT_EQ(gefunden["erinnerungen"].size(), 1u);
  EXPECT_EQ(gefunden["erinnerungen"].at(0)["text"], Json("Das Budget ist 5.000 Euro."));
  modell.fragen = 0;  // only the question is new
  EXPECT_EQ(ok(gedaechtnis_suchen(speicher, hier, "Kosten", &modell))["erinnerungen"],
            gefunden["erinnerungen"]);
  EXPECT_EQ(modell.fragen, 1);

  modell.waehrenddessen = [&] { ok(speicher.revision_erhoehen(hier, jetzt)); };
  EXPECT_THAT(fehler(gedaechtnis_suchen(speicher, hier, "Kosten", &modell)), HasSubstr("wiederholen"));
  modell.waehrenddessen = nullptr;
  modell.kaputt = true;
  gefunden = ok(gedaechtnis_suchen(speicher, hier, "Budget", &modell));
  EXPECT_EQ(gefunden["suchHinweis"], Json("Modell aus."));
  EXPECT_EQ(gefunden["erinnerungen"].size(), 1u);
}

TEST_F(Gedaechtnis, ReadsKeptVectorsAndMakesDamagedOnesAgain) {
  lernen({"Atlas", "atlas/budget", "Das Budget ist 5.000 Euro."});
  Probemodell modell;
  ok(gedaechtnis_suchen(speicher, hier, "Kosten", &modell));
  const Json gespeichert =
      *Json::parse(speicher.db().one<std::string>("SELECT vektor FROM gedaechtnis_vektoren").value());
  const auto gemeint = ok(normalisieren({3.0F, 0.1F}));
  ASSERT_EQ(gespeichert.size(), 2u);
  for (size_t i = 0; i < 2; ++i) EXPECT_EQ(static_cast<float>(*gespeichert.at(i).real()), gemeint[i]);

  struct Fall {
    const char* vektor;
    bool gefunden, neu;
  };
  for (const auto& [vektor, gefunden, neu] :
       std::vector<Fall>{{"[ 9.99444604e-01, 3.33148204e-02]", true, false},
                         {"[ 1.00000000e+00, 0.00000000e+00]", true, false},
                         {"[-9.99444604e-01, 3.33148204e-02]", false, false},
                         {"[ 1.00000000e-04,-1.00000000e+00]", false, false},
                         {"[ 0.00000000e+00, 0.00000000e+00]", true, true},
                         {"[ 9.99444604e-01]", true, true},
                         {"[ 9.99444604e-01, 3.33148204e-02, 3.33148204e-02]", true, true},
                         {"[ 9.99444604e-01, 3.3314x204e-02]", true, true},
                         {"[ 9.99444604e-01; 3.33148204e-02]", true, true},
                         {"[9994,333]", true, true},
                         {"", true, true}}) {
    SCOPED_TRACE(vektor);
    ASSERT_TRUE(speicher.db().run("UPDATE gedaechtnis_vektoren SET vektor=?", std::string(vektor)));
    modell.fragen = 0;
    EXPECT_EQ(ok(gedaechtnis_suchen(speicher, hier, "Kosten", &modell))["erinnerungen"].size(),
              gefunden ? 1u : 0u);
    EXPECT_EQ(modell.fragen, neu ? 2 : 1);
  }
}

}  // namespace
}  // namespace tamrek::mitarbeiter
