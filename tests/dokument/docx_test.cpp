#include "dokument/docx.h"

#include <gmock/gmock.h>

#include "server/dateien.h"

namespace tamrek_dokument {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

Result<Dokument> versuchen(const std::string& rumpf, const Grenzen& grenzen = {}) {
  return docx::lesen(
      server::zip({{"word/document.xml", "<w:document><w:body>" + rumpf + "</w:body></w:document>"}}),
      grenzen);
}

// A view in short: "h2 Text|- Text|> Text" for the styles, "*bold*", "/italic/", "_underlined_", "~struck~",
// "[cell;cell,cell;cell]" for tables, and in the end the warnings with their counts.
std::string kurz(const Lauf& lauf) {
  std::string text = lauf.text;
  for (const auto& [an, zeichen] : {std::pair{lauf.fett, '*'},
                                    {lauf.kursiv, '/'},
                                    {lauf.unterstrichen, '_'},
                                    {lauf.durchgestrichen, '~'}})
    if (an) text = zeichen + text + zeichen;
  return text;
}
std::string kurz(const Absatz& absatz) {
  using enum Absatzstil::Art;
  const auto& [art, stufe, nummeriert] = absatz.stil;
  std::string text = art == ueberschrift ? "h" + std::to_string(stufe) + " "
                     : art == liste      ? std::string(stufe, ' ') + (nummeriert ? "# " : "- ")
                     : art == zitat      ? "> "
                                         : "";
  for (const Lauf& jeder : absatz.laeufe) text += kurz(jeder);
  return text;
}
std::string kurz(const Tabelle& tabelle) {
  std::string text = "[";
  for (const auto& zeile : tabelle.zeilen) {
    if (text.size() > 1) text += ',';
    for (const Zelle& zelle : zeile) {
      if (&zelle != zeile.data()) text += ';';
      for (const Absatz& absatz : zelle.absaetze) text += kurz(absatz);
    }
  }
  return text + "]";
}
std::string lesen(const std::string& rumpf, const Grenzen& grenzen = {}) {
  const Dokument dokument = versuchen(rumpf, grenzen).value();
  std::string text;
  for (const Block& block : dokument.bloecke)
    text += (&block == dokument.bloecke.data() ? "" : "|") +
            std::visit([](const auto& jeder) { return kurz(jeder); }, block.inhalt);
  for (const Warnung& jede : dokument.warnungen)
    text += " !" + std::string(base::text_of(jede.art)) + std::to_string(jede.anzahl);
  return text;
}

std::string absatz(const std::string& stil, const std::string& text = "x") {
  return "<w:p><w:pPr>" + stil + "</w:pPr><w:r><w:t>" + text + "</w:t></w:r></w:p>";
}

TEST(Docx, KnowsParagraphsByTheirStyles) {
  const std::pair<const char*, const char*> stile[] = {
      {"Heading2", "h2 x"},     {"Heading7", "x"}, {"berschrift1", "h1 x"}, {"Überschrift 3", "h3 x"},
      {"Titel", "h1 x"},        {"Title2", "x"},   {"IntenseQuote", "> x"}, {"Zitat", "> x"},
      {"ListParagraph", "- x"}, {"Standard", "x"}, {"ListBullet2", "- x"},  {"Heading", "x"}};
  for (const auto& [kennung, erwartet] : stile)
    EXPECT_EQ(lesen(absatz("<w:pStyle w:val=\"" + std::string(kennung) + "\"/>")), erwartet) << kennung;
  const auto nummer = [](int ebene) {
    return "<w:numPr><w:ilvl w:val=\"" + std::to_string(ebene) + "\"/><w:numId w:val=\"1\"/></w:numPr>";
  };
  EXPECT_EQ(lesen(absatz(nummer(3)) + absatz(nummer(12))), "   - x|        - x");
  EXPECT_EQ(lesen(absatz("<w:pStyle w:val=\"Heading1\"/>" + nummer(1))), "h1 x");
}

TEST(Docx, CountsWhatTheDocumentNumbers) {
  const auto ebene = [](int nummer, const std::string& format, const std::string& text, int anfang = 1) {
    return "<w:lvl w:ilvl='" + std::to_string(nummer) + "'><w:start w:val='" + std::to_string(anfang) +
           "'/><w:numFmt w:val='" + format + "'/><w:lvlText w:val='" + text + "'/></w:lvl>";
  };
  const auto liste = [](int nummer, int vorlage, const std::string& neu = "") {
    return "<w:num w:numId='" + std::to_string(nummer) + "'><w:abstractNumId w:val='" +
           std::to_string(vorlage) + "'/>" + neu + "</w:num>";
  };
  const std::string listen =
      "<w:numbering><w:abstractNum w:abstractNumId='7'>" + ebene(0, "decimal", "§ %1") +
      ebene(1, "lowerLetter", "%1%2)", 26) + ebene(2, "bullet", "o") +
      "</w:abstractNum><w:abstractNum w:abstractNumId='8'>" + ebene(0, "upperRoman", "%1.", 2147483647) +
      "</w:abstractNum>" + liste(1, 7) +
      liste(2, 7, "<w:lvlOverride w:ilvl='0'><w:startOverride w:val='9'/></w:lvlOverride>") + liste(3, 8) +
      "</w:numbering>";
  const std::string stile =
      "<w:styles><w:style w:styleId='Klausel'><w:pPr><w:numPr><w:numId "
      "w:val='1'/></w:numPr></w:pPr></w:style>"
      "<w:style w:styleId='Heading1'><w:basedOn w:val='Klausel'/></w:style>"
      "<w:style w:styleId='Kreis'><w:basedOn w:val='Kreis'/></w:style>"
      "<w:style w:styleId='Listenabsatz'/></w:styles>";
  const auto punkt = [](int nummer, int tiefe) {
    return absatz("<w:numPr><w:ilvl w:val='" + std::to_string(tiefe) + "'/><w:numId w:val='" +
                  std::to_string(nummer) + "'/></w:numPr>");
  };
  const auto stil = [](const std::string& name, const std::string& mehr = "") {
    return absatz("<w:pStyle w:val='" + name + "'/>" + mehr);
  };
  const auto gelesen = [&](const std::string& rumpf) {
    const auto dokument = docx::lesen(
        server::zip({{"word/document.xml", "<w:document><w:body>" + rumpf + "</w:body></w:document>"},
                     {"word/numbering.xml", listen},
                     {"word/styles.xml", stile}}),
        {});
    std::string text;
    for (const Block& block : dokument.value().bloecke) text += kurz(std::get<Absatz>(block.inhalt)) + "|";
    return text;
  };
  EXPECT_EQ(gelesen(punkt(1, 0) + punkt(1, 1) + punkt(1, 1) + punkt(1, 2) + punkt(1, 0) + punkt(1, 1)),
            "# § 1\tx| # 1z)\tx| # 1aa)\tx|  - x|# § 2\tx| # 2z)\tx|");
  EXPECT_EQ(gelesen(punkt(1, 0) + punkt(2, 0) + punkt(2, 0) + punkt(3, 0) + punkt(5, 0)),
            "# § 1\tx|# § 9\tx|# § 10\tx|# 2147483647.\tx|- x|");
  EXPECT_EQ(gelesen(stil("Klausel") + stil("Heading1") + stil("Kreis") +
                    stil("ListParagraph", "<w:numPr><w:numId w:val='0'/></w:numPr>")),
            "# § 1\tx|h1 § 2\tx|x|x|");
  // Only indented.
  EXPECT_EQ(gelesen(stil("Listenabsatz") + stil("Listenabsatz", "<w:numPr><w:numId w:val='5'/></w:numPr>")),
            "x|- x|");
}

TEST(Docx, JoinsRunsThatLookTheSame) {
  const auto lauf = [](const std::string& aussehen, const std::string& inhalt) {
    return "<w:r><w:rPr>" + aussehen + "</w:rPr>" + inhalt + "</w:r>";
  };
  EXPECT_EQ(lesen("<w:p>" + lauf("<w:b/>", "<w:t>a</w:t>") + lauf("<w:b w:val=\"1\"/>", "<w:t>b</w:t>") +
                  lauf("<w:b w:val=\"0\"/><w:u w:val=\"none\"/>", "<w:t>c</w:t><w:tab/><w:t>d</w:t><w:br/>") +
                  lauf("<w:i/><w:strike/>", "<w:t>e&amp;f</w:t>") + "</w:p>"),
            "*ab*c\td\n~/e&f/~");
  EXPECT_EQ(versuchen("<w:p>" + lauf("", "<w:t>a</w:t>") + lauf("", "<w:t>b</w:t>") + "</w:p>")
                .value()
                .bloecke.size(),
            1u);
}

TEST(Docx, ReadsWhatAReaderOfTheDocumentSees) {
  EXPECT_EQ(
      lesen(
          "<w:p><w:del><w:r><w:delText>alt</w:delText></w:r></w:del><w:ins><w:r><w:t>neu</w:t></w:r></w:ins>"
          "</w:p><w:p/><w:p><w:r><w:instrText>DATE</w:instrText></w:r><w:r><w:t>24.12.</w:t></w:r>"
          "<w:r><w:drawing/></w:r></w:p>"),
      "neu||24.12. !feldfunktion1 !ohne-bilder1");
}

TEST(Docx, ShowsWhatAFieldSaysAndNotWhatItAsksOthers) {
  const auto zeichen = [](const char* art) {
    return std::string("<w:r><w:fldChar w:fldCharType='") + art + "'/></w:r>";
  };
  const auto feld = [&](const std::string& code, const char* ergebnis) {
    return zeichen("begin") + code + zeichen("separate") + "<w:r><w:t>" + ergebnis + "</w:t></w:r>" +
           zeichen("end");
  };
  EXPECT_EQ(lesen("<w:p>" + feld(feld("", "Herr"), "Sehr geehrter Herr ") + feld("", "Brandt") +
                  "</w:p><w:p>" + zeichen("begin") + "</w:p>" + absatz("")),
            "Sehr geehrter Herr Brandt||x");
}

TEST(Docx, LeavesOutWhatATrackedChangeReplaced) {
  const std::string alt = "<w:rPrChange><w:rPr><w:b/></w:rPr></w:rPrChange>";
  EXPECT_EQ(lesen("<w:p><w:pPr><w:pPrChange><w:pPr><w:pStyle w:val='Heading1'/></w:pPr></w:pPrChange></w:pPr>"
                  "<w:r><w:rPr><w:i/>" +
                  alt + "</w:rPr><w:t>a</w:t></w:r></w:p>"),
            "/a/");
  const auto umhuellt = [](const std::string& art) {
    return "<w:" + art + "><w:r><w:tab/><w:t>b</w:t></w:r></w:" + art + ">";
  };
  EXPECT_EQ(lesen("<w:p>" + umhuellt("moveFrom") + umhuellt("moveTo") + "</w:p>"), "\tb");
  EXPECT_EQ(lesen(absatz("<w:rPr><w:del/></w:rPr>", "a") + absatz("", "b") + absatz("", "c")), "ab|c");
  EXPECT_EQ(lesen("<w:tbl><w:tr><w:trPr><w:del/></w:trPr><w:tc/></w:tr><w:tr><w:tc>" + absatz("") +
                  "</w:tc></w:tr></w:tbl>"),
            "[x]");
}

TEST(Docx, ReadsOneFormOfWhatStandsInSeveral) {
  const std::string feld = "<w:txbxContent>" + absatz("", "im Feld") + "<w:p/></w:txbxContent>";
  const auto alternative = [&](const std::string& verlangt, const std::string& eine,
                               const std::string& andere) {
    return "<w:p><w:r><w:rPr><w:b/></w:rPr><w:t>vor</w:t><mc:AlternateContent><mc:Choice Requires='" +
           verlangt + "'><w:drawing>" + eine + "</w:drawing></mc:Choice><mc:Fallback><w:pict>" + andere +
           "</w:pict></mc:Fallback></mc:AlternateContent><w:t>nach</w:t></w:r></w:p>";
  };
  EXPECT_EQ(lesen(alternative("wps", feld, feld)), "im Feld|*vornach*");
  EXPECT_EQ(lesen(alternative("wps", "", feld)), "*vornach* !ohne-bilder1");
  EXPECT_EQ(lesen(alternative("cx1", "", feld)), "im Feld|*vornach*");
}

TEST(Docx, KnowsCharactersThatAreElements) {
  const auto sym = [](const char* schrift, const char* nummer) {
    return std::string("<w:sym w:font='") + schrift + "' w:char='" + nummer + "'/>";
  };
  EXPECT_EQ(lesen("<w:p><w:r><w:t>§§ 12</w:t><w:noBreakHyphen/><w:t>14 </w:t>" + sym("Wingdings", "F0FE") +
                  sym("Wingdings", "A8") + sym("Symbol", "F061") + sym("Arial", "2713") +
                  sym("Wingdings", "F001") + sym("Arial", "D800") +
                  "<w:fldChar><w:ffData><w:checkBox><w:default w:val='0'/><w:checked/>"
                  "</w:checkBox></w:ffData></w:fldChar></w:r></w:p>"),
            "§§ 12‑14 ☑☐α✓☒");
}

TEST(Docx, GivesTextItsOwnLookAndNotThatOfTheParagraphsMark) {
  EXPECT_EQ(lesen(absatz("<w:rPr><w:b/></w:rPr>")), "x");
}

TEST(Docx, FlattensNestedTables) {
  const auto zelle = [](const std::string& inhalt) { return "<w:tc>" + inhalt + "</w:tc>"; };
  const std::string innen =
      "<w:tbl><w:tr>" + zelle(absatz("", "b")) + zelle(absatz("", "c")) + "</w:tr></w:tbl>";
  EXPECT_EQ(lesen("<w:tbl><w:tr>" + zelle(absatz("", "a") + innen) + zelle(absatz("", " ")) +
                  "</w:tr><w:tr/>" + "</w:tbl>" + absatz("", "danach")),
            "[abc;,]|danach");
}

TEST(Docx, KeepsCellsBelowTheirHeadingsBesideWideOnes) {
  const auto zelle = [](const std::string& text, const std::string& breite = "") {
    return "<w:tc><w:tcPr>" + breite + "</w:tcPr>" + absatz("", text) + "</w:tc>";
  };
  EXPECT_EQ(lesen("<w:tbl><w:tr>" + zelle("Pos") + zelle("Text") + zelle("Menge") + zelle("Preis") +
                  "</w:tr><w:tr>" + zelle("1") + zelle("pauschal", R"(<w:gridSpan w:val="2"/>)") +
                  zelle("95") + R"(</w:tr><w:tr><w:trPr><w:gridBefore w:val="3"/></w:trPr>)" + zelle("95") +
                  "</w:tr><w:tr>" + zelle("x", R"(<w:gridSpan w:val="4000000000"/>)") + "</w:tr></w:tbl>"),
            "[Pos;Text;Menge;Preis,1;pauschal;;95,;;;95,x]");
}

TEST(Docx, StopsAtItsLimitsAndSaysSo) {
  EXPECT_EQ(lesen(absatz("", "abc") + absatz("", "de&amp;f"), {.text_bytes = 5}), "abc|de !abgeschnitten1");
  const std::string tabelle = "<w:tbl><w:tr><w:tc>" + absatz("") + "</w:tc></w:tr></w:tbl>";
  EXPECT_EQ(lesen(absatz("") + absatz("") + absatz("") + tabelle + absatz(""), {.bloecke = 2}),
            "x|x|x !abgeschnitten1");
  // Some kilobytes of a packed file may hold millions of empty paragraphs, rows and cells.
  std::string viele;
  for (int i = 0; i < 100; ++i) viele += "<w:p/>";
  EXPECT_EQ(versuchen(viele, {.bausteine = 10}).value().bloecke.size(), 10u);
  EXPECT_EQ(versuchen("<w:tbl><w:tr>" + viele + "</w:tr><w:tr/><w:tr/><w:tr/></w:tbl>", {.bausteine = 3})
                .value()
                .warnungen.size(),
            1u);
}

TEST(Docx, ShowsALongTableAndWhatFollowsIt) {
  std::string zeilen;
  for (int i = 0; i < 20'000; ++i) {
    zeilen += "<w:tr>";
    for (int k = 0; k < 8; ++k) zeilen += "<w:tc>" + absatz("", "Position " + std::to_string(i)) + "</w:tc>";
    zeilen += "</w:tr>";
  }
  const auto dokument = versuchen("<w:tbl>" + zeilen + "</w:tbl>" + absatz("", "Danach"));
  ASSERT_EQ(dokument->bloecke.size(), 2u);
  EXPECT_EQ(std::get<Tabelle>(dokument->bloecke[0].inhalt).zeilen.size(), 20'000u);
  EXPECT_EQ(kurz(std::get<Absatz>(dokument->bloecke[1].inhalt)), "Danach");
  EXPECT_TRUE(dokument->warnungen.empty());
}

TEST(Docx, FailsWithTheReason) {
  EXPECT_EQ(docx::lesen(server::zip({{"word/andere.xml", ""}}), {}).error().text(),
            "Im Dokument fehlt der Teil „word/document.xml“ — es ist unvollständig oder beschädigt.");
  EXPECT_THAT(versuchen("<w:p></w:r>").error().text(), StartsWith("Das Dokument ist nicht lesbar: "));
}

}  // namespace
}  // namespace tamrek_dokument
