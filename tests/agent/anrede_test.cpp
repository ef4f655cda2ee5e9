#include "agent/anrede.h"

#include <gtest/gtest.h>

#include "agent/sprache.h"

using namespace tamrek_agent;

namespace {

// "Sie 6:0 sicher"
std::string urteil(std::string_view text) {
  const anrede::Anredebefund befund = anrede::anrede(text);
  uint32_t du = 0, sie = 0;
  for (const auto& merkmal : befund.merkmale) (merkmal.sie ? sie : du) += merkmal.gewicht;
  const std::string gewicht = std::to_string(sie) + ":" + std::to_string(du);
  using enum anrede::Anredebefund::Urteil;
  if (befund.urteil == offen) return gewicht + " offen";
  return gewicht + (befund.urteil == sicher ? " sicher " : " vermutlich ") + (befund.sie ? "Sie" : "du");
}

}  // namespace

TEST(Anrede, InformalOrFormal) {
  struct {
    const char *text, *erwartet;
  } faelle[] = {
      {"Sehr geehrte Frau Berg,\r\n\r\nvielen Dank für Ihre Nachricht.\r\n\r\nMit freundlichen "
       "Grüßen\r\nJan, du",
       "6:0 sicher Sie"},
      {"Hallo Anna,\nkannst du mir das schicken?\nViele Grüße", "0:3 vermutlich du"},
      {"Hallo Anna,\nkannst du mir das schicken?\nDanke dir!\nViele Grüße", "0:5 sicher du"},
      {"Hallo Anna,\nhast du morgen Zeit? Dann kommst du einfach vorbei.", "0:3 vermutlich du"},
      {"Hallo zusammen,\nich bin morgen nicht da.", "0:0 offen"},
      {"Hallo\nIch habe gestern mit ihr gesprochen. Sie hat zugesagt.", "0:0 offen"},
      {"Guten Tag,\nSie können wie besprochen, Sie wissen ja, kommen.", "2:0 vermutlich Sie"},
      {"Guten Tag.\nSie können kommen.", "0:0 offen"},
      {"Sehr geehrter Herr Kurz,\ndu und dir", "4:4 offen"},
      {"Hallo Eva,\nlies das:\n> Sehr geehrte Frau, wie Sie wissen\nlg, Tom\nIhnen", "0:2 vermutlich du"},
      {"Hi Eva,\nanbei.\n--\nSagen wir du", "0:1 offen"},
      {"Hi Eva,\nthanks for the plan, you should have it back by Monday. du dir dich", "0:0 offen"},
      {"Hi Eva,\r\n\r\nhave you seen it?\r\n\r\ndu dir\r\n", "0:5 sicher du"},  // too short to be English
      {"Hi Eva,\r\n\r\n\r\nhave you seen the plan?\r\n\r\ndu dir\r\n", "0:0 offen"},
      {"", "0:0 offen"},
  };
  for (const auto& fall : faelle) EXPECT_EQ(urteil(fall.text), fall.erwartet) << fall.text;
}

TEST(Sprache, TheOneWithTheMostCommonWords) {
  using vorpruefung::sprache;
  EXPECT_EQ(sprache("Bitte schicken Sie uns das Angebot noch in dieser Woche"), "de");
  EXPECT_EQ(sprache("Please send us the offer before the end of this week"), "en");
  EXPECT_EQ(sprache("Merci de nous envoyer votre offre avant la fin de la semaine"), "fr");
  EXPECT_EQ(sprache("Please send us the offer"), std::nullopt);
  EXPECT_EQ(sprache("der die the and xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx"), std::nullopt);
}
