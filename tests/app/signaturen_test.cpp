#include <gmock/gmock.h>

#include "app/dto/signatur.h"
#include "app/leser.h"
#include "app/leser/signaturen.h"
#include "postfach/anbieter.h"
#include "store/konten.h"

namespace tamrek_app {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

TEST(Signaturen, ComeBackCleanAndStaySmall) {
  Leser leser = OK(Leser::fluechtig());
  EXPECT_TRUE(OK(signaturen(leser)).empty());
  OK(signaturen_setzen(leser, {{" Kurz ", "<b>Eva</b><script>x</script>", "a@b.de", true, false}}));
  EXPECT_EQ(
      OK(meta(leser.store(), "signaturen")),
      R"([{"name":" Kurz ","html":"<b>Eva</b>","konto":"a@b.de","standard":true,"standardAntwort":false}])");

  // All names are looked at before any size.
  const std::string gross(1'000'001, 'x');
  EXPECT_EQ(signaturen_setzen(leser, {{"A", gross}, {" ", ""}}).error().text(),
            "Ablage: Jede Signatur braucht einen Namen.");
  EXPECT_THAT(signaturen_setzen(leser, {{" A ", gross}}).error().text(),
              StartsWith("Ablage: Die Signatur „A\" ist 976 KB gross — mehr als 976 KB geht nicht"));
  EXPECT_EQ(OK(signaturen(leser)).size(), 1u);
  OK(signaturen_setzen(leser, {{"A", gross.substr(1)}}));

  // Somebody else wrote the file.
  OK(set_meta(leser.store(), "signaturen", R"([{"name":"A","html":"<img src=x onerror=alert(1)>"}])"));
  EXPECT_EQ(OK(signaturen(leser)).at(0).html, "<img>");
  OK(set_meta(leser.store(), "signaturen", R"([{"name":"A"}])"));
  EXPECT_TRUE(OK(signaturen(leser)).empty());
}

TEST(Signaturen, DetailsCarryOnlyEmbeddedLogos) {
  Leser leser = OK(Leser::fluechtig());
  EXPECT_EQ(OK(signatur_angaben(leser)).farbe, "");
  const std::string kopf = "data:image/svg+xml;base64,";
  OK(signatur_angaben_setzen(
      leser, {.name = "Eva", .farbe = "#a0B1c2", .logo = kopf + std::string(300'000 - kopf.size(), 'A')}));
  for (const char* farbe : {"#abc", "red", "#12345g"})
    EXPECT_EQ(signatur_angaben_setzen(leser, {.farbe = farbe}).error().text(),
              "Ablage: „" + std::string(farbe) + "\" ist keine Farbe der Form #rrggbb.");
  for (const char* logo : {"https://x.de/l.png", "data:image/png;base64,",
                           "DATA:image/png;base64,QQ==", "data:image/svg+xml,<svg>", "data:image/;base64,QQ",
                           "data:image/png;base64,Q\"onload=x"})
    EXPECT_THAT(signatur_angaben_setzen(leser, {.logo = logo}).error().text(),
                HasSubstr("eingebettetes Bild"));
  EXPECT_THAT(
      signatur_angaben_setzen(leser, {.logo = kopf + std::string(300'001 - kopf.size(), 'A')}).error().text(),
      StartsWith("Ablage: Das Logo ist 292 KB gross — mehr als 292 KB geht nicht"));
  EXPECT_EQ(OK(signatur_angaben(leser)).name, "Eva");
}

}  // namespace
}  // namespace tamrek_app
