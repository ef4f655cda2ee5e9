#include "shell/mitarbeiter/katalog.h"

#include <gmock/gmock.h>

#include "base/unicode.h"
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

// A group that is missing costs a call of the model more.
TEST(Assistentenkatalog, knows_from_the_order_which_tools_it_needs) {
  Json alle = katalog();
  alle.push_back(Json::object(
      {{"name", "anbindung.crm.kunden"},
       {"beschreibung", "Kundenregister · Liest Daten aus dem eingerichteten System. Sucht Firmen."},
       {"schema", Json::object()}}));
  const struct {
    const char *auftrag, *gruppen;
  } faelle[] = {
      {"Danke!", ""},
      {"Guten Morgen, wie geht es dir?", ""},
      {"Schreib an bernd@kunde.example, dass es passt", "mail"},
      {"Antworte ihm, dass ich mich morgen melde", "mail"},
      {"Leg die Rechnung in den Ordner Ablage", "mail"},
      {"Trag morgen um 10 Uhr eine Besprechung ein", "kalender"},
      {"Lege einen Kontakt für Bernd an", "kontakte"},
      {"Hak die Aufgabe ab", "aufgaben"},
      {"Notier dir das", "notizen"},
      {"Merk dir: Rechnungen gehören zu Paul", "regeln"},
      {"Welche Kunden haben wir in Bremen?", "anbindungen anbindung.crm"},
  };
  for (const auto& [auftrag, gruppen] : faelle)
    EXPECT_EQ(base::join(gemeint(auftrag, alle), " "), gruppen) << auftrag;
  for (size_t i = 0; i < alle.size(); ++i)
    EXPECT_NE(gruppe_von(alle.at(i)["name"].text_or()), "") << alle.at(i)["name"].write();
}

TEST(Assistentenkatalog, takes_only_whole_decisions) {
  const auto taugt = [](const char* antwort) { return arbeitsantwort(antwort).has_value(); };
  EXPECT_TRUE(taugt(R"({"antwort":"Hallo","werkzeug":"","argumente":""})"));
  EXPECT_TRUE(taugt(R"({"antwort":"","werkzeug":"anbindung.crm.kunde","argumente":"{}"})"));
  for (const char* falsch :
       {R"({"antwort":"Hallo","werkzeug":""})", R"({"antwort":"","werkzeug":"mail.suchen","argumente":"[]"})",
        R"({"antwort":"","werkzeug":"mail.suchen","argumente":{}})",
        R"({"antwort":"","antwort":"","werkzeug":"","argumente":""})", "Hallo"})
    EXPECT_FALSE(taugt(falsch)) << falsch;
}

}  // namespace
}  // namespace tamrek::mitarbeiter
