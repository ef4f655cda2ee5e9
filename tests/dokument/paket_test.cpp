#include "dokument/paket.h"

#include <gmock/gmock.h>

#include "dokument/xml.h"
#include "server/dateien.h"

namespace tamrek_dokument {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using Art = Fehler::Art;

Art art_von(const auto& ergebnis) {
  return ergebnis.error().art;
}

TEST(Paket, RefusesWhatIsNoOfficeFile) {
  const auto fehler = [](std::string bytes) { return Paket::oeffnen(std::move(bytes), {}).error().text(); };
  for (const char* anderes : {"", "PK\x03", "%PDF-1.4"})
    EXPECT_THAT(fehler(anderes), EndsWith("sie fängt nicht an wie eine .docx- oder .xlsx-Datei"));
  EXPECT_THAT(fehler("\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1 Word 97"), HasSubstr("mit einem Kennwort geschützt"));
  EXPECT_THAT(fehler("PK\x03\x04 und sonst nichts"), HasSubstr("kein gültiges Office-Dokument: "));
}

TEST(Paket, HandsOutPartsWithinItsLimits) {
  const std::string datei = server::zip({{"a", "12345"}, {"b", "123456"}, {"c", "1"}});
  auto paket = Paket::oeffnen(datei, {.gesamt_bytes = 10, .teile = 3, .teil_bytes = 5}).value();
  EXPECT_EQ(paket.teil("a"), "12345");
  EXPECT_EQ(art_von(paket.teil("b")), Art::zu_gross);
  EXPECT_EQ(paket.teil("a"), "12345");  // a second time counts as well
  EXPECT_THAT(paket.teil("c").error().text(), HasSubstr("(der Teil „c“)"));
  EXPECT_EQ(art_von(paket.teil("d")), Art::teil_fehlt);

  EXPECT_THAT(Paket::oeffnen(datei, {.teile = 2}).error().text(), HasSubstr("(3 Teile im Dokument)"));
  EXPECT_EQ(art_von(Paket::oeffnen(datei, {.datei_bytes = datei.size() - 1})), Art::zu_gross);
}

TEST(Paket, TakesNoNamesThatLeadElsewhere) {
  auto paket = Paket::oeffnen(server::zip({{"../a", "1"}, {"/a", "1"}, {"x//y", "1"}}), {}).value();
  for (const char* name : {"../a", "/a", "", "c:a", "x\\.\\y"})
    EXPECT_THAT(paket.teil(name).error().text(), HasSubstr("kein Name, den ein Dokument vergibt")) << name;
  EXPECT_EQ(paket.teil("x//y"), "1");
}

TEST(Paket, NoticesDamagedParts) {
  std::string datei = server::zip({{"a", "Inhalt"}});
  datei[datei.find("Inhalt")] = 'i';
  EXPECT_EQ(art_von(Paket::oeffnen(datei, {}).value().teil("a")), Art::unlesbar);
}

TEST(Paket, ReportsMacrosOnce) {
  Warnkorb korb;
  Paket::oeffnen(server::zip({{"xl/vbaProject.bin", ""}, {"VBADATA.XML", ""}}), {})
      .value()
      .makros_vermerken(korb);
  const auto warnungen = std::move(korb).ernten();
  ASSERT_EQ(warnungen.size(), 1u);
  EXPECT_EQ(base::to_json(warnungen[0]).substr(0, 28), R"({"art":"makros","anzahl":1,")");
}

// The pieces as "<name", ">name" and texts; an error by its sentence.
std::vector<std::string> stuecke(std::string teil, uint64_t tiefe = 100) {
  xml::Leser leser(std::move(teil), tiefe);
  std::vector<std::string> alle;
  while (true) {
    const auto stueck = leser.weiter();
    if (!stueck) alle.push_back(stueck.error().text());
    if (!stueck || !*stueck) return alle;
    const auto& [art, name, text, attribute] = **stueck;
    using A = xml::Stueck::Art;
    alle.push_back(art == A::start  ? "<" + std::string(name)
                   : art == A::ende ? ">" + std::string(name)
                                    : std::string(text));
  }
}

TEST(Xml, ComesInPieces) {
  EXPECT_THAT(stuecke("\xEF\xBB\xBF<?xml version='1.0'?><w:a><b/><!-- <c> -->x&amp;y&nichts;z&#x41;</w:a>"),
              ElementsAre("<a", "<b", ">b", "x", "&", "y", "z", "A", ">a"));
  EXPECT_THAT(stuecke("a\r\nb\rc<![CDATA[<&]]><![CDATA[]]>"), ElementsAre("a\nb\nc", "<&"));
  EXPECT_THAT(stuecke("<a><b>"), ElementsAre("<a", "<b"));  // cut short
  EXPECT_THAT(stuecke("<a><b/></a>", 1), ElementsAre("<a", "<b", ">b", ">a"));
  EXPECT_THAT(stuecke("<a><b></b></a>", 1),
              ElementsAre("<a", HasSubstr("(die Verschachtelung im Dokument)")));
}

TEST(Xml, RefusesDocumentTypesAndWhatIsMalformed) {
  EXPECT_THAT(stuecke("<!DOCTYPE a [<!ENTITY x SYSTEM 'file:///etc/passwd'>]><a>&x;</a>"),
              ElementsAre(HasSubstr("Dokumenttyp-Deklaration")));
  for (const char* kaputt : {"<a></b>", "</a>", "<a b>", "<a b=1>", "<a b='1' b='2'>", "<a b='1", "<", "< a>",
                             "<!--", "<![CDATA[", "&amp", "<!x>"})
    EXPECT_THAT(stuecke(kaputt).back(), HasSubstr("nicht lesbar: ")) << kaputt;
  std::string endlos = "<a";
  for (int i = 0; i < 10'001; ++i) endlos += " b" + std::to_string(i) + "=''";
  EXPECT_THAT(stuecke(endlos + ">"), ElementsAre(HasSubstr("too many attributes")));
}

TEST(Xml, FindsAttributesByTheirLocalNames) {
  xml::Leser leser("<a xmlns:w='u' w:val='x&quot;\r\ny' r:val='2' z='&fremd;'/>", 100);
  const auto element = leser.weiter().value().value();
  EXPECT_EQ(element.attr("val"), "x\" y");
  EXPECT_EQ(element.attr("w"), "u");
  EXPECT_EQ(element.attr("z"), "&fremd;");
  EXPECT_EQ(element.attr("Val"), std::nullopt);
}

}  // namespace
}  // namespace tamrek_dokument
