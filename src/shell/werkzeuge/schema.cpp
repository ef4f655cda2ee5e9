#include "shell/werkzeuge/schema.h"

#include "app/jsonschema.h"
#include "base/record.h"
#include "base/result.h"
#include "base/unicode.h"

namespace tamrek::werkzeuge {

base::Json Argument::leer() const {
  const base::Json form = *base::Json::parse("{" + std::string(schema) + "}");
  if (form["type"] == base::Json("string")) return "";
  if (schaltet) return false;
  return form["type"] == base::Json("array") ? base::Json::list() : base::Json();
}

std::string schema_aus(const std::vector<Argument>& argumente) {
  std::string schema = R"({"type":"object","properties":{)", noetige, leerbare;
  for (const Argument& jedes : argumente) {
    if (!schema.ends_with('{')) schema += ',';
    schema += base::to_json(jedes.name) + ":{" + std::string(jedes.schema);
    if (!jedes.beschreibung.empty()) schema += R"(,"description":)" + base::to_json(jedes.beschreibung);
    if (!jedes.standard.empty()) schema += R"(,"default":)" + std::string(jedes.standard);
    schema += '}';
    if (jedes.noetig) noetige += (noetige.empty() ? "" : ",") + base::to_json(jedes.name);
    if (jedes.leerbar()) leerbare += (leerbare.empty() ? "" : ",") + base::to_json(jedes.name);
  }
  if (!leerbare.empty())
    schema += "," + base::to_json(leeren) + R"(:{"type":"array","items":{"enum":[)" + leerbare +
              R"(]},"description":"Was leer werden soll. Ein leeres Feld gilt als nicht genannt"})";
  return schema + "}" + (noetige.empty() ? "" : R"(,"required":[)" + noetige + "]") + "}";
}

base::Result<void> passend(const std::vector<Argument>& argumente, const base::Json& werte) {
  for (const Argument& jedes : argumente) {
    const base::Json& wert = werte[jedes.name];
    const auto schema = base::Json::parse("{" + std::string(jedes.schema) + "}");
    const bool noetig = jedes.noetig || (jedes.fuer_neues && base::blank(werte["kennung"].text_or())),
               leer = wert.text() && noetig && !jedes.darf_leer_sein && base::blank(*wert.text()),
               fehlt = wert.is_null() || leer,
               liste_als_text = wert.text() && (*schema)["type"] == base::Json("array");
    if (fehlt ? !noetig : liste_als_text || tamrek_app::jsonschema::erfuellt(*schema, wert)) continue;
    return std::unexpected("Das Feld „" + std::string(jedes.name) + "\" " +
                           ((*schema)["type"] == base::Json("integer") ? "fehlt oder ist keine Zahl"
                            : fehlt                                    ? "fehlt oder ist leer"
                                                                       : "hat die falsche Form") +
                           ". Erwartet wird: " + schema_aus(argumente));
  }
  return {};
}

}  // namespace tamrek::werkzeuge
