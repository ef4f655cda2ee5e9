#include "ews/xml.h"

#include <gtest/gtest.h>

namespace tamrek_ews::xml {
namespace {

TEST(Xml, ReadsWhatExchangeSends) {
  const auto baum = lesen(
      "\xEF\xBB\xBF<?xml version=\"1.0\"?><!-- x --><s:A xmlns:s='u' s:Id='a&amp;b' Id2=\"&quot;\">\r\n"
      "<t:B>eins &lt;&#x1;&#228;&#x1F600;&nbsp;&amp;lt;</t:B><B>zwei<![CDATA[<&amp;>]]>!\xFF</B>"
      "<C><D/><E><D k='1'/></E></C><D k='2'/></s:A>");
  ASSERT_TRUE(baum) << baum.error();
  const Element& a = baum->wurzel();
  EXPECT_EQ(a.name(), "A");
  EXPECT_EQ(a.attribut("Id"), "a&b");
  EXPECT_EQ(a.attribut("Id2"), "\"");
  EXPECT_FALSE(a.hat_attribut("s"));
  ASSERT_EQ(a.kinder("B").size(), 2u);
  EXPECT_EQ(a.kind("B").text(), "eins <\uFFFDä😀&nbsp;&lt;");
  EXPECT_EQ(a.kinder("B")[1]->text(), "zwei<&amp;>!\uFFFD");
  EXPECT_EQ(a.kind("C/E/D").attribut("k"), "1");
  EXPECT_FALSE(a.kind("C/F/D"));
  std::string reihenfolge;
  for (const Element* d : a.nachkommen("D")) reihenfolge += "[" + std::string(d->attribut("k")) + "]";
  EXPECT_EQ(reihenfolge, "[][1][2]");
  EXPECT_EQ(a.kind("C").nachkommen("D").size(), 2u);
}

TEST(Xml, RefusesHostileAndBrokenInput) {
  std::string tief, breit = "<a>", stuecke = "<a>";
  for (int i = 0; i < 500'000; ++i) tief += "<a>";
  for (int i = 0; i < 2'100'000; ++i) breit += "<b/>";
  const std::string faelle[] = {
      "",
      "kein XML",
      "<!DOCTYPE a [<!ENTITY x \"xxxxxxxx\">]><a>&x;</a>",
      tief,
      breit + "</a>",
      "<a><b></a></b>",
      "<a>abgeschnit",
      "<a b=\"",
      "<a><![CDATA[",
      "<a/><a/>",
      "<a></",
      "<",
      "<a b=c/>",
  };
  for (const std::string& fall : faelle) EXPECT_FALSE(lesen(fall)) << fall.substr(0, 60);
}

TEST(Xml, StaysLinearWithLargeTexts) {
  std::string text = "<a>" + std::string(100 << 20, 'A') + "</a>";
  EXPECT_EQ(lesen(std::move(text))->wurzel().text().size(), 100u << 20);
  std::string stuecke = "<a>";  // a text in a million pieces
  for (int i = 0; i < 1'000'000; ++i) stuecke += "xyz<b/>&";
  EXPECT_EQ(lesen(stuecke + "</a>")->wurzel().text().size(), 4'000'000u);
}

TEST(Xml, EscapesEveryValueThatGoesIntoARequest) {
  EXPECT_EQ(stueck(R"(<a b="{}">{}</a>)", std::string("\"><x>'&\x01\x1F\t\n"), stueck("<c>{}</c>", 7)).text(),
            "<a b=\"&quot;&gt;&lt;x&gt;&apos;&amp;\t\n\"><c>7</c></a>");
  EXPECT_EQ(geschuetzt("a\uFFFE\uFFFFä\uFFFD"), "aä\uFFFD");
}

}  // namespace
}  // namespace tamrek_ews::xml
