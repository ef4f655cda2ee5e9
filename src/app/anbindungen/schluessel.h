#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "app/anbindungen/konfiguration.h"
#include "base/result.h"

// The access keys of the connections. They lie in the keychain, apart for each data directory.
namespace tamrek_app::anbindungen {

using Schluessel = std::optional<std::string>;

base::Result<Schluessel> schluessel_lesen(const std::filesystem::path& datenverzeichnis,
                                          const std::string& verbindung);
// Replaces the key; without one it is deleted.
base::Result<void> schluessel_setzen(const std::filesystem::path& datenverzeichnis,
                                     const std::string& verbindung, const Schluessel& schluessel);

}  // namespace tamrek_app::anbindungen
