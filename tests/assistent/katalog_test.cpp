#include "shell/mitarbeiter/katalog.h"

#include <gmock/gmock.h>

#include "shell/mitarbeiter/prompt.h"

namespace tamrek::mitarbeiter {
namespace {

TEST(Assistentenkatalog, asks_before_anything_leaves_the_program) {
  const struct {
    const char *name, *argumente;
    bool fragt;
  } faelle[] = {
      {"mail.senden", "{}", true},
      {"mail.entwurf", "{}", false},
      {"mail.verschieben", "{}", true},
      {"notizen.speichern", "{}", false},
      {"aufgaben.entfernen", "{}", true},
      {"kalender.speichern", "{}", true},
      {"kalender.anlegen", R"({"teilnehmer":null})", false},
      {"kalender.anlegen", R"({"teilnehmer":" "})", false},
      {"kalender.anlegen", R"({"teilnehmer":[]})", false},
      {"kalender.anlegen", R"({"teilnehmer":["a@b.example"]})", true},
      {"kalender.anlegen", R"({"teilnehmer":true})", true},
      {"dateien.ordner", "{}", true},
      {"gibt.es.nicht", "{}", true},
  };
  for (const auto& [name, argumente, fragt] : faelle)
    EXPECT_EQ(mitarbeiter::fragt(name, Json::parse(argumente).value(), false), fragt) << name << argumente;
}

TEST(Assistentenkatalog, offers_no_tool_that_it_would_refuse) {
  const Json alle = katalog();
  for (size_t i = 0; i < alle.size(); ++i) {
    const std::string name = alle.at(i)["name"].text_or();
    EXPECT_TRUE(erlaubt(name)) << name;
    EXPECT_TRUE(alle.at(i)["schema"]["properties"].is_object()) << name;
    EXPECT_FALSE(lesen(name) && fragt(name, Json::object(), true)) << name;
  }
  EXPECT_FALSE(erlaubt("dateien.ordner"));
}

TEST(Assistentenkatalog, takes_only_whole_decisions) {
  const auto taugt = [](const char* antwort) { return arbeitsantwort(antwort).has_value(); };
  EXPECT_TRUE(taugt(R"({"antwort":"Hallo","werkzeug":"","argumente":""})"));
  EXPECT_TRUE(taugt(R"({"antwort":"","werkzeug":"anbindung.crm.kunde","argumente":"{}"})"));
  for (const char* falsch :
       {R"({"antwort":"Hallo","werkzeug":""})", R"({"antwort":"","werkzeug":"mail.suchen","argumente":"[]"})",
        R"({"antwort":"","werkzeug":"mail.suchen","argumente":{}})",
        R"({"antwort":"","werkzeug":"dateien.ordner","argumente":"{}"})",
        R"({"antwort":"","antwort":"","werkzeug":"","argumente":""})", "Hallo"})
    EXPECT_FALSE(taugt(falsch)) << falsch;
}

}  // namespace
}  // namespace tamrek::mitarbeiter
