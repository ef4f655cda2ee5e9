#include "plugin/seiten.h"

#include "plugin/paket.h"

namespace tamrek_plugin {
namespace {

using std::string;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

string inhalt(const Seiten& seiten, const string& pfad, const string& methode = "GET") {
  const auto antwort = seiten.antwort("plugkunden", {.methode = methode, .pfad = pfad});
  return antwort.status == 200 ? antwort.koerper : "";
}

TEST_F(ImLager, PagesAreServedFromTheVersionThatWasThereAtTheStart) {
  ASSERT_TRUE(einspielen({.weiteres = mit_seite}));
  const Seiten seiten(lager());
  const string seite = inhalt(seiten, "//index.html");
  EXPECT_EQ(
      seite,
      "<HEAD><link rel=stylesheet href=/_tamrek/ui.css><script src=/_tamrek/sdk.js></script></HEAD>Kunden");
  EXPECT_TRUE(seiten.aktiv(lager().laden("kunden")->manifest));

  ASSERT_TRUE(einspielen({.fassung = "2", .weiteres = mit_seite, .dateien{{"index.html", "neu"}}}));
  EXPECT_EQ(inhalt(seiten, "/index.html"), seite);
  EXPECT_FALSE(seiten.aktiv(lager().laden("kunden")->manifest));

  for (const string pfad :
       {"/", "/a//index.html", "/./index.html", "/index%2Ehtml", "/plugin.json", "/../1.0/index.html"})
    EXPECT_EQ(inhalt(seiten, pfad), "") << pfad;
  EXPECT_EQ(inhalt(seiten, "/index.html", "POST"), "");
}

TEST_F(ImLager, PagesThatAreNotWhatTheirListSaysAreNotServed) {
  const auto schemata = [&] { return Seiten(lager()).schemata(); };
  const auto klagen = [&] {
    const Seiten seiten(lager());
    std::vector<string> alle;
    for (const auto& plugin : lager().liste()) alle.push_back(seiten.klage(plugin->manifest));
    return alle;
  };
  ASSERT_TRUE(
      einspielen({.weiteres = mit_seite, .dateien{{"index.html", ""}, {"_tamrek/sdk.js", "eigenes"}}}));
  EXPECT_THAT(schemata(), IsEmpty());
  EXPECT_THAT(klagen(), ElementsAre(HasSubstr("_tamrek/sdk.js darf nicht")));
  ASSERT_TRUE(einspielen({.weiteres = mit_seite}));
  EXPECT_THAT(klagen(), ElementsAre(""));
  EXPECT_THAT(schemata(), ElementsAre("plugkunden"));

  const auto datei = lager().laden("kunden")->ordner / "index.html";
  std::filesystem::rename(datei, ordner / "draussen.html");
  std::filesystem::create_symlink(ordner / "draussen.html", datei);
  EXPECT_THAT(schemata(), IsEmpty());

  // Two plugins on one scheme would share an origin.
  ASSERT_TRUE(einspielen({.weiteres = mit_seite}));
  ASSERT_TRUE(einspielen({.kennung = "zweite", .weiteres = mit_seite}));
  EXPECT_THAT(schemata(), IsEmpty());
  EXPECT_THAT(klagen(), Each(HasSubstr("plugkunden benutzt noch ein anderes Plugin")));
}

}  // namespace
}  // namespace tamrek_plugin
