#include "shell/mitarbeiter/katalog.h"

#include <gmock/gmock.h>

#include "base/unicode.h"
#include "shell/mitarbeiter/prompt.h"

namespace tamrek::mitarbeiter {
namespace {

// A group that is missing costs a call of the model more.
TEST(Assistentenkatalog, KnowsFromTheOrderWhichToolsItNeeds) {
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

// Models write the same step in many ways.
TEST(Assistentenkatalog, UnderstandsStepsAsModelsWriteThem) {
  const auto gelesen = [](const char* text, std::vector<std::string> weitere = {}) -> std::string {
    const auto schritt = arbeitsantwort({text, {}, std::move(weitere)});
    return schritt ? schritt->antwort + "|" + schritt->werkzeug + "|" + schritt->argumente.write() : "?";
  };
  const std::string suche = R"(|mail.suchen|{"frage":"x"})",
                    als_text = R"({"antwort":"","werkzeug":"mail.suchen","argumente":"{\"frage\":\"x\"}"})";
  const std::pair<const char*, std::string> faelle[] = {
      {R"({"antwort":"Hallo","werkzeug":"","argumente":""})", "Hallo||{}"},
      {R"({"antwort":"Hallo"})", "Hallo||{}"},
      {R"({"antwort":"Hallo","werkzeug":"none","argumente":"{}"})", "Hallo||{}"},
      {R"({"antwort":"Hallo","werkzeug":null,"argumente":null})", "Hallo||{}"},
      {als_text.c_str(), suche},
      {R"({"werkzeug":"mail.suchen","argumente":{"frage":"x"}})", suche},
      {R"({"antwort":null,"werkzeug":"mail.ordner","argumente":""})", "|mail.ordner|{}"},
      {R"({"antwort":"","werkzeug":"mail.suchen","argumente":"[]"})", "?"},
      {R"({"antwort":"","werkzeug":"mail.suchen","argumente":"{"})", "?"},
      {R"({"text":"Hallo"})", "?"},
      {"Hallo", "?"},
      // A backslash too many, and some that belong there.
      {R"({"werkzeug":"x","argumente":"{\"text\":\"Hallo Eva:\\\\n\\\\nja\"}"})",
       R"(|x|{"text":"Hallo Eva:\n\nja"})"},
      {R"({"werkzeug":"x","argumente":"{\"text\":\"Siehe C:\\\\neu\"}"})", R"(|x|{"text":"Siehe C:\\neu"})"},
      {R"({"werkzeug":"x","argumente":"{\"text\":\"Siehe neu\\\\neu\\\\Plan\"}"})",
       R"(|x|{"text":"Siehe neu\\neu\\Plan"})"}};
  for (const auto& [text, erwartet] : faelle) EXPECT_EQ(gelesen(text), erwartet) << text;
  // Two steps at once: the first call counts, not a word that was said before it.
  EXPECT_EQ(gelesen(R"({"antwort":"Ich sehe nach.","werkzeug":"","argumente":""})", {als_text}), suche);
  EXPECT_EQ(gelesen(als_text.c_str(), {R"({"antwort":"Erledigt.","werkzeug":"","argumente":""})"}), suche);
}

}  // namespace
}  // namespace tamrek::mitarbeiter
