#include "core/mimeteil.h"

#include <gtest/gtest.h>

namespace {

using tamrek_core::mimeteil;

TEST(Mimeteil, IsFoundHoweverAServerWritesIt) {
  const std::string kopf = "Subject: Planung\r\nContent-Type: multipart/mixed;\r\n\tboundary=\"a\"\r\n\r\n";
  const std::string innen =
      "Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n\r\nHallo\r\n--b\r\n";
  const std::pair<std::string, std::string> teile[] = {
      {"Content-Type: text/calendar;\r\n method=REQUEST\r\nContent-Transfer-Encoding: "
       "BASE64\r\n\r\nS8\r\nO8cg==",
       "Kür"},
      {"CONTENT-TYPE: Text/Calendar\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\nK=C3=\r\n=BCr=",
       "Kür="},
      {"Content-Type: text/calendar\r\n\r\nKür", "Kür"},
  };
  for (const auto& [teil, inhalt] : teile) {
    const auto fund = mimeteil("Vorwort\r\n" + kopf + "--a\r\n" + innen + teil + "\r\n--b--\r\n\r\n--a--\r\n",
                               "text/calendar");
    ASSERT_TRUE(fund) << teil;
    EXPECT_EQ(fund->inhalt, inhalt);
  }
  EXPECT_FALSE(mimeteil(kopf + "--a\r\n" + innen + "--b--", "text/calendar"));
  EXPECT_FALSE(mimeteil(kopf + "--a", "text/calendar"));
}

TEST(Mimeteil, EndlessNestingEnds) {
  std::string brief;
  for (int i = 0; i < 20'000; ++i) brief += "Content-Type: multipart/mixed; boundary=a\r\n\r\n--a\r\n";
  EXPECT_FALSE(mimeteil(brief, "text/calendar"));
}

}  // namespace
