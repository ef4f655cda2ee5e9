#pragma once

#include <cstddef>
#include <expected>
#include <string>

#include "base/json.h"

// Checks JSON values against a JSON Schema (2020-12, and what older versions wrote differently). References
// stay inside the schema. "format" and the "unevaluated…" keywords restrict nothing.
namespace tamrek_app::jsonschema {

// Whether this is a schema at all. The error is English and for developers.
std::expected<void, std::string> pruefen(const base::Json& schema);

// The error is the place of the first violation in the value, as a JSON Pointer: "" is the value itself.
// A schema that makes the check endless or too long violates at "".
std::expected<void, std::string> erfuellt(const base::Json& schema, const base::Json& wert);

}  // namespace tamrek_app::jsonschema
