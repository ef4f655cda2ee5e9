#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "auth/registrierung.h"

// How the addresses and forms of the identity platform are written; used inside this library only.
namespace tamrek_auth {

using Paare = std::vector<std::pair<std::string, std::string>>;

// Null pointer when there is none; the first of several.
const std::string* wert(const Paare& paare, std::string_view name);
std::string erste_zeile(std::string_view text);  // without a final CR

std::string formular(const Paare& paare);  // "a=b&c=d", percent-encoded
std::string bereiche_text(const Registrierung& registrierung);
std::string freigabe_adresse(const Registrierung& registrierung, const std::string& tenant,
                             const std::string& ziel, const std::optional<std::string>& state);

inline constexpr const char* zeitlimit_text =
    "Der Anmeldedienst hat innerhalb von 30 Sekunden nicht geantwortet.";

}  // namespace tamrek_auth
