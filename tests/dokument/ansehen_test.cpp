#include "dokument/ansehen.h"

#include <gmock/gmock.h>

#include "base/datei.h"
#include "dokument/klartext.h"
#include "dokument/medien.h"
#include "server/dateien.h"

namespace tamrek_dokument {
namespace {

using testing::HasSubstr;
using testing::StartsWith;
using namespace std::string_literals;

TEST(Klartext, FindsOutTheEncoding) {
  const std::tuple<std::string, const char*, const char*> faelle[] = {
      {"", "", "UTF-8"},
      {"\xEF\xBB\xBF"s + "größer\xFF", "größer\uFFFD", "UTF-8"},
      {"a\r\nb", "a\nb", "UTF-8"},
      {"H\xE4l \x80\x81", "Häl €\uFFFD", "Windows-1252"},
      {"\xFF\xFE"
       "A\0\x3D\xD8\x00\xDE\x00\xD8x"s,
       "A😀\uFFFD", "UTF-16"},
      {"\xFE\xFF\0A"s, "A", "UTF-16"}};
  for (const auto& [bytes, text, kodierung] : faelle) {
    const Klartext gelesen = klartext::lesen(bytes, {}).value();
    EXPECT_EQ(gelesen.text, text);
    EXPECT_EQ(gelesen.kodierung, kodierung) << text;
    EXPECT_THAT(gelesen.warnungen, testing::IsEmpty()) << text;
  }
}

TEST(Klartext, IsNoPlaceForBinaryFiles) {
  const std::string lang(8192, 'x');
  EXPECT_THAT(klartext::lesen(lang.substr(1) + '\0', {}).error().text(), HasSubstr("Null-Bytes"));
  const Klartext spaet = klartext::lesen(lang + '\0' + "\f", {}).value();
  EXPECT_EQ(spaet.text, lang);
  EXPECT_EQ(base::to_json(spaet.warnungen),
            R"([{"art":"unlesbar","anzahl":1,"text":"Ein Teil des Dokuments war nicht lesbar und fehlt."}])");
}

TEST(Klartext, IsCutBetweenCharacters) {
  const Klartext gelesen = klartext::lesen("abä", {.text_bytes = 3}).value();
  EXPECT_EQ(gelesen.text, "ab");
  EXPECT_EQ(gelesen.warnungen.at(0).art, Warnart::abgeschnitten);
  EXPECT_EQ(
      klartext::lesen("x", {.datei_bytes = 0}).error().text(),
      "Das Dokument ist grösser, als der Betrachter zulässt (die Datei selbst — 0 MB, erlaubt sind 0 MB). "
      "Zum Ansehen bitte in einem Office-Programm öffnen.");
}

TEST(Medien, AreKnownByTheirFirstBytes) {
  EXPECT_TRUE(pdf::lesen(std::string(1019, ' ') + "%PDF-1.4"));
  EXPECT_FALSE(pdf::lesen(std::string(1020, ' ') + "%PDF-1.4"));
  EXPECT_THAT(pdf::lesen("%PDF").error().text(), HasSubstr("der Name sagt PDF"));

  EXPECT_EQ(bild::art_aus_bytes(server::png(1, 1, 0)), "image/png");
  EXPECT_EQ(bild::art_aus_bytes("BM"), "image/bmp");
  EXPECT_EQ(bild::art_aus_bytes("RIFF1234WEBP"), "image/webp");
  for (const char* keines : {"", "B", "GIF88a", "RIFFWEBP", "RIFF1234WEB"})
    EXPECT_EQ(bild::art_aus_bytes(keines), std::nullopt) << keines;

  EXPECT_EQ(video::art_aus_bytes("\0\0\0\x18"s + "ftypisom"), "video/mp4");
  EXPECT_EQ(video::art_aus_bytes("\0\0\0\x18"s + "ftypqt  "), std::nullopt);
  EXPECT_EQ(video::art_aus_bytes("\x1A\x45\xDF\xA3"), "video/webm");
  EXPECT_EQ(video::art_aus_bytes("OggS"), "video/ogg");
}

// Painted, some hundred bytes can take gigabytes.
TEST(Medien, HaveASizeThatAWindowCanPaint) {
  const auto gross = [](std::string_view anfang) { return std::string(anfang) + std::string(12, ' '); };
  const std::string bilder[] = {gross("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\x30\0\0\0\x40\x01"s),
                                gross("\xFF\xD8\xFF\xE0\0\x02\xFF\xFF\xC2\0\x11\x08\x40\x01\x30\0"s),
                                gross("GIF89a\0\x30\x01\x40"s),
                                gross("BM" + std::string(16, '\0') + "\0\x30\0\0\xFF\xBF\xFF\xFF"s),
                                gross("RIFF1234WEBPVP8X12341234\xFF\x2F\0\0\x40\0"s)};
  for (const std::string& bild : bilder)
    EXPECT_THAT(bild::lesen(bild).error().text(), HasSubstr("12288 × 16385 Bildpunkte")) << bild;
  EXPECT_TRUE(bild::lesen(server::png(3, 2, 0)));
}

TEST(Medien, HaveSizesUpToWhichTheyAreShown) {
  std::string bild(25'165'824, '\0');
  bild.replace(0, 2, "BM");
  EXPECT_TRUE(bild::lesen(bild));
  EXPECT_THAT(bild::lesen(bild + 'x').error().text(),
              HasSubstr("(das Bild — 24 MB, gezeigt werden bis 24 MB)"));
}

TEST(Ansehen, GoesByTheName) {
  const std::pair<const char*, std::optional<Sorte>> namen[] = {
      {"BERICHT.DOCX", Sorte::docx}, {".docm", Sorte::docx},  {"a.xlsm", Sorte::xlsx},
      {".txt", Sorte::klartext},     {"a.JPEG", Sorte::bild}, {"a.pdf", Sorte::pdf},
      {"a.mov", Sorte::video},       {"docx", std::nullopt},  {"a.text", std::nullopt},
      {"a.mp4 ", std::nullopt},      {"", std::nullopt}};
  for (const auto& [name, sorte] : namen) EXPECT_EQ(sorte_aus(name), sorte) << name;
  EXPECT_EQ(ansehen("archiv.zip", "").error(),
            "„archiv.zip“ kann QXV Vemra nicht selbst anzeigen — es zeigt Word, Excel,          Textdateien, "
            "Bilder, "
            "PDF und Videos.");
  EXPECT_THAT(ansehen("vertrag.docx", server::pdf({})).error(),
              StartsWith("Die Datei ist kein gültiges Office-"));
}

// The user interface reads exactly these keys, in this form.
TEST(Ansehen, AnswersInTheFormOfTheUserInterface) {
  const auto json = [](const char* name, std::string bytes) {
    return base::to_json(ansehen(name, std::move(bytes)).value());
  };
  EXPECT_EQ(
      json("A.docx", server::zip({{"word/document.xml",
                                   "<p><pPr><pStyle val='ListParagraph'/></pPr><r><t>a</t></r></p>"
                                   "<p><pPr><pStyle val='Titel'/></pPr></p><tbl><tr><tc/></tr></tbl>"}})),
      R"({"art":"text","name":"A.docx","dokument":{"bloecke":[)"
      R"({"art":"absatz","stil":{"art":"liste","tiefe":0,"nummeriert":false},"laeufe":[)"
      R"({"text":"a","fett":false,"kursiv":false,"unterstrichen":false,"durchgestrichen":false}]},)"
      R"({"art":"absatz","stil":{"art":"ueberschrift","grad":1},"laeufe":[]},)"
      R"({"art":"tabelle","zeilen":[[{"absaetze":[]}]]}],"warnungen":[]}})");
  EXPECT_EQ(json("a.xlsx", server::zip({{"xl/worksheets/sheet1.xml", "<row><c><v>1</v></c></row>"}})),
            R"({"art":"mappe","name":"a.xlsx","mappe":{"blaetter":[{"name":"Blatt 1","zeilen":[[)"
            R"({"text":"1","zahl":true,"formel":false}]]}],"warnungen":[]}})");
  EXPECT_EQ(
      json("a.txt", "a"),
      R"({"art":"klartext","name":"a.txt","klartext":{"text":"a","kodierung":"UTF-8","warnungen":[]}})");
  EXPECT_EQ(json("a.pdf", "%PDF-"), R"({"art":"pdf","name":"a.pdf","pdf":{"daten":"JVBERi0=","bytes":5}})");
  EXPECT_EQ(json("a.bmp", "BM"),
            R"({"art":"bild","name":"a.bmp","bild":{"art":"image/bmp","daten":"Qk0=","bytes":2}})");
  EXPECT_EQ(
      json("a.ogv", "OggS"),
      R"({"art":"video","name":"a.ogv","video":{"art":"video/ogg","daten":"T2dnUw==","bytes":4,"url":""}})");
}

// Made with an office program, with everything such a file has around its content.
TEST(Ansehen, ReadsRealDocuments) {
  const auto gezeigt = [](const std::string& name) {
    return ansehen(name, base::datei_lesen(std::filesystem::path(DATEIEN) / name).value()).value().inhalt;
  };
  std::string text;
  const auto anfuegen = [&](const Absatz& absatz) {
    for (const Lauf& lauf : absatz.laeufe) text += lauf.text;
    text += '|';
  };
  const auto vertrag = std::get<Dokument>(gezeigt("vertrag.docx"));
  for (const Block& block : vertrag.bloecke) {
    if (const auto* absatz = std::get_if<Absatz>(&block.inhalt)) {
      anfuegen(*absatz);
      continue;
    }
    for (const auto& zeile : std::get<Tabelle>(block.inhalt).zeilen)
      for (const Zelle& zelle : zeile) std::ranges::for_each(zelle.absaetze, anfuegen);
  }
  EXPECT_THAT(text,
              StartsWith("Wartungsvertrag|zwischen der Nordlicht Hebetechnik GmbH und der Hafenlogistik Süd "
                         "AG|§ 1 Gegenstand|"));
  EXPECT_THAT(text, HasSubstr("|Drahtseile|Bremsen|Haltebremse|"));
  EXPECT_THAT(text, HasSubstr("|Jahresprüfung|1.850,00 €|Störungsdienst|95,00 € je Stunde|"));

  const Mappe mappe = std::get<Mappe>(gezeigt("zahlen.xlsx"));
  ASSERT_EQ(mappe.blaetter.size(), 2u);
  EXPECT_EQ(mappe.blaetter[1].name, "Übersicht");
  const auto& zeile = mappe.blaetter[0].zeilen.at(1);
  EXPECT_EQ(zeile.at(0)->text, "Kai 3 & 4");
  EXPECT_EQ(zeile.at(1)->text, "17.11.2026");
  EXPECT_EQ(zeile.at(2)->text, "1850.5");
}

TEST(Warnungen, CountInWords) {
  EXPECT_EQ(Warnung::neu(Warnart::ohne_bilder, 1).text, "Ein Bild wird nicht angezeigt.");
  EXPECT_EQ(Warnung::neu(Warnart::ohne_bilder, 3).text, "3 Bilder werden nicht angezeigt.");
  EXPECT_EQ(Warnung::neu(Warnart::eingebettetes_objekt, 2).text, "2 eingebettete Objekte wurden übergangen.");
  EXPECT_THAT(Warnung::neu(Warnart::externe_verweise, 2).text,
              StartsWith("2 Verweise nach draussen wurden nicht verfolgt. Ein Betrachter, "));
}

}  // namespace
}  // namespace tamrek_dokument
