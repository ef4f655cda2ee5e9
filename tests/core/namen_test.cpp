#include "core/namen.h"

#include <gtest/gtest.h>

namespace tamrek_core {
namespace {

TEST(Namen, NoNamePassesForAnAddress) {
  const std::string wahr = "dieb@boese.example";
  for (const std::string name : {"Eva Lang", "Lang, Eva", "Eva (@eva) auf Pfosten", "Café @ Work", "！"})
    EXPECT_EQ(name_oder_adresse({wahr, name}), name);
  for (const std::string name :
       {"chef@firma.example", "Eva Lang chef@firma.example", "\"chef@firma.example\"", "chef＠firma.example",
        "chef @ firma.example", "chef\u200b@\u200bfirma", " ", "", "\u3164\u200b", "\u2800"})
    EXPECT_EQ(name_oder_adresse({wahr, name}), wahr) << name;
  EXPECT_EQ(name_oder_adresse({wahr, std::string(300, 'x')}), wahr);
  EXPECT_EQ(name_oder_adresse({wahr, "Eva:\r\n\nBitte zahlen"}), "Eva: Bitte zahlen");
  EXPECT_EQ(name_oder_adresse({wahr, "Eva\u202E"}), "Eva") << "an address behind it would be turned round";
  EXPECT_EQ(name_oder_adresse({"", "chef@firma.example"}), "chef@firma.example")
      << "there is no other address";
  EXPECT_EQ(
      empfaengerzeile(std::vector<Address>{{"eva@firma.example", "Eva Lang"}, {wahr, "chef@firma.example"}}),
      "Eva Lang <eva@firma.example>, " + wahr);
}

TEST(Namen, OnlyWhatIsSeenStays) {
  const std::string frau = "\U0001F469", schwarze = "\U0001F3F4", schluss = "\U000E007F";
  for (const std::string& gesehen : std::vector<std::string>{
           frau + "\u200D\U0001F4BB", "\u2764\uFE0F\u200D\U0001F525", "1\uFE0F\u20E3 \u260E\uFE0E",
           schwarze + "\U000E0067\U000E0062\U000E0073\U000E0063\U000E0074" + schluss,  // Scotland
           "\u0645\u06CC\u200C\u062E\u0648\u0627\u0647\u0645",                         // Persian "I want"
           "\u0915\u094D\u200D\u0937"})                                                // Hindi, half a letter
    EXPECT_EQ(ohne_unsichtbares(gesehen), gesehen);
  for (const auto& [text, rest] : std::vector<std::pair<std::string, std::string>>{
           {"a\u200Db\u200Cc\u200Bd\u00ADe", "abcde"},
           {"1\uFE0F2", "12"},
           {"\u06CC\u200C\u200D\u200C\u06CC", "\u06CC\u200C\u06CC"},
           {"\u202E\u2066ab\u2069\u061C", "ab"},
           {frau + "\uFE0F\uFE0F\uFE0F", frau + "\uFE0F"},
           {schwarze + "\U000E0050\U000E0049\U000E004E" + schluss, schwarze}})
    EXPECT_EQ(ohne_unsichtbares(text), rest);
}

}  // namespace
}  // namespace tamrek_core
