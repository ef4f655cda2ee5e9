#include "core/mailteile.h"

#include <gtest/gtest.h>

#include "core/texte.h"

namespace {

using namespace tamrek_core;

std::string mal(size_t n, std::string_view text) {
  std::string alles;
  for (size_t i = 0; i < n; ++i) alles += text;
  return alles;
}
std::vector<std::string> alle_teile(const std::string& html) {
  std::vector<std::string> teile;
  for (uint32_t i = 0, anzahl = 1; i < anzahl; ++i) {
    const Htmlteil teil = html_teil(html, i);
    anzahl = teil.teile;
    teile.push_back(teil.html);
  }
  return teile;
}
std::string ohne_leerraum(std::string text) {
  std::erase_if(text, [](char c) { return c == ' ' || c == '\n'; });
  return text;
}

TEST(Mailteile, OrdinaryMailStaysAsItIs) {
  const std::string zitat =
      "<div class=a><p style='margin:0'>Guten Tag,<br>anbei &ndash; wie besprochen.</p><blockquote>";
  for (const std::string& html : {
           "<!-- x --><p>a<p>b</i>" + mal(100'000, "Wort "),
           mal(200, zitat) + mal(200, "</blockquote></div>"),
           "<img src=\"data:image/png;base64," + mal(3'000'000, "abcd") + "\">",
       })
    EXPECT_TRUE(html_teil(html, 0).html == html && html_teil(html, 0).teile == 1) << html.substr(0, 80);
}

TEST(Mailteile, PartsHoldAllTextOnceAndOrdinarySizes) {
  const std::string cases[] = {
      mal(10'000, "<tr><td>a<td>b</tr>"),
      "<table><tr><td>" + mal(100'000, "Wort f&uuml;r Wort ") + "</table>",
      mal(1'000'000, "ä"),
      mal(20'000, "<div>x</div>"),
      mal(10'000, "<b><p><i>x</b></p><a>a"),
      mal(50'000, "אב ab "),
      mal(200'000, "</x>a < b"),
      "<svg>" + mal(5'000, "<path d='M0 0'/><text>x</text>") + "</svg>",
  };
  for (const std::string& html : cases) {
    const auto teile = alle_teile(html);
    EXPECT_GT(teile.size(), 1U) << html.substr(0, 80);
    std::string text;
    for (const std::string& teil : teile) {
      EXPECT_LE(teil.size(), 1'700'000U) << html.substr(0, 80);
      text += text_aus_html(teil);
    }
    EXPECT_TRUE(ohne_leerraum(text) == ohne_leerraum(text_aus_html(html))) << html.substr(0, 80);
  }
}

TEST(Mailteile, APartStandsInWhatSurroundsIt) {
  const std::string html = "<style>td{color:red}</style><div id=um><p>vorher<table id=t><tr><td>" +
                           mal(9000, "<li>a</li>") + "</td></tr></table><b>" + mal(9000, "<i>b</i>") +
                           "</b></div>";
  const auto teile = alle_teile(html);
  ASSERT_EQ(teile.size(), 3U);
  EXPECT_TRUE(
      teile[1].starts_with("<style>td{color:red}</style><div id=um><p><table id=t><tr><td><li>a</li>"))
      << teile[1].substr(0, 200);
  EXPECT_TRUE(teile[2].starts_with("<style>td{color:red}</style><div id=um><p><b><i>b</i>"))
      << teile[2].substr(0, 200);
}

TEST(Mailteile, WhatNobodySeesDoesntReachThePage) {
  for (const std::string& html : {
           "<p title=\"" + mal(3'000'000, "x") + "\" id=a>kurz</p>",
           "<p>kurz" + mal(1'000'000, "<!--"),
           "<p>kurz" + mal(1'000'000, "<a "),
           mal(100'000, "<div>") + "kurz",
           "<p>kurz<script>" + mal(1'000'000, "x()"),
           "<p " + mal(300'000, "a=b ") + ">kurz",
       }) {
    const Htmlteil teil = html_teil(html, 0);
    EXPECT_EQ(teil.teile, 1U);
    EXPECT_LT(teil.html.size(), 3000U);
    EXPECT_EQ(text_aus_html(teil.html), "kurz");
  }
}

TEST(Mailteile, LongPicturesComeBesideTheText) {
  const std::string foto = "data:image/jpeg;base64," + mal(1'000'000, "abcd");
  std::string html = "<img src=\"data:image/gif;base64,abcd\"><img alt=a src=\"" + foto + "\"><p title=\"" +
                     foto + "\">a</p><img SRC=\"" + foto + "\" id=b>";
  const std::string ganz = html;
  EXPECT_EQ(bilder_herausnehmen(html), (std::vector<std::string>{foto, foto}));
  EXPECT_TRUE(html == "<img src=\"data:image/gif;base64,abcd\"><img alt=a src=\"qd:0\"><p title=\"" + foto +
                          "\">a</p><img SRC=\"qd:1\" id=b>");
  std::string kurz = ganz.substr(0, 3'000'000);
  EXPECT_TRUE(bilder_herausnehmen(kurz).empty());
}

TEST(Mailteile, PlainTextGoesOnBetweenWords) {
  const std::string lang = mal(300'000, "Wort für Wort ");
  EXPECT_EQ(absatz_teil(std::vector<std::string>(5000, "Guten Tag"), 0).teile, 1U);
  std::string alles;
  const uint32_t teile = absatz_teil({"Anfang", lang}, 0).teile;
  EXPECT_GT(teile, 1U);
  for (uint32_t i = 0; i < teile; ++i)
    for (const std::string& absatz : absatz_teil({"Anfang", lang}, i).absaetze) {
      EXPECT_TRUE(absatz == "Anfang" || absatz.ends_with(' '));
      alles += absatz;
    }
  EXPECT_TRUE(alles == "Anfang" + lang);
  EXPECT_EQ(absatz_teil({"Anfang", lang}, 99).absaetze, absatz_teil({"Anfang", lang}, teile - 1).absaetze);
}

}  // namespace
