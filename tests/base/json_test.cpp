#include "base/json.h"

#include <gtest/gtest.h>

#include <limits>

#include "base/record.h"
#include "base/unicode.h"

namespace {

using base::Json;

enum class Farbe { rot, blau };
ENUM_TEXTS(Farbe, rot, blau)

struct Innen {
  std::string name;
  FIELDS(name)
};

struct Probe {
  uint32_t zahl = 0;
  std::optional<int64_t> dauerMs;
  std::vector<Innen> liste;
  Farbe farbe = Farbe::rot;
  std::string url = "vorgabe";
  bool default_ = false;
  FIELDS(zahl, dauerMs, liste, farbe, url, default_)
  DEFAULTED(url)
};

TEST(Record, WritesEveryKeyInDeclaredOrderAndReadsItBack) {
  Probe probe{7, std::nullopt, {{"Ä\"\x01/"}}, Farbe::blau, "x", true};
  const std::string text = base::to_json(probe);
  EXPECT_EQ(
      text,
      R"({"zahl":7,"dauerMs":null,"liste":[{"name":"Ä\"\u0001/"}],"farbe":"blau","url":"x","default":true})");
  EXPECT_EQ(base::to_json(*base::from_json<Probe>(text)), text);
}

TEST(Record, RefusesWhatIsNotExactlyTheRecord) {
  using Kind = base::ReadError::Kind;
  const auto with = [](std::string members) {
    return R"({"liste":[],"farbe":"rot","default":false)" + members + "}";
  };
  const std::pair<std::string, std::optional<Kind>> cases[] = {
      {with(R"(,"zahl":4294967295,"weiteres":[1])"), std::nullopt},
      {with(R"(,"zahl":1.0)"), Kind::type},
      {with(R"(,"zahl":1e3)"), Kind::type},
      {with(R"(,"zahl":-1)"), Kind::type},
      {with(R"(,"zahl":4294967296)"), Kind::type},
      {with(R"(,"zahl":99999999999999999999)"), Kind::type},
      {with(R"(,"zahl":"1")"), Kind::type},
      {with(R"(,"zahl":null)"), Kind::type},
      {with(R"(,"zahl":1,"url":null)"), Kind::type},
      {with(""), Kind::missing},
      {with(R"(,"zahl":1,"zahl":1)"), Kind::repeated},
      {with(R"(,"zahl":1)") + "x", Kind::syntax},
      {R"({"zahl":1,"liste":[],"farbe":"gelb","default":false})", Kind::type},
      {"[]", Kind::type},
  };
  for (const auto& [text, expected] : cases) {
    auto read = base::from_json<Probe>(text);
    EXPECT_EQ(read.has_value(), !expected.has_value()) << text;
    if (!read && expected) {
      EXPECT_EQ(read.error().kind, *expected) << text << ": " << read.error().text();
    }
  }
  auto deep =
      base::from_json<Probe>(R"({"zahl":1,"liste":[{"name":"a"},{"name":5}],"farbe":"rot","default":false})");
  EXPECT_EQ(deep.error().text(), "invalid type: an integer, expected a string at liste.1.name");
}

TEST(Json, KeepsNumbersExact) {
  for (const char* text : {"-9223372036854775808", "18446744073709551615", "1.0", "0.1", "-0.0", "1.5e-07",
                           "[1,255,256]", R"({"a":1,"b":[]})", "[0,0]", "12345678.9"})
    EXPECT_EQ(Json::parse(text)->write(), text);
  EXPECT_FALSE(Json::parse("1.0")->int64());
  EXPECT_EQ(Json::parse("18446744073709551615")->uint64(), std::numeric_limits<uint64_t>::max());
}

TEST(Json, RefusesHostileText) {
  EXPECT_FALSE(Json::parse(std::string(1'000'000, '[')));
  for (const char* text : {"", "\"\xff\"", R"("\ud800")", "{\"a\":1,}", "nul", "1 2", "\"a\nb\"", "01"})
    EXPECT_FALSE(Json::parse(text)) << text;
  EXPECT_EQ(Json::parse("{\"kennwort\":\"geheim\xff").error(),
            "parse error at line 1, column 20: syntax error while parsing value - invalid string: ill-formed "
            "UTF-8 byte");
}

TEST(Json, ByteListsStaySmallAndReadable) {
  std::string text = "[0";
  for (int i = 1; i < 3'000'000; ++i) text += ",7";
  auto json = Json::parse(text + "]");
  ASSERT_TRUE(json);
  EXPECT_EQ(json->bytes()->size(), 3'000'000u);
  EXPECT_EQ(json->at(5).int64(), 7);
  EXPECT_EQ(base::read_json<std::vector<uint8_t>>(*json)->size(), 3'000'000u);
}

// Errors end up in replies, which have to be readable in turn.
TEST(Json, TellsOfBrokenTextInWholeCharacters) {
  const auto gelesen = Json::parse("[\"a\xff\"]");
  ASSERT_FALSE(gelesen);
  EXPECT_TRUE(base::is_valid_utf8(gelesen.error())) << gelesen.error();
}

}  // namespace
