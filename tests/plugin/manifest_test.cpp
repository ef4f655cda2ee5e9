#include "plugin/manifest.h"

#include <gmock/gmock.h>

#include "base/unicode.h"
#include "plugin/nachschub.h"

namespace tamrek_plugin {
namespace {

using std::string;
using testing::HasSubstr;

const string gutes =
    R"({"kennung":"kunden","name":"Kundenakte","fassung":"1.0","vertrag":2,"schema":"plugkunden",
  "einstieg":"index.html","rechte":["mail-lesen"],"endungen":["docx"],"vorlagen":{"docx":"leer.docx"},
  "nachschub":"https://firma.example/kunden.json","neuerdings":1,
  "ui":{"vertrag":1,"beitraege":[{"id":"akte","ort":"mail-kontext","titel":"Kunde","icon":"user","seite":"a/akte.html"}]}})";

TEST(Manifest, TheFirstThingThatIsWrongIsNamed) {
  const auto manifest = base::from_json<Manifest>(gutes);
  ASSERT_TRUE(manifest) << manifest.error().text();
  ASSERT_TRUE(manifest->pruefen()) << manifest->pruefen().error().text();
  EXPECT_TRUE(manifest->bearbeitet("Angebot.DOCX "));
  EXPECT_FALSE(manifest->bearbeitet(".docx"));
  EXPECT_EQ(manifest->vorlage("DocX"), "leer.docx");

  string umlaute;
  for (int i = 0; i < 31; ++i) umlaute += "ü";
  const struct {
    string alt, neu, grund;
  } faelle[] = {
      {"plugkunden", "plug", "UI-Vertrag 1 benötigt ein eigenes plug…-Schema und 1–16 Beiträge."},
      {"plugkunden", "tamrek", "UI-Vertrag 1 benötigt"},
      {"\"mail-kontext\"", "\"Sidebar\"", "Ungültiger oder doppelter UI-Beitrag."},
      {"[\"mail-lesen\"]", "[]", "Mail-Kontext benötigt das Recht mail-lesen."},
      {"[\"mail-lesen\"]", R"(["mail-lesen","alles"])", "verlangt das Recht „alles“, das es nicht gibt."},
      {"[\"mail-lesen\"]", R"(["mail-lesen","dokumente-bearbeiten"])",
       "„dokumente-bearbeiten“, das es nicht gibt."},
      {"a/akte.html", "a/../../akte.html", "„ui.seite“ ist kein Pfad im Paket"},
      {"a/akte.html", "akte.htm", "Eine Plugin-Seite muss auf .html enden."},
      {"\"kunden\"", "\"kunden-\"", "„kennung“ fängt oder endet mit einem Strich."},
      {"Kundenakte", umlaute, "„name“ fehlt oder ist zu lang."},
      {"Kundenakte", "Bank\u202Etkarb", "„name“ enthält Zeichen, die man nicht sieht."},
      {R"("id":"akte")", R"("id":"akte","mehr":1)", "unknown field `mehr`"},
      {R"("kennung":"kunden")", R"("kennung":"kunden","kennung":"andere")", "duplicate field `kennung`"},
  };
  for (const auto& fall : faelle) {
    const auto gelesen = base::from_json<Manifest>(base::replace_all(gutes, fall.alt, fall.neu));
    const auto geprueft =
        gelesen ? gelesen->pruefen() : tamrek_app::Result<void>(scheitern(gelesen.error().text()));
    ASSERT_FALSE(geprueft) << fall.neu;
    EXPECT_THAT(geprueft.error().text(), HasSubstr(fall.grund));
  }
}

TEST(Nachschub, OnlyAnotherVersionOfTheSamePluginOverHttpsIsAnUpdate) {
  const Manifest installiert = *base::from_json<Manifest>(gutes);
  const auto lesen = [&](const string& kennung, const string& fassung, const string& paket) {
    return nachschub_lesen(
        R"({"kennung":")" + kennung + R"(","fassung":")" + fassung + R"(","paket":")" + paket + "\"}",
        installiert);
  };
  EXPECT_EQ((*lesen("kunden", "0.9", "https://x/k.zip"))->fassung, "0.9");
  EXPECT_EQ(*lesen("kunden", "1.0", "https://x/k.zip"), std::nullopt);
  EXPECT_THAT(lesen("andere", "2", "https://x/k.zip").error().text(), HasSubstr("wäre ein anderes Paket"));
  EXPECT_THAT(lesen("kunden", "2", "http://x/k.zip").error().text(), HasSubstr("nicht über https"));
  EXPECT_THAT(lesen("kunden", "..", "https://x/k.zip").error().text(),
              HasSubstr("„fassung“ enthält Zeichen"));
}

}  // namespace
}  // namespace tamrek_plugin
