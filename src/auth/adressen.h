#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "auth/registrierung.h"

// How the addresses and forms of the identity platform are written; used inside this library only.
namespace tamrek_auth {

using Paare = std::vector<std::pair<std::string, std::string>>;

std::string formular(const Paare& paare);  // "a=b&c=d", percent-encoded
std::string bereiche_text(const Registrierung& registrierung);
std::string freigabe_adresse(const Registrierung& registrierung, const std::string& tenant,
                             const std::string& ziel, const std::optional<std::string>& state);

}  // namespace tamrek_auth
