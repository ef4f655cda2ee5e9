#include "diktat/hoerer.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/datei.h"
#include "base/testordner.h"
#include "base/unicode.h"
#include "diktat/modell.h"
#include "diktat/vergleich.h"

namespace tamrek_diktat {
namespace {

using diktat_test::Modell;
using testing::HasSubstr;

std::string text_aus(const std::vector<diktat_test::Niederschrift>& fenster) {
  std::string text;
  for (const auto& eines : fenster) {
    std::string worte;
    for (const unsigned stueck : eines.stuecke)
      if (stueck < Modell::worte().size()) worte += Modell::worte()[stueck].second;
    const std::string_view rein = base::trim(worte);
    if (!text.empty() && !rein.empty()) text += ' ';
    text += rein;
  }
  return text;
}

struct Fall {
  size_t tonlagen;
  const char* zahl;
  double sekunden;
  unsigned saat;
};
void PrintTo(const Fall& fall, std::ostream* out) {
  *out << fall.tonlagen << fall.zahl;
}

class Netzvergleich : public testing::TestWithParam<Fall> {};

TEST_P(Netzvergleich, AgreesWithAPlainReference) {
  const auto& [tonlagen, zahl, sekunden, saat] = GetParam();
  const Modell modell(tonlagen, zahl, saat);
  const Testordner ordner;
  const Modellpfade pfade = modell.schreiben(ordner.pfad);
  const std::vector<float> aufnahme = diktat_test::ton(sekunden);
  const auto erwartet = diktat_test::niederschreiben(modell, aufnahme);

  const auto hoerer = Hoerer::laden(pfade);
  ASSERT_TRUE(hoerer) << hoerer.error().text();
  const auto text = hoerer->umschreiben(aufnahme);
  ASSERT_TRUE(text) << text.error().text();
  EXPECT_EQ(*text, text_aus(erwartet));
  EXPECT_GT(text->size(), 20);

  auto aufbau = base::from_json<Aufbau>(modell.masse.konfiguration({}));
  const auto netz = Netz::bauen(*Gewichte::oeffnen(pfade.gewichte), *aufbau);
  ASSERT_TRUE(netz) << netz.error();
  Kerne kerne;
  const std::vector<float> bilder = Klang(tonlagen).bilder(kerne, aufnahme);
  ASSERT_EQ(bilder.size(), erwartet.size() * fenster_bilder * tonlagen);
  double abstand = 0;
  for (size_t i = 0; i < erwartet.size(); ++i) {
    auto mitschrift = netz->hoeren(kerne, bilder.data() + i * fenster_bilder * tonlagen);
    for (const char* zeichen : {"<|startoftranscript|>", "<|de|>", "<|transcribe|>", "<|notimestamps|>"})
      ASSERT_TRUE(netz->schreiben(kerne, mitschrift, Modell::nummer(zeichen)));
    for (size_t s = 0; s < erwartet[i].logits.size(); ++s) {
      if (s > 0) {
        ASSERT_TRUE(netz->schreiben(kerne, mitschrift, erwartet[i].stuecke[s - 1]));
      }
      const std::vector<float> logits = netz->naechstes(kerne, mitschrift);
      ASSERT_EQ(logits.size(), erwartet[i].logits[s].size());
      for (size_t l = 0; l < logits.size(); ++l)
        abstand = std::max(abstand, std::abs(logits[l] - erwartet[i].logits[s][l]));
    }
  }
  EXPECT_LT(abstand, 1e-3);
  RecordProperty("abstand", std::to_string(abstand));
}

INSTANTIATE_TEST_SUITE_P(Modelle, Netzvergleich,
                         testing::Values(Fall{80, "F32", 31, 1}, Fall{128, "F16", 10, 3},
                                         Fall{80, "BF16", 2.5, 5}),
                         [](const auto& fall) { return fall.param.zahl; });

}  // namespace
}  // namespace tamrek_diktat
