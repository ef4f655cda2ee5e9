#include <gtest/gtest.h>

#include "app/jsonschema.h"

namespace tamrek_app {
namespace {

using base::Json;

Json json(std::string_view text) {
  return Json::parse(text).value();
}

// "ja", or the place of the violation.
std::string erfuellt(std::string_view schema, std::string_view wert) {
  EXPECT_TRUE(jsonschema::pruefen(json(schema))) << schema;
  const auto ergebnis = jsonschema::erfuellt(json(schema), json(wert));
  return ergebnis ? "ja" : ergebnis.error();
}

TEST(Jsonschema, NamesThePlaceOfTheFirstViolation) {
  const char* kunde = R"({
    "type": "object", "required": ["name"], "additionalProperties": false,
    "properties": {
      "name": {"type": "string", "minLength": 2, "pattern": "^[A-ZÄÖÜ]"},
      "menge": {"type": "integer", "minimum": 1, "exclusiveMaximum": 10, "multipleOf": 0.5},
      "art": {"enum": ["neu", 1, null]},
      "a/b": {"type": ["string", "null"]},
      "zeilen": {"type": "array", "maxItems": 3, "uniqueItems": true, "items": {"$ref": "#/$defs/zeile"}}},
    "$defs": {"zeile": {"type": "object", "properties": {"unter": {"$ref": "#/$defs/zeile"}},
                        "patternProperties": {"^x": {"type": "number"}}}}})";
  const std::pair<const char*, const char*> faelle[] = {
      {R"({"name":"Öl","menge":2.0,"art":1.0,"a/b":null,"zeilen":[{},{"x1":1.5}]})", "ja"},
      {R"({})", ""},
      {R"({"name":"Ö"})", "/name"},
      {R"({"name":"öl"})", "/name"},
      {R"({"name":"Öl","menge":2.5})", "/menge"},
      {R"({"name":"Öl","menge":10})", "/menge"},
      {R"({"name":"Öl","art":"alt"})", "/art"},
      {R"({"name":"Öl","a/b":1})", "/a~1b"},
      {R"({"name":"Öl","fremd":1})", "/fremd"},
      {R"({"name":"Öl","zeilen":[{},{"unter":{"x":"1"}}]})", "/zeilen/1/unter/x"},
      {R"({"name":"Öl","zeilen":[{"x":1},{"x":1.0}]})", "/zeilen"},
      {R"([])", ""}};
  for (const auto& [wert, ort] : faelle) EXPECT_EQ(erfuellt(kunde, wert), ort) << wert;
}

TEST(Jsonschema, CombinesSchemas) {
  const char* schema = R"({
    "anyOf": [{"required": ["mail"]}, {"required": ["telefon"]}],
    "not": {"required": ["gesperrt"]},
    "if": {"properties": {"land": {"const": "DE"}}, "required": ["land"]},
    "then": {"properties": {"plz": {"pattern": "^[0-9]{5}$"}}},
    "else": {"maxProperties": 2},
    "dependentRequired": {"plz": ["land"]}})";
  const std::pair<const char*, const char*> faelle[] = {{R"({"mail":"a","land":"DE","plz":"12345"})", "ja"},
                                                        {R"({"land":"DE"})", ""},
                                                        {R"({"mail":"a","land":"DE","plz":"A-1"})", "/plz"},
                                                        {R"({"mail":"a","plz":"1"})", ""},
                                                        {R"({"mail":"a","telefon":"b","land":"CH"})", ""},
                                                        {R"({"mail":"a","gesperrt":1})", ""},
                                                        {R"({"mail":"a","land":"CH"})", "ja"}};
  for (const auto& [wert, ort] : faelle) EXPECT_EQ(erfuellt(schema, wert), ort) << wert;
}

TEST(Jsonschema, RefusesWhatIsNoSchema) {
  for (const char* schema :
       {R"([])", R"({"type":"text"})", R"({"type":[]})", R"({"properties":{"a":5}})", R"({"minLength":-1})",
        R"({"pattern":"("})", R"({"items":{"required":"a"}})", R"({"$ref":"#/fehlt"})",
        R"({"$ref":"https://x.example/schema"})", R"({"allOf":[]})", R"({"multipleOf":0})"})
    EXPECT_FALSE(jsonschema::pruefen(json(schema))) << schema;
}

// Schemas come from strangers.
TEST(Jsonschema, EndsWithHostileSchemas) {
  EXPECT_NE(erfuellt(R"({"$ref":"#"})", "1"), "ja");
  EXPECT_NE(erfuellt(R"({"not":{"$ref":"#"}})", "1"), "ja");
  EXPECT_NE(erfuellt(R"({"pattern":"^(a+)+$"})", "\"" + std::string(40, 'a') + "b\""), "ja");
  std::string verdoppelnd = R"({"$ref":"#/$defs/a0","$defs":{)";
  for (int i = 0; i < 40; ++i) {
    const std::string naechstes = R"({"$ref":"#/$defs/a)" + std::to_string(i + 1) + "\"}";
    verdoppelnd += "\"a" + std::to_string(i) + R"(":{"anyOf":[)" + naechstes + "," + naechstes + "]},";
  }
  EXPECT_NE(erfuellt(verdoppelnd + R"("a40":false}})", "1"), "ja");
}

}  // namespace
}  // namespace tamrek_app
