#include "app/htmlsicherheit.h"

#include <gtest/gtest.h>
#include <gumbo.h>

#include <ctime>
#include <random>
#include <set>

namespace {

using tamrek_app::htmlsicherheit::bereinigen;

TEST(Htmlsicherheit, KeepsFormattingAndNothingThatActs) {
  const std::string png = "data:image/png;base64,iVBORw0KGgo=";
  const std::pair<std::string, std::string> cases[] = {
      // what a signature consists of
      {"", ""},
      {"<p style=\"color: #333; position: absolute\">Mit <b>freundlichen</b> Gr&uuml;&szlig;en<br>Eva &amp; "
       "Co</p>",
       "<p style=\"color: #333\">Mit <b>freundlichen</b> Gr&uuml;&szlig;en<br>Eva &amp; Co</p>"},
      {"<table border=0 class=x><tr><td align='right'><img src=\"cid:logo\" alt=Logo></td></tr></table>",
       "<table border=\"0\"><tr><td align=\"right\"><img src=\"cid:logo\" alt=\"Logo\"></td></tr></table>"},
      {"<a href=\"https://x.de/?a=1&copy=2&amp;b\" target=_blank>x</a><blockquote data-qd-zitat=1 "
       "id=z>y</blockquote>",
       "<a href=\"https://x.de/?a=1&amp;copy=2&amp;b\">x</a><blockquote data-qd-zitat=\"1\">y</blockquote>"},
      {"<form>Text <custom-tag>bleibt</custom-tag></form><!-- <b>nie</b> --><?php x ?>",
       "<div>Text bleibt</div>"},
      {"<section>10</section>5 Tage<ol type=a start=7><li value=9>d</ol>",
       "<div>10</div>5 Tage<ol type=\"a\" start=\"7\"><li value=\"9\">d</li></ol>"},
      {"<p style='font-family:\"Times New\n Roman\",serif;\r\ncolor:RGB(1, 2, 3) !important'>x</p>",
       "<p style=\"font-family:&quot;Times New  Roman&quot;,serif; color:RGB(1, 2, 3) !important\">x</p>"},
      // pictures in the address itself
      {"<img src=\"" + png + "\">", "<img src=\"" + png + "\">"},
      {"<img src=\"DATA:IMAGE/PNG;BASE64,QQ==\">", "<img src=\"DATA:IMAGE/PNG;BASE64,QQ==\">"},
      {"<a href=\"" + png + "\">x</a><img src=\" " + png +
           "\"><img src='data:image/svg+xml;base64,PHN2Zz4='>",
       "<a>x</a><img><img>"},
      // scripts
      {"a<script>alert('</b>')</script>b<SCRIPT src=//x></SCRIPT >c<style>p{}</style>d", "abcd"},
      {"a<scr<script>ipt>alert(1)</script>b", "aipt&gt;alert(1)b"},
      {"<img src=x onerror=alert(1)><img/src='x'/onerror=alert(1)//><svg/onload=alert(1)>", "<img><img>"},
      {"<b onclick=\"alert(1)\" onmouseover='x'>x</b><body onload=x><iframe src=javascript:x><b></iframe>",
       "<b>x</b>&lt;b&gt;"},
      {"<noscript><p title=\"</noscript><img src=x onerror=alert(1)>\">x</p></noscript>",
       "<p title=\"&lt;/noscript&gt;&lt;img src=x onerror=alert(1)&gt;\">x</p>"},
      {"<math><mtext><table><mglyph><style><!--</style><img title=\"--&gt;&lt;img src=1 "
       "onerror=alert(1)&gt;\">",
       "<table><img title=\"--&gt;&lt;img src=1 onerror=alert(1)&gt;\"></table>"},
      {"<textarea><img src=x onerror=alert(1)></textarea>&lt;script&gt;",
       "&lt;img src=x onerror=alert(1)&gt;&lt;script&gt;"},
      {"<a title='\"><script>x</script>' href=\"https://x.de\" href=\"javascript:x\">x",
       "<a title=\"&quot;&gt;&lt;script&gt;x&lt;/script&gt;\" href=\"https://x.de\">x</a>"},
      // styles that load, hide or run something
      {"<p style='color:red;background:url(//x)'>1</p><p style='width:expression(x)'>2</p>"
       "<p style='font-family:Curlz'>3</p><p style='color:\\72 ed'>4</p><p style='co/**/lor:red'>5</p>"
       "<p style='color:\";position:fixed'>6</p>",
       "<p style=\"color:red\">1</p><p>2</p><p "
       "style=\"font-family:Curlz\">3</p>"
       "<p>4</p><p>5</p><p>6</p>"},
      {"<p style=\"background:#0b3d91 URL(data:image/png;base64,AA==) "
       "repeat;color:#fff;background:url('x(1).png')\">1",
       "<p style=\"background:#0b3d91   repeat; color:#fff\">1</p>"},
      {"<p style='display:block;-webkit-transform:scale(9);z-index:9;margin:1px 0;--a:url(x);color:var(--a)'>"
       "1</p><p style='background:linear-gradient(red,rgba(0,0,0,.5));animation:a;list-style:image-set(\"x\" "
       "1x);box-shadow:0 0 9px red'>2</p>",
       "<p style=\"display:block; margin:1px 0\">1</p><p>2</p>"},
      {"<p style='font-family:\"x\n;position:fixed;top:0;y\";color:rgb(1,2,3;width:calc(9px);margin:0 "
       "/*;height:9px\x01;color'>1</p>",
       "<p>1</p>"},
      // malformed
      {"<b>1<i>2</b>3</i>4", "<b>1<i>2</i></b>34"},
      {"<b><p>1</b>2</p>3", "<b><p>12</p></b>3"},
      {"<p>1<p>2<ul><li>3<li>4</ul>5</p></div>", "<p>1</p><p>2</p><ul><li>3</li><li>4</li></ul>5"},
      {"<td>0</td><table><td>1<td>2<tr><td>3</table>4",
       "0<table><td>1</td><td>2</td><tr><td>3</td></tr></table>4"},
      {"<div><table><tr><td></div></table>x</div><p title=\"offen",
       "<div><table><tr><td></td></tr></table>x</div>"},
      {"1 < 2 > 0 <3 </ b> <", "1 &lt; 2 &gt; 0 &lt;3  &lt;"},
  };
  for (const auto& [html, sauber] : cases) {
    EXPECT_EQ(bereinigen(html), sauber) << html;
    EXPECT_EQ(bereinigen(sauber), sauber);
  }
}

TEST(Htmlsicherheit, SeesSchemesAsABrowserDoes) {
  for (const std::string adresse :
       {"javascript:x", " JaVaScRiPt:x", "java&#9;script:x", "java&NewLine;script&colon;x",
        "&#1;javascript:x", "&#106;&#x61;vascript:x", "vbscript:x", "file:///etc/passwd", "blob:x",
        "da&#9;ta:text/html,x", "&#1;data:text/html,x", "data:text/html;base64,x", "//x.de/", "/x", "x",
        "?a:b", "http", "\xC2\xA0http://x", "data:image/png;base64,x"})
    EXPECT_EQ(bereinigen("<a href=\"" + adresse + "\">"), "<a></a>") << adresse;
  for (const std::string adresse : {"HTTPS://x.de", " http://x.de", "mailto:a@b.de", "tel:+49 30", "cid:a@b"})
    EXPECT_EQ(bereinigen("<a href=\"" + adresse + "\">"), "<a href=\"" + adresse + "\"></a>");
}

// What another parser, which knows all the rules of HTML, finds in the result.
void pruefen(const GumboNode* knoten, int& marker) {
  static const std::set<std::string_view> elemente = {
      "html",   "head",  "body", "p",  "div", "span",   "br",   "a",  "img",        "b",
      "strong", "i",     "em",   "u",  "s",   "strike", "font", "hr", "table",      "thead",
      "tbody",  "tfoot", "tr",   "td", "th",  "ul",     "ol",   "li", "blockquote", "pre",
      "code",   "h1",    "h2",   "h3", "h4",  "sub",    "sup"};
  if (knoten->type != GUMBO_NODE_ELEMENT) return;
  const GumboElement& element = knoten->v.element;
  ASSERT_TRUE(elemente.contains(gumbo_normalized_tagname(element.tag)));
  for (unsigned i = 0; i < element.attributes.length; ++i) {
    const auto* attribut = static_cast<const GumboAttribute*>(element.attributes.data[i]);
    const std::string_view name = attribut->name;
    ASSERT_FALSE(name.starts_with("on"));
    const bool adresse = name == "href" || name == "src";
    ASSERT_FALSE(adresse && std::string_view(attribut->value).contains("script:"));
    if (name != "id") continue;
    ++marker;
    EXPECT_STREQ(gumbo_normalized_tagname(knoten->parent->v.element.tag), "body");
  }
  for (unsigned i = 0; i < element.children.length; ++i)
    pruefen(static_cast<const GumboNode*>(element.children.data[i]), marker);
}

TEST(Htmlsicherheit, AnyMixtureStaysHarmlessAndInItsPlace) {
  constexpr std::string_view teile[] = {"<p>",
                                        "</p>",
                                        "<div>",
                                        "</div>",
                                        "<b>",
                                        "</b>",
                                        "<a href=javascript:x>",
                                        "</a>",
                                        "<table>",
                                        "</table>",
                                        "<tr>",
                                        "</tr>",
                                        "<td>",
                                        "</td>",
                                        "<tbody>",
                                        "<th>",
                                        "</body>",
                                        "</html>",
                                        "<svg>",
                                        "</svg>",
                                        "<math>",
                                        "<style>",
                                        "</style>",
                                        "<script>",
                                        "</script>",
                                        "<title>",
                                        "</title>",
                                        "<textarea>",
                                        "</textarea>",
                                        "<select>",
                                        "<template>",
                                        "</template>",
                                        "<!--",
                                        "-->",
                                        "--!>",
                                        "<![CDATA[",
                                        "]]>",
                                        "<img src='",
                                        "\"",
                                        "'",
                                        " onerror=x ",
                                        ">",
                                        "<",
                                        "/",
                                        "=",
                                        "&lt;",
                                        "&#60;",
                                        "script",
                                        "<li>",
                                        "</li>",
                                        "<ul>",
                                        "</ul>",
                                        "<h1>",
                                        "<h2>",
                                        "</h1>",
                                        "<pre>",
                                        "\n",
                                        "<p title=\"",
                                        "<plaintext>",
                                        "<noscript>",
                                        "<font style='color:red'>",
                                        "</font>",
                                        "\0x"};
  std::mt19937 zufall(7);
  for (int lauf = 0; lauf < 20'000; ++lauf) {
    std::string html;
    for (int i = 0; i < 12; ++i) html += teile[zufall() % std::size(teile)];
    const std::string sauber = bereinigen(html);
    const std::string seite = "<!DOCTYPE html><div id=davor>" + sauber + "</div><div id=danach></div>";
    GumboOutput* baum = gumbo_parse(seite.c_str());
    int marker = 0;
    pruefen(baum->root, marker);
    gumbo_destroy_output(&kGumboDefaultOptions, baum);
    ASSERT_EQ(marker, 2);
    ASSERT_FALSE(HasFailure()) << html << "\n" << sauber;
    ASSERT_EQ(bereinigen(sauber), sauber) << html;
  }
}

TEST(Htmlsicherheit, HostileInputTakesNoLongerThanItsLength) {
  const std::clock_t beginn = std::clock();  // what was computed, however long others kept the machine busy
  // Nested; formatting left open in front of many blocks, every tag closed on paper; attributes; comments.
  std::string tief, formate = "<p>", attribute = "<a ", kommentare;
  for (int i = 0; i < 200'000; ++i) tief += "<div><b>";
  for (int i = 0; i < 400; ++i) formate += "<b title=" + std::to_string(i) + "><table><td></b></table>";
  for (int i = 0; i < 80'000; ++i) formate += "<div>x</div>";
  for (int i = 0; i < 300'000; ++i) attribute += "x" + std::to_string(i) + " ";
  for (int i = 0; i < 300'000; ++i) kommentare += "</x <!--";
  EXPECT_TRUE(bereinigen(tief + "unten").contains("unten"));
  EXPECT_LT(bereinigen(formate).size(), formate.size() * 2);
  EXPECT_EQ(bereinigen(attribute + ">x"), "<a>x</a>");
  EXPECT_EQ(bereinigen(kommentare), "");
  EXPECT_LT((std::clock() - beginn) / CLOCKS_PER_SEC, 10);
}

}  // namespace
