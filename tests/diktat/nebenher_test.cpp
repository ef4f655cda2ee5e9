#include "diktat/nebenher.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <chrono>
#include <fstream>
#include <random>
#include <thread>

#include "base/datei.h"
#include "base/testordner.h"
#include "diktat/hoerer.h"
#include "diktat/modell.h"

namespace tamrek_diktat {
namespace {

using diktat_test::Modell;
using testing::HasSubstr;
using testing::StartsWith;

const std::string unbrauchbar_satz = "Das Diktatmodell ist unbrauchbar: ";

struct Nebenher : testing::Test {
  std::expected<std::string, std::string> umschreiben(size_t mal = 1) {
    std::vector<float> aufnahme;
    for (const std::vector<float> eine = diktat_test::ton(1); mal > 0; --mal)
      aufnahme.insert(aufnahme.end(), eine.begin(), eine.end());
    return nebenher_umschreiben(pfade, aufnahme, stop.get_token(),
                                [&](const std::string& bisher) { gezeigt.push_back(bisher); });
  }

  const Testordner ordner;
  const Modell modell{80, "F16", 3};
  const Modellpfade pfade = modell.schreiben(ordner.pfad);
  std::stop_source stop;
  std::vector<std::string> gezeigt;
};

TEST_F(Nebenher, AnswersWhatTheModelWrites) {
  const auto hier = Hoerer::laden(pfade)->umschreiben(diktat_test::ton(1));
  const auto dort = umschreiben();
  ASSERT_TRUE(dort) << dort.error();
  EXPECT_EQ(*dort, *hier);
  EXPECT_GT(dort->size(), 20);

  const auto lang = umschreiben(60);  // two of the model's windows
  ASSERT_TRUE(lang) << lang.error();
  EXPECT_EQ(gezeigt[0], *dort);
  EXPECT_THAT(*lang, StartsWith(gezeigt[1])) << "what there was so far";
  EXPECT_EQ(gezeigt.back(), *lang);
}

TEST_F(Nebenher, ABrokenModelEndsWithItsSentence) {
  const std::string gewichte = modell.gewichte(), worte = Modell::tokenizer(),
                    aufbau = modell.masse.konfiguration({});
  const auto ersetzt = [](std::string text, const std::string& alt, const std::string& neu) {
    const size_t stelle = text.find(alt);
    EXPECT_NE(stelle, std::string::npos) << alt;
    return text.replace(stelle, alt.size(), neu);
  };
  const auto masse = [&](auto&& aendern) {
    diktat_test::Masse andere = modell.masse;
    aendern(andere);
    return andere.konfiguration({});
  };
  using Masse = diktat_test::Masse;
  const struct {
    const std::filesystem::path& datei;
    std::string inhalt, satz;
  } faelle[] = {
      {pfade.konfiguration, "", "config.json ist unlesbar: "},
      {pfade.konfiguration, "[]", "config.json ist unlesbar: "},
      {pfade.konfiguration, masse([](Masse& m) { m.koepfe = 0; }),
       "Das Netz liess sich nicht aufbauen: d_model 32"},
      {pfade.konfiguration, masse([](Masse& m) { m.koepfe = 5; }),
       "Das Netz liess sich nicht aufbauen: d_model 32"},
      {pfade.konfiguration, masse([](Masse& m) { m.breite = 4'000'000'000; }),
       "Das Netz liess sich nicht aufbauen: model.encoder.conv1.weight"},
      {pfade.konfiguration, masse([](Masse& m) { m.hoerschichten = 4'000'000'000; }),
       "Das Netz liess sich nicht aufbauen: model.encoder.layers.2."},
      {pfade.konfiguration, masse([](Masse& m) { m.tonlagen = 128; }),
       "Das Netz liess sich nicht aufbauen: model.encoder.conv1.weight"},
      {pfade.tokenizer, "", "tokenizer.json: "},
      {pfade.tokenizer, R"({"added_tokens":[],"model":{"vocab":[]}})", "tokenizer.json: "},
      {pfade.tokenizer, Modell::tokenizer({"<|de|>", "<|notimestamps|>"}),
       "Im Wortschatz fehlt <|notimestamps|>."},
      {pfade.gewichte, "", "model.safetensors: die Datei ist zu kurz"},
      {pfade.gewichte, std::string(8, '\xff'), "model.safetensors: die Datei ist abgeschnitten"},
      {pfade.gewichte, std::string(8, '\0') + "{}", "model.safetensors: "},
      {pfade.gewichte, gewichte.substr(0, gewichte.size() - 1), "model.safetensors: "},
      {pfade.gewichte, ersetzt(gewichte, "[0,", "[9,"), "model.safetensors: "},
      {pfade.gewichte, ersetzt(gewichte, "\"F16\"", "\"F32\""), "model.safetensors: "},
      {pfade.gewichte, ersetzt(gewichte, "model.decoder", "model.dekoder"),
       "Das Netz liess sich nicht aufbauen: "},
  };
  for (const auto& [datei, inhalt, satz] : faelle) {
    SCOPED_TRACE(datei.filename().string() + ": " + inhalt.substr(0, 300));
    const std::string heil = *base::datei_lesen(datei);
    diktat_test::datei(datei, inhalt);
    const auto text = umschreiben();
    ASSERT_FALSE(text);
    EXPECT_THAT(text.error(), StartsWith(unbrauchbar_satz + satz));
    diktat_test::datei(datei, heil);
  }
  std::filesystem::remove(pfade.tokenizer);
  EXPECT_THAT(umschreiben().error(), StartsWith("Es ist kein Diktatmodell eingespielt."));
}

// Sixty-four pitches are refused last, when all else is as it should be.
TEST(Hoerer, HearsEightyOrAHundredAndTwentyEightPitches) {
  const Testordner ordner;
  EXPECT_EQ(Hoerer::laden(Modell(64).schreiben(ordner.pfad)).error().text(),
            unbrauchbar_satz + "Das Modell verlangt 64 Mel-Bänder; mitgeliefert sind 80 und 128.");
}

TEST_F(Nebenher, RandomDamageNeverCrashesTheLoading) {
  std::mt19937 zufall(5);
  for (const auto* datei : {&pfade.gewichte, &pfade.tokenizer, &pfade.konfiguration}) {
    const std::string heil = *base::datei_lesen(*datei);
    const size_t kopf = std::min<size_t>(heil.size(), 8000);
    for (int i = 0; i < 150; ++i) {
      std::string kaputt = heil;
      for (unsigned n = zufall() % 4; n-- > 0;) kaputt[zufall() % kopf] = static_cast<char>(zufall());
      if (zufall() % 4 == 0) kaputt.resize(zufall() % kopf);
      if (zufall() % 2 == 0) kaputt[zufall() % 8] = static_cast<char>(zufall());
      diktat_test::datei(*datei, kaputt);
      const auto hoerer = Hoerer::laden(pfade);
      EXPECT_TRUE(hoerer || !hoerer.error().text().empty());
    }
    diktat_test::datei(*datei, heil);
  }
}

TEST_F(Nebenher, AFileThatVanishesUnderTheSumsEndsOnlyThem) {
  // Long enough to be caught in the middle.
  std::jthread stutzen([&](const std::stop_token& genug) {
    while (!genug.stop_requested()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      std::error_code egal;
      std::filesystem::resize_file(pfade.gewichte, 4096, egal);
    }
  });
  const auto text = umschreiben(3000);
  ASSERT_FALSE(text);
  EXPECT_FALSE(text.error().empty());
}

TEST_F(Nebenher, StopsAtOnce) {
  std::jthread auflegen([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    stop.request_stop();
  });
  const auto text = umschreiben(3000);  // would take minutes
  ASSERT_FALSE(text);
  EXPECT_EQ(text.error(), "Das Diktat brach ab: es wurde beendet.");
}

}  // namespace
}  // namespace tamrek_diktat
