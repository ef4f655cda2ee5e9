// The catalogue of fonts, checked against what fontconfig says about the fonts of this computer.
#include <fontconfig/fontconfig.h>
#include <gmock/gmock.h>

#include <filesystem>
#include <set>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/testordner.h"
#include "dokument/schnitte.h"
#include "dokument/schriftkatalog.h"

using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
namespace fs = std::filesystem;
namespace schriftkatalog = tamrek_dokument::schriftkatalog;

namespace {

const std::string paketliste = R"(window["__fonts_files"] = [
"000",
"001"
];
window["__fonts_infos"] = [
  ["Hausschrift",0,0,-1,-1,1,0,-1,-1],
];
window["g_fonts_selection_bin"] = "AQAAAHNhdHo=";
)";

struct Schriften : testing::Test {
  const Testordner eigener;
  const fs::path& ordner = eigener.pfad;
};

TEST_F(Schriften, FacesAreWhatFontconfigSays) {
  size_t geprueft = 0;
  for (const fs::path& datei : schriftkatalog::dateien()) {
    const auto schnitte = tamrek_dokument::schnitte_lesen(base::datei_lesen(datei).value(), 7);
    ASSERT_TRUE(schnitte) << datei;
    for (const auto& schnitt : *schnitte) {
      int zahl = 0;
      FcPattern* muster = FcFreeTypeQuery(reinterpret_cast<const FcChar8*>(datei.c_str()),
                                          static_cast<int>(schnitt.nummer), nullptr, &zahl);
      ASSERT_TRUE(muster) << datei;
      std::set<std::string> familien;
      FcChar8* familie = nullptr;
      for (int i = 0; FcPatternGetString(muster, FC_FAMILY, i, &familie) == FcResultMatch; ++i)
        familien.insert(reinterpret_cast<const char*>(familie));
      int neigung = 0;
      FcPatternGetInteger(muster, FC_SLANT, 0, &neigung);
      EXPECT_THAT(familien, testing::Contains(schnitt.familie)) << datei;
      EXPECT_EQ(schnitt.kursiv, neigung != FC_SLANT_ROMAN) << datei;
      EXPECT_EQ(schnitte->size(), static_cast<size_t>(zahl)) << datei;
      FcPatternDestroy(muster);
      ++geprueft;
    }
  }
  EXPECT_GT(geprueft, 0);
}

TEST_F(Schriften, TheCatalogueKeepsThePackagesFontsAndAddsOthers) {
  const auto dateien = schriftkatalog::dateien();
  const auto katalog = schriftkatalog::erzeugen(paketliste, ordner, dateien, "k1").value();
  EXPECT_THAT(katalog.klagen, IsEmpty());
  EXPECT_EQ(katalog.neue_dateien, dateien.size());
  ASSERT_THAT(katalog.dateien, SizeIs(2 + dateien.size()));
  EXPECT_EQ(katalog.dateien[1].id, "k1/001");
  EXPECT_TRUE(katalog.dateien[1].verkleidet);
  EXPECT_EQ(katalog.dateien[2].id, "k1/002");
  EXPECT_EQ(katalog.dateien[2].pfad, dateien[0].string());
  EXPECT_THAT(katalog.text, HasSubstr("[\n[\"Hausschrift\",0,0,-1,-1,1,0,-1,-1],\n[\""));

  // The same fonts again are known to a package that has them.
  std::string mit_allen = katalog.text;
  const auto zweiter = schriftkatalog::erzeugen(mit_allen, ordner, dateien, "k2").value();
  EXPECT_EQ(zweiter.neue_familien, 0);
  EXPECT_EQ(zweiter.neue_dateien, 0);

  // Kept for this package only, and not beside an older catalogue.
  const fs::path wurzel = ordner / "katalog";
  ASSERT_TRUE(schriftkatalog::ablegen(wurzel, katalog, "k1", "editor 1", "summe"));
  EXPECT_EQ(schriftkatalog::abgelegt_holen(wurzel, "editor 1", "summe")->text, katalog.text);
  EXPECT_FALSE(schriftkatalog::abgelegt_holen(wurzel, "editor 2", "summe"));
  ASSERT_TRUE(schriftkatalog::ablegen(wurzel, zweiter, "k2", "editor 1", "summe"));
  ASSERT_TRUE(base::datei_ersetzen(wurzel / "AllFonts.js", katalog.text));
  EXPECT_FALSE(schriftkatalog::abgelegt_holen(wurzel, "editor 1", "summe"));
  EXPECT_TRUE(schriftkatalog::verwerfen(wurzel));
  EXPECT_TRUE(schriftkatalog::verwerfen(wurzel));
}

TEST_F(Schriften, BrokenFilesCostOnlyThemselves) {
  const fs::path echte = schriftkatalog::dateien().at(0);
  const std::string inhalt = base::datei_lesen(echte).value();
  for (size_t laenge : {size_t{100}, inhalt.size() / 2, inhalt.size() - 1})
    (void)tamrek_dokument::schnitte_lesen(inhalt.substr(0, laenge), 0);
  std::string endlos = "ttcf" + std::string(100, '\xff');
  EXPECT_FALSE(tamrek_dokument::schnitte_lesen(endlos, 0));
  const fs::path kaputt = ordner / "kaputt.ttf";
  ASSERT_TRUE(base::datei_ersetzen(kaputt, endlos));
  const auto katalog = schriftkatalog::erzeugen(paketliste, ordner, {kaputt, echte}, "k1").value();
  EXPECT_THAT(katalog.klagen, testing::ElementsAre(kaputt.string() + ": keine lesbare Schrift darin"));
  EXPECT_EQ(katalog.neue_dateien, 1);

  EXPECT_FALSE(schriftkatalog::erzeugen("", ordner, {}, "k1"));
  EXPECT_FALSE(schriftkatalog::erzeugen(paketliste, ordner, {}, "k/1"));
}

TEST_F(Schriften, TheKeyComesFromThePackagesOwnFonts) {
  const std::string ohne(16, '\0'), schluessel = base::random_bytes(16);
  EXPECT_EQ(schriftkatalog::schluessel_finden(ordner), ohne);
  for (const std::string& einer : {schluessel, ohne}) {
    int nummer = 0;
    for (const fs::path& datei : schriftkatalog::dateien()) {
      std::string schrift = base::datei_lesen(datei).value();
      schriftkatalog::verkleiden(schrift, einer);
      ASSERT_TRUE(base::datei_ersetzen(ordner / std::to_string(nummer++), schrift));
    }
    EXPECT_EQ(schriftkatalog::schluessel_finden(ordner), einer);
  }
}

}  // namespace
