#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/modell.h"

// Header lines of outgoing mail as the outbox keeps it: never folded, ended by CRLF. No general reader.
namespace tamrek_core {

// What follows `anfang` ("Content-Type:") in the first line of the header block that begins so, whatever the
// case.
std::optional<std::string_view> mime_wert(std::string_view kopf, std::string_view anfang);
std::string_view message_id(std::string_view mime);  // of a whole message, "" without one
std::string mime_lesbar(std::string_view wert);      // encoded words as text
// The parameter `name` of a value like `multipart/mixed; boundary="…"`, "" without one.
std::string_view mime_parameter(std::string_view wert, std::string_view name);

// `"Lang, Eva" <eva@firma.de>, jonas@firma.de`
std::string mime_personen(std::span<const Address> personen);
std::vector<Address> mime_personen_aus(std::string_view wert);

}  // namespace tamrek_core
