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

}  // namespace
}  // namespace tamrek_core
