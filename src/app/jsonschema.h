#pragma once

#include <cstddef>
#include <string>

#include "base/json.h"
#include "base/result.h"

// Checks JSON values against a JSON Schema (2020-12, and what older versions wrote differently). References
// stay inside the schema. "format" and the "unevaluated…" keywords restrict nothing.
namespace tamrek_app::jsonschema {

// Whether this is a schema at all. The error is English and for developers.
base::Result<void> pruefen(const base::Json& schema);

// The error is the place of the first violation in the value, as a JSON Pointer: "" is the value itself.
// A schema that makes the check endless or too long violates at "".
base::Result<void> erfuellt(const base::Json& schema, const base::Json& wert);

}  // namespace tamrek_app::jsonschema
