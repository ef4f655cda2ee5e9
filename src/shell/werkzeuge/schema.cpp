#include "shell/werkzeuge/schema.h"

#include "base/record.h"

namespace tamrek::werkzeuge {

std::string schema_aus(const std::vector<Argument>& argumente) {
  std::string schema = R"({"type":"object","properties":{)", noetige;
  for (const Argument& jedes : argumente) {
    if (!schema.ends_with('{')) schema += ',';
    schema += base::to_json(jedes.name) + ":{" + std::string(jedes.schema);
    if (!jedes.beschreibung.empty()) schema += R"(,"description":)" + base::to_json(jedes.beschreibung);
    if (!jedes.standard.empty()) schema += R"(,"default":)" + std::string(jedes.standard);
    schema += '}';
    if (jedes.noetig) noetige += (noetige.empty() ? "" : ",") + base::to_json(jedes.name);
  }
  return schema + "}" + (noetige.empty() ? "" : R"(,"required":[)" + noetige + "]") + "}";
}

}  // namespace tamrek::werkzeuge
