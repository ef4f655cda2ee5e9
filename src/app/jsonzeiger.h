#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// JSON Pointers: "" is the value itself, "/kunden/0/name" a place in it.
namespace tamrek_app {

const base::Json* an_zeiger(const base::Json& wert, std::string_view zeiger);  // null pointer: no such place
std::string zeigerteil(std::string_view name);                                 // a name as part of a pointer

}  // namespace tamrek_app
