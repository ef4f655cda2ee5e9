#include "core/texte.h"

#include <gtest/gtest.h>

#include <tuple>

namespace {

using namespace tamrek_core;

TEST(TextAusHtml, ReadsLikeThePage) {
  const std::pair<std::string, std::string> cases[] = {
      {"<div>A</div><div><br></div><div>B</div>", "A\n\nB"},
      {"<p>A</p><p>&nbsp;</p><p>B</p>", "A\n\nB"},
      {"<div>A<br></div><div>B</div>", "A\nB"},
      {"a < b &amp;lt; c", "a < b &lt; c"},
      {"<title>T</title><STYLE>p{}</p></STYLE >Gr&uuml&szlig;e,<!-- <b>nie</b> -- > -->\n  <b> Eva</b> "
       "&#8364;&#x80;",
       "Grüße, Eva €€"},
      {"<tr><td>A<td>B</td></tr><tr><th>C</th></tr>", "A B\nC"},
      {"<pre>\r\n a  b\r\n\r\nc</pre>  d", " a  b\n\nc\nd"},
      {"x<a title='>' href=\"<p>\">y</a><template><p>weg</template>z</br>1<", "xyz\n1<"},
      {"A<script>if (a</b) '</scripted>'</script>B<p title=\"offen>C", "AB"},
      {" <br><br> A <br> <br>", "A"},
      // What only its style puts into lines of its own.
      {"Menge: 10<span style='display:block'>5 Tage</span>Lieferzeit <a style='display: block'>B</a>C<b "
       "style='display:inline-block'>D</b>",
       "Menge: 10\n5 Tage\nLieferzeit\nB\nCD"},
      {"<style>.z{display:block}</style><span class=z>10</span><span class=z>5 Tage</span>", "10\n5 Tage"},
      {"<p style='display:flex'><span>10</span><span>5 <b>Tag</b>e</span></p>", "10 5 Tage"},
      // … and side by side.
      {"<div style='display:table'><b style='display:table-cell'>12</b><b "
       "style='display:table-cell'>5</b></div>",
       "12 5"},
      {"<p>10<a style='white-space:pre'>\t</a>5</p><p>Ende  9</p>", "10\t5\nEnde 9"},
      {"<b style='float:left'>15</b>16", "15 16"},
      {"&unbekannt; &notit; & &#0; &#xD800;", "&unbekannt; ¬it; & \uFFFD \uFFFD"},
  };
  for (const auto& [html, text] : cases) EXPECT_EQ(text_aus_html(html), text) << html;
}

TEST(GanzerText, KeepsNothingOfALetterFromWhoeverSendsIt) {
  const std::pair<std::string, std::string> cases[] = {
      {"A<p style='display:none'>B<p style='font-size:0'>C</p><template>D</template><script>E</script>",
       "A\nB\nC\nDE"},
      {"<a href='http://b.example'>https://a.example</a>, <a href='https://a.example/'>a.example</a>",
       "https://a.example <http://b.example>, a.example"},
      {"<a href='http://b.example/?https://a.example'>https://a.example</a>",
       "https://a.example <http://b.example/?https://a.example>"},
      {"<a href='mailto:x@b.example'>y@a.example</a>, <a href='mailto:z@a.example'>z@a.example</a>",
       "y@a.example <mailto:x@b.example>, z@a.example"},
      {"<a href='http://b.example'><img src='data:image/png;base64,//8='></a>", "[Bild] <http://b.example>"},
      {"<img src='https://b.example/?wer=1'>", "[Bild: https://b.example/?wer=1]"},
      {"<table><tr><td>A<td><td>B</table>", "A |  | B"},
  };
  for (const auto& [html, text] : cases) EXPECT_EQ(ganzer_text(html), text) << html;
}

TEST(Brieftext, SaysWithSignsWhatThePageShows) {
  const std::pair<std::string, std::string> cases[] = {
      {"<p>Plan:</p><ul><li><p>Montag</p><ul><li>früh</li><li>spät<br>noch</li></ul></li><li>Freitag</li></"
       "ul>",
       "Plan:\n- Montag\n  - früh\n  - spät\n    noch\n- Freitag"},
      {"<ol start=\"3\"><li>c<li>d</ol>e", "3. c\n4. d\ne"},
      {"<ol type=\"a\"><li>x<li value=\"28\">y</ol><ol style=\"list-style-type: "
       "upper-roman\"><li>z<li>z<li>z<li>z</ol>",
       "a. x\nab. y\nI. z\nII. z\nIII. z\nIV. z"},
      {"<a href=\"file://srv02/a.docx\">Angebot</a>", "Angebot <file://srv02/a.docx>"},
      {"Ja.<blockquote><p>Wann?</p><blockquote>Bald</blockquote></blockquote>Nein.",
       "Ja.\n> Wann?\n> > Bald\nNein."},
      {"<a href=\"https://a.example/?b=1&amp;c\">hier</a>, <a href=\"https://b.example\">b.example</a>",
       "hier <https://a.example/?b=1&c>, b.example"},
      {"<p style='margin: 0'>A</p><p style='margin: 0'>B</p><blockquote><p>C</p><p>D</p></blockquote>",
       "A\nB\n> C\n>\n> D"},
      {"A<blockquote><br>B<br><br><blockquote>C<br><br>D</blockquote><br>E<br><br></blockquote><br>F",
       "A\n\n> B\n>\n> > C\n> >\n> > D\n>\n> E\n\n\nF"},
      {"10<sup>6</sup> m, 5<small style='vertical-align:super'>3</small>", "10^6 m, 5^3"},
      {"<table><tr><td>Miete<td>1.250,00<td></td></tr><tr><td>Gutschrift<td><td>55,00</td></tr></table>Gruß",
       "Miete | 1.250,00\nGutschrift |  | 55,00\nGruß"},
      {"<table><tr><td>Eva Lang<br>Einkauf</td><td>040 123</td></tr></table><blockquote><table><tr><td>a</td>"
       "<td>b</td></tr></table></blockquote>",
       "Eva Lang\nEinkauf 040 123\n> a | b"},
      {"<blockquote>Konto<ol><li><table><tr><td><p>Miete</p><td><p>9</p><td></"
       "tr><tr><td>Gut<br>schrift<td><td>5"
       "</table></ol><br>Ende</blockquote>",
       "> Konto\n> 1. Miete | 9\n>    Gut / schrift |  | 5\n>\n> Ende"},
      {"<s>Mo</s> Di<b hidden>!</b>", "~~Mo~~ Di"},
      {"</li></blockquote>a<li>b", "a\n- b"},
  };
  for (const auto& [html, text] : cases) EXPECT_EQ(brieftext(html), text) << html;
}

TEST(TextMitTabellen, ShowsWhichCellsAreEmpty) {
  const std::string absatz = "<p>&nbsp;</p>";
  const std::pair<std::string, std::string> cases[] = {
      {"Hallo<table><tr><th>Artikel<th>2026<th>2027</tr><tr><td>Seil<td><td>13,10</tr></table>Gruß",
       "Hallo\nArtikel | 2026 | 2027\nSeil |  | 13,10\nGruß"},
      // As mail programs write it, with paragraphs in the cells.
      {"<table><tr><td><p>Seil</p><td><p>4</p></td><td>" + absatz + "</td></tr><tr><td>" + absatz + "<td>" +
           absatz + "<td><p>9,50</p><p>netto</p></table>",
       "Seil | 4\n |  | 9,50 / netto"},
      {"<table><tr><td rowspan=2>Nord<td colspan=2>A<td>B</tr><tr><td>C<td>D<td>E</table>",
       "Nord | A |  | B\nNord | C | D | E"},
      // Tables that only hold the page together.
      {"<table><tr><td><td>Hallo<td></table>", "Hallo"},
      {"<table><tr><td>A<table><tr><td>1<td>2</table><td>B</table>", "A\n1 | 2\nB"},
      {"<table><tr><td>" + std::string(400, 'x') + "<td>y</table>", std::string(400, 'x') + " y"},
      {"</tr><td>A<td>B</table></table>C", "A B\nC"},
      {"<table><tr><td>a<td>&nbsp;&nbsp;&nbsp;<td></table>b", "a\nb"},
      {"<table><tr><td colspan=50><td colspan=50><td>x<td>y</table>", "x y"},
  };
  for (const auto& [html, text] : cases) EXPECT_EQ(text_mit_tabellen(html), text) << html;
}

TEST(TextAusHtml, SaysWhatIsStruckOutRaisedOrNotShown) {
  const std::pair<std::string, std::string> cases[] = {
      {"<s>Montag</s> Dienstag um <span style='TEXT-DECORATION: line-through'>9 </span>10 Uhr, "
       "10<sup>6</sup> &euro;",
       "~~Montag~~ Dienstag um ~~9~~ 10 Uhr, 10⁶ €"},
      {"<del>A<p>B <b>C</b></p></del>D", "~~A~~\n~~B C~~\nD"},
      {"10<sup>2,5</sup> m<sup>2</sup> 1<sup>st</sup> x<sup>[1]</sup>", "10^2,5 m² 1st x[1]"},
      {"<div style=\"display:none!important\">Vorschau</div>Hallo<span hidden>!</span>", "Hallo"},
      {"<div style='max-height:0px;overflow:hidden'>A<div>B</div></div><b style='opacity:0'>C</b>D", "D"},
      {"<td style='font-size:0px'>A<div style='font-size:13px'>B</div><table><td>C</table>", "B\nC"},
      {"<td style='font-size:0'>A<b style='font:bold 14px/20px Arial'>B</b><font size=3>C</font>", "BC"},
      {"<div style='visibility:hidden'>A<i style='visibility:visible'>B</i></div>", "B"},
      {"<div style='font-size:10px;max-height:0'>A</div>", "A"},
      {"<table style='height:0;overflow:hidden'><tr style='height:0;overflow:hidden'><td>A</table>", "A"},
      {"<b style='height:0;overflow:hidden'>A</b><b style='display:block;height:0;overflow:hidden'>B</b>",
       "A"},
      // Elements that nobody closed end where a browser ends them.
      {"<p hidden>A<p>B<div><span hidden>C</div>D", "B\nD"},
      {"<ul><li hidden>A<ul><li>B</ul><li>C</ul>", "C"},
      {"<table><tr hidden><td>A<tr><td hidden>B</div><td>C</table>", "C"},
      {"<div hidden><table><td>A</div>B</table>C</div>D", "D"},
  };
  for (const auto& [html, text] : cases) EXPECT_EQ(text_aus_html(html), text) << html;
}

TEST(TextAusHtml, LeavesOutWhatAStyleSheetHidesAndNothingElse) {
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {".x{display:none}", "<div class='a x'>weg</div>da", "da"},
      {"/* } */ @import 'a{'; #X , p.y { Display : NONE }", "<b id=X>weg</b><p class=y>weg<div class=y>da",
       "da"},
      {".x{display:none!important}.x{display:block}", "<p class=x style='display:block'>weg</p>da", "da"},
      {".x{text-decoration:line-through}", "<b class=x>Mo</b> Di", "~~Mo~~ Di"},
      // What only some screens hide, or what is shown after all.
      {"@media (max-width:600px){.x{display:none!important} .y{color:red}}", "<p class=x>da", "da"},
      {".x{display:none}@media print{.x{display:block}}", "<p class=x>da", "da"},
      {".x{display:none}.x{display:block}", "<p class=x>da", "da"},
      {"p{display:none}.x{display:block}", "<p class=x>da", "da"},
      {".x{display:none} .a .x:first-child{display:inline}", "<p class=x>da", "da"},
      {".x{display:none}", "<p class=x style='display:block'>da", "da"},
      {".a .x, .x:hover, .x[lang], .x.y, .x::after{display:none}", "<p class='x y'>da", "da"},
      {".x{color:red; .y{display:none} } .z", "<p class='x y'>da", "da"},
      {"@font-face{font-family:'a}';src:url(b)} p{font-size:14px;height:0}", "<p>da", "da"},
      // What may stand apart doesn't run together.
      {"@supports (display:flex){.r{display:flex}} .n{& b{display:block}}",
       "<div class=r><i>12</i><i>5 Tage</i></div><div class=n><b>12</b><b>5 Tage", "12 5 Tage\n12 5 Tage"},
  };
  for (const auto& [css, html, text] : cases)
    EXPECT_EQ(text_aus_html("<style type='text/css'><!-- " + css + " --></style>" + html), text) << css;
  EXPECT_EQ(text_aus_html("<style media=print>p{display:none}</style><p>da"), "da");
  EXPECT_EQ(text_aus_html("<p class=x>weg</p>da<STYLE>.x{display:none}</STYLE>"), "da");
}

