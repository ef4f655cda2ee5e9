#pragma once

#include <initializer_list>
#include <optional>
#include <string_view>
#include <vector>

#include "base/json.h"

// JSON schemas as models are given them.
namespace tamrek_agent::schema {

using base::Json;

inline Json text() {
  return Json::object({{"type", "string"}});
}
inline Json eines_von(const std::vector<Json>& worte) {
  return Json::object({{"type", "string"}, {"enum", worte}});
}
inline Json liste(Json elemente, std::optional<unsigned> mindestens, unsigned hoechstens) {
  Json liste = Json::object({{"type", "array"}, {"items", std::move(elemente)}, {"maxItems", hoechstens}});
  if (mindestens) liste.set("minItems", *mindestens);
  return liste;
}
// Every field must be there, and no other.
inline Json objekt(const std::vector<Json::Member>& felder) {
  Json eigenschaften = Json::object(), namen = Json::list();
  for (const auto& [name, schema] : felder) {
    eigenschaften.set(name, schema);
    namen.push_back(name);
  }
  return Json::object({{"type", "object"},
                       {"properties", std::move(eigenschaften)},
                       {"required", std::move(namen)},
                       {"additionalProperties", false}});
}

}  // namespace tamrek_agent::schema
