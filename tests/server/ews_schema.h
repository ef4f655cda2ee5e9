#pragma once

#include <optional>
#include <pugixml.hpp>
#include <string>
#include <string_view>

namespace server {

// Names of the two namespaces become the usual prefixes: "m:GetItem", "t:ItemId"; "soap:Body". Others: "?".
std::string qualified(const pugi::xml_node& node);

// Checks a request element against the schema of Exchange 2010 SP2 the way the server does before it looks
// at anything: names, order, required parts, attributes and the form of values. The error is one sentence.
std::optional<std::string> schema_error(const pugi::xml_node& element);

}  // namespace server
