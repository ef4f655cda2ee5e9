#include "dokument/xlsx.h"

#include <gmock/gmock.h>

#include "dokument/xlsx_vorrat.h"
#include "server/dateien.h"

namespace tamrek_dokument {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Teile = std::vector<std::pair<std::string, std::string>>;

Teile blatt(const std::string& zeilen) {
  return {{"xl/worksheets/sheet1.xml", "<worksheet><sheetData>" + zeilen + "</sheetData></worksheet>"}};
}
Teile operator+(Teile a, const Teile& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Each sheet as "Name: a;b|c" with "#" before numbers and "=" before results of formulas, then the warnings.
std::vector<std::string> lesen(const Teile& teile, const Grenzen& grenzen = {}) {
  const auto mappe = xlsx::lesen(server::zip(teile), grenzen);
  if (!mappe) return {mappe.error().text()};
  std::vector<std::string> blaetter;
  for (const Blatt& jedes : mappe->blaetter) {
    std::string text = jedes.name + ":";
    for (const auto& zeile : jedes.zeilen) {
      text += &zeile == jedes.zeilen.data() ? " " : "|";
      for (const auto& feld : zeile) {
        text += &feld == zeile.data() ? "" : ";";
        if (feld) text += std::string(feld->formel ? "=" : "") + (feld->zahl ? "#" : "") + feld->text;
      }
    }
    blaetter.push_back(text);
  }
  for (const Warnung& jede : mappe->warnungen)
    blaetter.push_back(std::string(base::text_of(jede.art)) + " " + std::to_string(jede.anzahl));
  return blaetter;
}

TEST(Xlsx, ShowsWhatTheCellsHold) {
  const Teile gemeinsam = {
      {"xl/sharedStrings.xml",
       "<sst><si><t>eins</t></si><si><r><t>zw</t></r><r><t>ei</t></r><rPh><t>tsvai</t></rPh></si></sst>"},
      {"xl/styles.xml",
       "<styleSheet><numFmts><numFmt numFmtId='164' formatCode='[Red]yyyy'/></numFmts><cellStyleXfs><xf "
       "numFmtId='14'/></cellStyleXfs><cellXfs><xf numFmtId='0'/><xf numFmtId='22'/><xf numFmtId='164'/>"
       "</cellXfs></styleSheet>"}};
  EXPECT_THAT(
      lesen(gemeinsam +
            blatt("<row><c t='s'><v>1</v></c><c t='s'><v>9</v></c><c t='b'><v>1</v></c><c t='b'><v>0</v>"
                  "</c><c t='e'><v>#DIV/0!</v></c></row>"
                  "<row><c><v>1234.5600</v></c><c t='str'><f>A1&amp;B1</f><v>a&amp;b</v></c>"
                  "<c t='inlineStr'><is><t>innen</t></is></c></row>"
                  "<row><c s='1'><v>45000.75</v></c><c s='2'><v>60</v></c><c s='1'><v>0.5</v></c>"
                  "<c s='7'><v>1</v></c></row>")),
      ElementsAre("Blatt 1: zwei;;WAHR;FALSCH;#DIV/0!|#1234.5600;=a&b;innen|15.03.2023 18:00;60;0.5;#1",
                  "formeln 1"));
}

TEST(Xlsx, PutsCellsAndRowsWhereTheyBelong) {
  EXPECT_THAT(lesen(blatt("<row r='2'><c r='C2'><v>1</v></c><c><v>2</v></c><c r='IW2'><v>3</v></c></row>"
                          "<row r='4'><c r='a4'><v>4</v></c></row><row r='9'><c r='A9'/></row>")),
              ElementsAre("Blatt 1: |;;#1;#2||#4"));
  const auto breit = xlsx::lesen(server::zip(blatt("<row><c r='AB12'><v>1</v></c></row>")), {});
  EXPECT_EQ(breit->blaetter[0].zeilen[0].size(), 28u);
}

TEST(Xlsx, ShowsDaysAndTimesInTheFormOfTheirFormat) {
  const struct {
    const char* format;
    double tage;
    const char* text;  // null: the number as it is stored
  } faelle[] = {{"dd.mm.yyyy", 1, "01.01.1900"},
                {"dd.mm.yyyy", 59, "28.02.1900"},
                {"dd.mm.yyyy", 60, nullptr},
                {"dd.mm.yyyy", 61, "01.03.1900"},
                {"dd.mm.yyyy", 2958465, "31.12.9999"},
                {"dd.mm.yyyy", 0.5, nullptr},
                {"[$-407]d. mmmm", 45000.999999, "15.03.2023 23:59"},
                {"mmm", 45000, "15.03.2023"},
                {"h:mm", 0.354166666666667, "08:30"},
                {"hh:mm:ss", 45000.75, "18:00:00"},
                {"[h]:mm", 1.77083333333333, "42:30"},
                {"[hh]:mm:ss", 0.5, "12:00:00"},
                {"mm:ss", 0.00520833333333333, "07:30"},
                {"[mm]:ss", 1, "1440:00"},
                {"[SS]", 0.001, "86"},
                {"[h]:mm", -1, nullptr},
                {"[h]:mm", 1e300, nullptr}};
  for (const auto& [format, tage, text] : faelle)
    EXPECT_EQ(xlsx::zeittext(tage, xlsx::zahlenformat(format), false).value_or("-"), text ? text : "-")
        << format;
  EXPECT_EQ(xlsx::zeittext(43538, xlsx::zahlenformat("d"), true), "15.03.2023");
  for (const char* zahl : {"General", "[Red]0.00", "#,##0 \"Stunden\"", "0\\d", "[$USD] 0", "[>100]0", "[",
                           "[]0", "#,##0.00\\ _D_M_-", "0*d", "0;yy", "_"})
    EXPECT_EQ(xlsx::zahlenformat(zahl).art, xlsx::Zahlenformat::Art::zahl) << zahl;
}

TEST(Xlsx, FindsTheSheetsOfAWorkbookWithCharts) {
  const auto verweis = [](const char* id, const char* art, const char* ziel) {
    return std::string("<Relationship Id='") + id + "' Type='http://x/" + art + "' Target='" + ziel + "'/>";
  };
  const Teile mappe = {
      {"xl/workbook.xml",
       "<workbook><sheets><sheet name='Zahlen' r:id='r1'/><sheet name='Bild' r:id='r2'/>"
       "<sheet name='Mehr' r:id='r3'/><sheet name='Noch einmal' r:id='r3'/></sheets></workbook>"},
      {"xl/worksheets/sheet2.xml", "<row><c><v>2</v></c></row>"},
      {"xl/chartsheets/sheet1.xml", ""}};
  const Teile beziehungen = {
      {"xl/_rels/workbook.xml.rels", "<Relationships>" + verweis("r1", "worksheet", "worksheets/sheet1.xml") +
                                         verweis("r2", "chartsheet", "chartsheets/sheet1.xml") +
                                         verweis("r3", "worksheet", "/xl/worksheets/sheet2.xml") +
                                         "</Relationships>"}};
  const Teile erstes = blatt("<row><c><v>1</v></c></row>");
  EXPECT_THAT(lesen(mappe + beziehungen + erstes), ElementsAre("Zahlen: #1", "Mehr: #2"));
  EXPECT_THAT(lesen(mappe + erstes), ElementsAre("Zahlen: #1", "Bild: #2"));  // by position
  EXPECT_THAT(lesen({{"xl/workbook.xml", "<workbook/>"}}),
              ElementsAre(HasSubstr("„xl/worksheets/sheet1.xml“")));
}

TEST(Xlsx, StopsAtItsLimitsAndSaysSo) {
  const std::string zeile = "<row><c t='str'><v>ab</v></c><c r='C1'><v>1</v></c></row>";
  const Teile zwei = blatt(zeile + zeile) + Teile{{"xl/worksheets/sheet2.xml", zeile}};
  EXPECT_THAT(lesen(zwei, {.zellen = 5}),
              ElementsAre("Blatt 1: ab;;#1|ab;;#1", "Blatt 2:", "abgeschnitten 1"));
  constexpr uint64_t je_zeile = 2 * 40 + 3 + 4 * 7;  // two cells, their text, three columns and the row
  EXPECT_THAT(lesen(zwei, {.mappe_bytes = 2 * je_zeile}),
              ElementsAre("Blatt 1: ab;;#1|ab;;#1", "Blatt 2:", "abgeschnitten 1"));
  EXPECT_THAT(lesen(zwei, {.mappe_bytes = 2 * je_zeile - 1}),
              ElementsAre("Blatt 1: ab;;#1", "Blatt 2:", "abgeschnitten 2"));

  // A few bytes for each sheet of 20,000 rows.
  const std::string unten = "<row r='20000'><c><v>1</v></c></row>";
  EXPECT_EQ(xlsx::lesen(server::zip(blatt(unten + "<row><c/></row>")), {})->blaetter[0].zeilen.size(),
            20'000u);
  EXPECT_THAT(lesen(blatt(unten), {.mappe_bytes = 19'999 * 7}), ElementsAre("Blatt 1:", "abgeschnitten 1"));

  // As many rows as there may be, all filled as price lists and exports are.
  std::string voll;
  for (int i = 0; i < 20'000; ++i) {
    voll += "<row>";
    for (int k = 0; k < 20; ++k)
      voll += "<c t='inlineStr'><is><t>Seilwinde mit Fahrantrieb, verzinkt, Teil " +
              std::to_string(i * 20 + k) + " der Lieferung vom 14.12.2026</t></is></c>";
    voll += "</row>";
  }
  const auto liste = xlsx::lesen(server::zip(blatt(voll)), {});
  ASSERT_EQ(liste->blaetter[0].zeilen.size(), 20'000u);
  EXPECT_THAT(liste->blaetter[0].zeilen.back().back()->text, HasSubstr("Teil 399999"));
  EXPECT_TRUE(liste->warnungen.empty());

  // … and with a remark far to the right of each.
  std::string weit;
  for (int i = 0; i < 20'000; ++i) weit += "<row><c><v>1</v></c><c r='IV1'><v>2</v></c></row>";
  const auto ganz = xlsx::lesen(server::zip(blatt(weit)), {});
  EXPECT_EQ(ganz->blaetter[0].zeilen.size(), 20'000u);
  EXPECT_TRUE(ganz->warnungen.empty());
}

TEST(Xlsx, FillsGapsForThoseWhoExpectCells) {
  const auto mappe =
      xlsx::lesen(server::zip(blatt("<row><c r='A1'><v>1</v></c><c r='C1'><v>3</v></c></row>")),
                  {.luecken_fuellen = true});
  EXPECT_EQ(base::to_json(mappe->blaetter[0].zeilen[0][1]), R"({"text":"","zahl":false,"formel":false})");
}

TEST(Xlsx, DoesWithoutABrokenListOfFormats) {
  EXPECT_THAT(lesen(blatt("<row><c s='0'><v>45000</v></c></row>") +
                    Teile{{"xl/styles.xml", "<cellXfs><xf numFmtId='14'/></falsch>"}}),
              ElementsAre("Blatt 1: #45000"));
}

}  // namespace
}  // namespace tamrek_dokument
