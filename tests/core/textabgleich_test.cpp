#include "core/textabgleich.h"

#include <gtest/gtest.h>

#include <random>

#include "base/unicode.h"
#include "core/texte.h"

namespace {

using namespace tamrek_core;

TEST(Nachgetragen, BothSidesKeepWhatTheyWrote) {
  const struct {
    const char *vorher, *neu, *dort, *danach;
  } faelle[] = {
      {"Alt", "Alt und neu", "Alt", "Alt und neu"},
      {"Alt", "Alt und neu", "", "Alt und neu"},
      {"Alt", "Alt und neu", "Code 7", "Alt und neu\n\nCode 7"},
      {"A\nB\nC", "A\nB2\nC", "A\nB\nC\nCode 7", "A\nB2\nC\nCode 7"},
      {"A\nB\nC", "A\nC", "A\nB\nC\nD", "A\nC\nD"},
      {"A\nB", "A\nB\nmein", "A\nB\nCode 7", "A\nB\nmein\n\nCode 7"},
      {"A\nB", "A", "A\nB2", "A\nB2"},
      {"", "mein", "Code 7", "mein\n\nCode 7"},
      {" A\r\n\r\nB ", "A\n\nB\nC", "A\n\nB", "A\n\nB\nC"},
  };
  for (const auto& [vorher, neu, dort, danach] : faelle) {
    const std::string einmal = nachgetragen(vorher, neu, dort);
    EXPECT_EQ(einmal, danach) << vorher << " / " << neu << " / " << dort;
    EXPECT_EQ(nachgetragen(vorher, neu, einmal), danach) << "done again";
  }
  // The phone went on after the first time, and so did the user before the second.
  EXPECT_EQ(nachgetragen("A\nB", "A\nX\nB", "A\nX\nB2"), "A\nX\nB2");
  EXPECT_EQ(nachgetragen("A", "A\nX\nY", "A\nX"), "A\nX\nY");
}

TEST(HtmlMitText, ChangesTheWordsAndNothingElse) {
  constexpr const char* einladung =
      "<html><head><style>p{margin:0}</style></head><body><p>Agenda &amp; Ziele</p><p><a "
      "href=\"https://b.example/join/4711\"><b>Jetzt teilnehmen</b></a></p><img "
      "src=\"cid:logo\"></body></html>";
  const std::pair<const char*, const char*> in_der_einladung[] = {
      {"Agenda & Ziele\nJetzt teilnehmen",
       "<p>Agenda &amp; Ziele</p><p><a "
       "href=\"https://b.example/join/4711\"><b>Jetzt teilnehmen</b></a></p><img src=\"cid:logo\">"},
      {"Agenda & Ziele\nJetzt teilnehmen\nKarte <mitbringen>",
       "<p>Agenda &amp; Ziele</p><p><a "
       "href=\"https://b.example/join/4711\"><b>Jetzt teilnehmen</b></a><br>Karte &lt;mitbringen&gt;</p><img "
       "src=\"cid:logo\">"},
      {"Neu\nAgenda & Ziele\nJetzt teilnehmen",
       "<p>Neu<br>Agenda &amp; Ziele</p><p><a "
       "href=\"https://b.example/join/4711\"><b>Jetzt teilnehmen</b></a></p><img src=\"cid:logo\">"},
      {"Agenda & alle Ziele\nBitte Jetzt teilnehmen (PIN 12)",
       "<p>Agenda &amp; alle Ziele</p><p>Bitte <a "
       "href=\"https://b.example/join/4711\"><b>Jetzt teilnehmen</b></a> (PIN 12)</p><img src=\"cid:logo\">"},
      {"Agenda & Ziele\nJetzt teilnehmen <https://b.example/join/4711> um neun\nKarte",
       "<p>Agenda &amp; Ziele</p><p><a "
       "href=\"https://b.example/join/4711\"><b>Jetzt teilnehmen</b></a> um neun<br>Karte</p><img "
       "src=\"cid:logo\">"},
      {"Jetzt teilnehmen",
       "<p></p><p><a "
       "href=\"https://b.example/join/4711\"><b>Jetzt teilnehmen</b></a></p><img src=\"cid:logo\">"},
  };
  const std::string_view ganz = einladung;
  const size_t von = ganz.find("<p>"), bis = ganz.find("</body>");
  for (const auto& [text, danach] : in_der_einladung)
    EXPECT_EQ(html_mit_text(einladung, text),
              std::string(ganz.substr(0, von)) + danach + std::string(ganz.substr(bis)));

  const struct {
    const char *html, *text, *danach;
  } faelle[] = {
      {"A<br>B<br>C", "A\nC", "A<br>C"},
      {"A<br>B", "A\nX\nB", "A<br>X<br>B"},
      {"<div>A</div><div><br></div><div>B</div>", "A\nB", "<div>A</div><div></div><div>B</div>"},
      {"<table><tr><td>Raum<td>4</table>", "Raum 5\nneu", "<table><tr><td>Raum<td>5<br>neu</table>"},
      {"<table><tr><td>a</table><ul><li>b</ul>c", "a\nneu\nb\nnoch\nc",
       "<table><tr><td>a</table><div>neu</div><ul><li>b</ul><div>noch</div>c"},
      {"<b>Wann:</b> <i>um 9</i> Uhr", "Wann: um 10 Uhr", "<b>Wann:</b> <i>um 10</i> Uhr"},
      {"<pre>a  b\nc</pre>", "a  b\nd", "<pre>a  b<br>d</pre>"},
      // Empty lines as mail programs write them.
      {"<p>A</p><p>&nbsp;</p><p>B</p>", "A\nX\nB", "<p>A</p><p>X&nbsp;</p><p>B</p>"},
      {"<p>A</p><p>&nbsp;</p><p>B</p>", "A\n\nX\nB", "<p>A</p><p><br>X&nbsp;</p><p>B</p>"},
      {"<p>A</p><p>&nbsp;</p><p>B</p>", "A\nB", "<p>A</p><p></p><p>B</p>"},
      {"<p>A</p><p>&nbsp;</p><p>B</p><p>C</p>", "A\n\nC", "<p>A</p><p>&nbsp;</p><p></p><p>C</p>"},
      {"A<div><br></div><a href=x>B</a>", "A\n\nX B", "A<div><br></div>X <a href=x>B</a>"},
      {"<b>Kuchen</b> mit!", "Kuchen!", "<b>Kuchen</b>!"},
      {"<b>Kuchen</b> mit Eis", "Kuchen ohne Eis", "<b>Kuchen</b> ohne Eis"},
      {"<img src=x>", "Text", "<img src=x>Text"},
      {"<a href=x", "A\nB", "<a href=xA<br>B"},
      {"Größe", "Grüße", "Grüße"},
  };
  for (const auto& [html, text, danach] : faelle) EXPECT_EQ(html_mit_text(html, text), danach);
}

// Guests read the one and click on the other.
TEST(HtmlMitText, ALinkThatWasReplacedGoesAndOneThatMovedStays) {
  constexpr const char* alt = "https://b.example/join/4711";
  const std::string einladung =
      "<p>Agenda</p><p><a href=\"" + std::string(alt) + "\"><b>Jetzt teilnehmen</b></a></p>";
  const std::pair<std::string, std::string> faelle[] = {
      {"Raum 5", "Raum 5"},
      {"Jetzt teilnehmen <https://b.example/join/47112>", "Jetzt teilnehmen <https://b.example/join/47112>"},
      {"Jetzt teilnehmen: https://neu.example", "Jetzt teilnehmen: https://neu.example"},
      {"Hier <https://neu.example>", "Hier <https://neu.example>"},
      {"Hier <https://b.example/join/4711>", "Hier <https://b.example/join/4711>"},
      // From a text without addresses.
      {"Jetzt teilnehmen", "Jetzt teilnehmen <https://b.example/join/4711>"},
  };
  for (const auto& [text, danach] : faelle)
    EXPECT_EQ(text_mit_verweisen(html_mit_text(einladung, "Agenda\n" + text)), "Agenda\n" + danach);

  const std::string raeume =
      "<ul><li><a href=\"https://a.example\">Raum 1</a></li><li><a href=\"https://b.example\">Raum "
      "2</a></li></ul>";
  for (const char* text : {"Raum 2 <https://b.example>\nRaum 1 <https://a.example>", "Raum 2\nRaum 1"})
    EXPECT_EQ(text_mit_verweisen(html_mit_text(raeume, text)),
              "Raum 2 <https://b.example>\nRaum 1 <https://a.example>");
  EXPECT_EQ(html_mit_text("<a href=\"https://b.example/1\">https://b.example/1</a>", "https://b.example/12"),
            "https://b.example/12");
  // What stood behind a link before is no new address.
  constexpr const char* alter = "<a href=\"https://x.example/1\">x.example</a> &lt;https://x.example&gt;<br>";
  EXPECT_EQ(html_mit_text(std::string(alter) + "Alt", "x.example <https://x.example>\nNeu"),
            std::string(alter) + "Neu");
}

// Whatever is changed where, the page says afterwards what was typed.
TEST(HtmlMitText, SaysWhatWasTyped) {
  std::mt19937 zufall(4711);
  const auto eines = [&](const auto& alle) { return alle[zufall() % std::size(alle)]; };
  static constexpr const char* teile[] = {
      "Wort ",  "zwei",     " drei\n ", "<br>",        "<p>",
      "</p>",   "<div>",    "</div>",   "<a href=x>",  "<a href=http://b>",
      "</a>",   "<b>",      "</b>",     "<td>",        "&amp;",
      "ä",      "<ul><li>", "</ul>",    "<table><tr>", "</table>",
      "&nbsp;", "<img>",    "<span>",   "</span>"};
  static constexpr const char* getippt[] = {"neu", "Wort", "\n", "\n\n", " ", "<", "ö", "zwei drei", ""};
  const auto worte = [](std::string_view text) {
    std::string alle;
    for (size_t i = 0; i < text.size();)
      if (const char32_t c = base::next_char(text, i); !base::is_space(c)) base::append_char(alle, c);
    return alle;
  };
  for (int runde = 0; runde < 20'000; ++runde) {
    std::string html;
    for (size_t n = zufall() % 20; n-- > 0;) html += eines(teile);
    std::string text = text_aus_html(html);
    for (size_t n = 1 + zufall() % 3; n-- > 0;) {
      size_t ort = zufall() % (text.size() + 1), laenge = zufall() % 6;
      while (ort < text.size() && (text[ort] & 0xC0) == 0x80) ++ort;
      while (ort + laenge < text.size() && (text[ort + laenge] & 0xC0) == 0x80) ++laenge;
      text.replace(ort, laenge, eines(getippt));
    }
    const std::string danach = html_mit_text(html, text);
    ASSERT_EQ(worte(text_aus_html(danach)), worte(text)) << html << "\n→ " << text << "\n→ " << danach;
  }
}

}  // namespace
