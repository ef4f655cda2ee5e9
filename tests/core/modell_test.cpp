#include <gtest/gtest.h>

#include "core/backend.h"

namespace {

using namespace tamrek_core;

TEST(Mutation, EveryKindSurvivesTheOutbox) {
  const std::pair<Mutation, std::string> cases[] = {
      {MarkRead{"ä/1", true}, R"({"MarkRead":{"id":"ä/1","read":true}})"},
      {Flag{"1", false}, R"({"Flag":{"id":"1","flagged":false}})"},
      {MarkAnswered{"1", Antwort::allen_geantwortet},
       R"({"MarkAnswered":{"id":"1","antwort":"allen_geantwortet"}})"},
      {SetCategories{"1", {"Rot"}, {{"Blau"}}},
       R"({"SetCategories":{"id":"1","kategorien":["Rot"],"vorher":["Blau"]}})"},
      {Move{"1", "2"}, R"({"Move":{"id":"1","to":"2"}})"},
      {Delete{"1"}, R"({"Delete":{"id":"1"}})"},
      {SaveDraft{"qd-1", "From: a\r\n"}, R"({"SaveDraft":{"client_token":"qd-1","raw_mime":"From: a\r\n"}})"},
      {Send{"qd-2", "x"}, R"({"Send":{"client_token":"qd-2","raw_mime":"x"}})"},
  };
  for (const auto& [mutation, json] : cases) {
    EXPECT_EQ(mutation_json(mutation), json);
    const auto read = mutation_from_json(json);
    ASSERT_TRUE(read) << read.error();
    EXPECT_EQ(read->index(), mutation.index());
    EXPECT_EQ(mutation_json(*read), json);
  }
  const auto older = mutation_from_json(R"({"MarkAnswered":{"id":"1","antwort":"AllenGeantwortet"}})");
  ASSERT_TRUE(older) << older.error();
  EXPECT_EQ(std::get<MarkAnswered>(*older).antwort, Antwort::allen_geantwortet);

  for (const char* broken : {"", "[]", "{}", R"({"Weg":{"id":"1"}})", R"({"Delete":{}})",
                             R"({"Delete":{"id":"1"},"Flag":{"id":"1","flagged":true}})",
                             R"({"MarkAnswered":{"id":"1","antwort":"nie"}})"})
    EXPECT_FALSE(mutation_from_json(broken)) << broken;
}

TEST(Error, SaysWhatHappenedAndWhetherToTryAgain) {
  const std::tuple<Error, std::string, bool> cases[] = {
      {Error::network("weg"), "Netzwerkfehler: weg", true},
      {Error::timeout(30000), "Zeitüberschreitung nach 30000 ms", true},
      {Error::server(503, "voll"), "Der Server meldet einen Fehler (503): voll", true},
      {Error::server(499, "x"), "Der Server meldet einen Fehler (499): x", false},
      {Error::rate_limited(7), "Zu viele Anfragen, frühestens in 7 s erneut", true},
      {Error::auth("x"), "Anmeldung erforderlich: x", false},
      {Error::not_found("x"), "Nicht gefunden: x", false},
      {Error::protocol("x"), "Unerwartete Antwort des Anbieters: x", false},
      {Error::unsupported("x"), "Nicht unterstützt: x", false},
      {Error::other("x"), "x", false},
  };
  for (const auto& [error, text, retry] : cases) {
    EXPECT_EQ(error.text(), text);
    EXPECT_EQ(error.retry(), retry) << text;
  }
}

}  // namespace