TEST(TextAusHtml, HostileNestingCostsNoMoreThanItsLength) {
  std::string html;
  for (int i = 0; i < 500'000; ++i) html += "<div><b><template></template><pre>";
  html += "unten";
  for (int i = 0; i < 500'000; ++i) html += "<!x";
  EXPECT_EQ(text_aus_html(html), "unten");

  html = "oben";
  for (int i = 0; i < 500'000; ++i) html += "<blockquote><ul><li> </li><a href=http://x>";
  EXPECT_EQ(brieftext(html + "<br></a>"), "oben");

  html = "oben";
  for (int i = 0; i < 100'000; ++i) html += "<table><tr><td rowspan=50 colspan=50>a<td>b";
  for (int i = 0; i < 100'000; ++i) html += "<tr><td rowspan=50 colspan=50>a<td>b";
  EXPECT_LT(text_mit_tabellen(html).size(), 20 * html.size());

  html = "<style>";
  for (int i = 0; i < 200'000; ++i) html += ".a" + std::to_string(i) + ",";
  html += "b{display:none}" + std::string(500'000, '{') + std::string(500'000, '"') + "</style><p class='";
  for (int i = 0; i < 200'000; ++i) html += "a" + std::to_string(i) + " ";
  EXPECT_EQ(text_aus_html(html + "'>unten"), "unten");
}

TEST(OhneZitat, CutsWhereTheEarlierMessageBegins) {
  const std::string own = "Danke!\n\nGruß\nEva";
  for (const std::string quote : {
           "----- Ursprüngliche Nachricht -----\nHallo",
           "________________________________\n\n*Von:* Max <max@x.de>\n*Gesendet:* Montag\n*An:* Eva\nHallo",
           "From: Max Sent: Monday To: Eva Subject: x",
           "Am 3. Mai 2026 um 10:15 schrieb Max Muster <max@x.de>:\n> Hallo",
           "Max <max@x.de> schrieb am 3. Mai:\nHallo",
           "Am Mo., 3. Mai 2026 um 10:15 Uhr\nschrieb Max Muster:\nHallo",
           "> Hallo\n>\n\n> Welt\n",
       })
    EXPECT_EQ(ohne_zitat(own + "\n\n" + quote), own) << quote;

  for (const std::string whole : {
           "Von: mir aus gern.\nBis Montag\n",
           "> Kommst du?\nJa.\n> Wann?\nUm 8.",
           "Am 3. Mai schrieb ich dir schon. Bitte melde dich",
           "> nur\n> Zitat",
       })
    EXPECT_EQ(ohne_zitat(whole), whole);
}

TEST(OhneBekanntesZitat, LeavesOutOnlyWhatAKnownMessageSaysWhole) {
  const std::vector<std::string> bekannte = {"Kommst du am Montag?\nUnd bringst du den Vertrag mit?\n\nMax",
                                             "Ja"};
  const std::string max = "Am 3. Mai 2026 um 10:15 schrieb Max Muster <max@x.de>:\n";
  const std::string eva = "Von: Eva\nGesendet: Montag\nAn: Max\nBetreff: Treffen\n\n";
  const std::pair<std::string, std::string> cases[] = {
      {"Danke!\n\n" + max + "> Kommst du am\n> Montag? Und bringst du den Vertrag mit?\n>\n> Max\n",
       "Danke!"},
      {"Danke!\n\n____________\n" + eva + "Ja\n\n" + max +
           "> Kommst du am Montag?\n> Und bringst du den Vertrag mit?\n> Max",
       "Danke!"},
      // A known message above one that isn't here.
      {"Siehe unten.\n\n" + eva + "Ja\n\n" + eva + "Zahlen Sie bis Freitag.",
       "Siehe unten.\n\n" + eva + "Zahlen Sie bis Freitag."},
  };
  for (const auto& [text, rest] : cases) EXPECT_EQ(ohne_bekanntes_zitat(text, bekannte), rest) << text;

  for (const std::string& ganz : {
           "Antworten unten.\n\n" + max +
               "> Kommst du am Montag?\nNein, Dienstag.\n> Und bringst du den Vertrag mit?\nJa\n> Max",
           "Antwort unten.\n\n" + max +
               "> Kommst du am Montag?\n> Und bringst du den Vertrag mit?\n> Max\n\nNein.",
           "Was sagst du?\n\n" + eva + "Ja, aber nur bis Freitag.",
           eva + "Ja",
       })
    EXPECT_EQ(ohne_bekanntes_zitat(ganz, bekannte), ganz);
}

TEST(TextZumEinbetten, KeepsForwardedTextAndOneSubjectLine) {
  const std::string body = " Siehe unten\n-----Original Message-----\nAngebot";
  EXPECT_EQ(text_zum_einbetten(" AW:\nX ", body, 2000), "AW: X\nSiehe unten");
  EXPECT_EQ(text_zum_einbetten("WG: X", body, 2000),
            "WG: X\nSiehe unten\n-----Original Message-----\nAngebot");
  EXPECT_EQ(text_zum_einbetten("Größe", " \n", 3), "Grö");
}

TEST(AutomatischeNachricht, KnowsRepliesFailuresAndReceiptsApart) {
  using Marke = std::optional<std::string>;
  const std::tuple<std::string, Marke, Marke> cases[] = {
      {"AW: Automatische Antwort: Angebot", "automatische antwort", {}},
      {"Re: Angebot", {}, {}},
      {"Lesebestätigung: Angebot", {}, "lesebestätigung"},
      {"re:RE: Out of  Office : x", "out of office", {}},
      {"Out of office next week?", {}, {}},
      {"Warning: Mail Delivery Failed: returning message", "mail delivery failed", {}},
      {"Nicht gelesen: x", {}, "nicht gelesen"},
      {"Lesebestätigungen für alle", {}, {}},
  };
  for (const auto& [subject, reply, receipt] : cases) {
    EXPECT_EQ(automatische_antwort(subject), reply) << subject;
    EXPECT_EQ(empfangsbestaetigung(subject), receipt) << subject;
    EXPECT_EQ(automatische_nachricht(subject), reply ? reply : receipt) << subject;
  }
}

}  // namespace
