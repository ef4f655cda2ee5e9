#include <gtest/gtest.h>

#include <set>

#include "base/bytes.h"
#include "base/marks.h"
#include "base/unicode.h"

namespace {

using namespace base;

TEST(Unicode, TrimsWhatCountsAsWhiteSpaceAndNothingElse) {
  const std::pair<const char*, const char*> cases[] = {
      {" \t\r\n\v\f a b \n", "a b"},
      {"\u00A0\u2003\u3000\u0085ä\u2028\u202F", "ä"},
      {"\u200Ba\uFEFF", "\u200Ba\uFEFF"},  // zero width is no white space
      {"\u00A0", ""},
      {"", ""},
  };
  for (const auto& [text, trimmed] : cases) {
    EXPECT_EQ(trim(text), trimmed);
    EXPECT_EQ(blank(text), *trimmed == 0);
  }
  EXPECT_EQ(collapse_space("\u00A0 a \u2003\n b\u3000"), "a b");
}

TEST(Unicode, ChangesCaseFullyAndWithoutLocale) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"Über STRAßE", "über straße", "ÜBER STRASSE"},
      {"ΌΣΟΣ", "όσος", "ΌΣΟΣ"},
      {"İI", "i\u0307i", "İI"},
      {"ﬁ", "ﬁ", "FI"},
      {"Plain", "plain", "PLAIN"},
  };
  for (const auto& [text, low, up] : cases) {
    EXPECT_EQ(lower(text), low);
    EXPECT_EQ(upper(text), up);
  }
  EXPECT_EQ(without_marks("Ayşe Groß, Łukasz Ağaoğlu, JÜRGEN"), "ayse gross, lukasz agaoglu, jurgen");
  EXPECT_EQ(lower_ascii("ÄB"), "Äb");
  EXPECT_TRUE(equal_ignoring_ascii_case("Content-TYPE", "content-type"));
  EXPECT_FALSE(equal_ignoring_ascii_case("ä", "Ä"));
}

TEST(Unicode, TellsKindsOfCharactersApart) {
  for (const char32_t c : {U'a', U'Z', U'ä', U'ß', U'中', U'\u0345', U'ª'})
    EXPECT_TRUE(is_letter(c)) << std::hex << static_cast<uint32_t>(c);
  for (const char32_t c : {U'1', U'_', U'@', U'[', U'`', U'{', U'²', U'\u00A0', U'😀'})
    EXPECT_FALSE(is_letter(c)) << std::hex << static_cast<uint32_t>(c);
  for (const char32_t c : {U'7', U'²', U'½', U'٣', U'Ⅷ'}) EXPECT_TRUE(is_alnum(c));
  EXPECT_FALSE(is_alnum(U'-'));
}

TEST(Unicode, CountsAndCutsCharactersNotBytes) {
  EXPECT_EQ(char_count("aä中😀"), 4u);
  EXPECT_EQ(first_chars("aä中😀", 3), "aä中");
  EXPECT_EQ(first_chars("äö", 2), "äö");
  EXPECT_EQ(first_chars("äö", 0), "");
  EXPECT_EQ(chars("aä中😀"), U"aä中😀");
}

TEST(Unicode, RepairsBrokenBytes) {
  const std::pair<std::string, const char*> cases[] = {
      {"abcdefgh\xff", "abcdefgh\uFFFD"},
      {"\xc3", "\uFFFD"},  // cut in the middle
      {"\xe4\xb8"
       "a",
       "\uFFFDa"},
      {"\xc0\xaf", "\uFFFD\uFFFD"},            // overlong "/"
      {"\xed\xa0\x80", "\uFFFD\uFFFD\uFFFD"},  // surrogate
      {"\xf4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},
  };
  for (const auto& [bytes, repaired] : cases) {
    EXPECT_FALSE(is_valid_utf8(bytes));
    EXPECT_EQ(valid_utf8(bytes), repaired);
    EXPECT_TRUE(is_valid_utf8(repaired));
  }
  EXPECT_TRUE(is_valid_utf8(std::string("a\0ä😀", 8)));
}

TEST(Text, ReadsNumbersStrictly) {
  EXPECT_EQ(parse_u32("+0042"), 42u);
  EXPECT_EQ(parse_u32("4294967295"), 4294967295u);
  for (const char* text : {"", "+", "-1", "++1", " 1", "1 ", "4294967296", "0x1", "1.0"})
    EXPECT_FALSE(parse_u32(text)) << text;
}

TEST(Text, SplitsAndReplaces) {
  EXPECT_EQ(split("a;;b;", ';'), (std::vector<std::string_view>{"a", "", "b", ""}));
  EXPECT_EQ(split("", ';').size(), 1u);
  EXPECT_EQ(replace_all("aaa", "aa", "b"), "ba");
  EXPECT_EQ(replace_all("abc", "", "x"), "abc");
  EXPECT_EQ(join({"a", "", "b"}, ", "), "a, , b");
}

TEST(Bytes, Base64RoundTripsAndRefusesForeignForms) {
  std::string bytes;
  for (int length = 0; length < 70; ++length) {
    for (const Base64 variant : {Base64::standard, Base64::url})
      EXPECT_EQ(base64_decode(base64_encode(bytes, variant), variant), bytes);
    bytes += static_cast<char>(length * 37 + 251);
  }
  EXPECT_EQ(base64_encode("\xfb\xff"), "+/8=");
  EXPECT_EQ(base64_encode("\xfb\xff", Base64::url), "-_8");
  for (const char* text : {"+/8", "-_8=", "+/9=", "+/8= ", "A", "A===", "====", "QQ==QQ=="})
    EXPECT_FALSE(base64_decode(text)) << text;
  EXPECT_FALSE(base64_decode("-_8=", Base64::url));
  EXPECT_EQ(base64_decode_lenient(" +/\r\n 8 "), "\xfb\xff");
  EXPECT_EQ(base64_decode_lenient("QQ="), "A");
  EXPECT_FALSE(base64_decode_lenient("Q*=="));
}

TEST(Bytes, KnownDigests) {
  EXPECT_EQ(hex(sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(fnv1a("foobar"), 0x85944171f73967e8u);
}

TEST(Bytes, UuidsAreVersion4AndDiffer) {
  std::set<std::string> seen;
  for (int i = 0; i < 1000; ++i) {
    const std::string uuid = random_uuid();
    ASSERT_EQ(uuid.size(), 36u);
    EXPECT_EQ(uuid[14], '4');
    EXPECT_NE(std::string_view("89ab").find(uuid[19]), std::string_view::npos);
    EXPECT_TRUE(seen.insert(uuid).second);
  }
}

TEST(Bytes, UrlCoding) {
  EXPECT_EQ(url_encode("a b+ä/~"), "a%20b%2B%C3%A4%2F~");
  EXPECT_EQ(url_decode("a%20b+%c3%A4%zz%2"), "a b+ä%zz%2");
  EXPECT_EQ(url_decode("%41"), "A");
}

}  // namespace
