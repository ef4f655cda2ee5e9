#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/fehler.h"
#include "core/postfachart.h"

// Which mailboxes the program was connected to. These functions need no kernel: each opens the store of the
// data directory for itself.
namespace tamrek_app {

struct Verbindung {
  tamrek_core::Postfachweg weg = tamrek_core::Postfachweg::graph;
  std::string konto;
  std::string server, benutzer;  // of eas and ews
  std::string geraet;            // of eas
  bool operator==(const Verbindung&) const = default;
};

// Enters an account with the way to it, when it isn't there yet, before anything is attached to it: whoever
// finds it, also after a kill, knows what it is. `haupt`: itself, or the account that it is shared with. The
// first one of the user's own becomes the main account.
Result<void> konto_eintragen(const std::filesystem::path& datenverzeichnis, const std::string& konto,
                             tamrek_core::Postfachart art, const std::string& server,
                             const std::string& benutzer, const std::string& haupt);

// How an address is written here, which is the same in any letter case; a new one stays as it is.
Result<std::string> hiesige_adresse(const std::filesystem::path& datenverzeichnis, std::string_view adresse);

Result<std::optional<std::string>> gemerktes_konto(const std::filesystem::path& datenverzeichnis);
Result<std::optional<Verbindung>> gemerkte_verbindung(const std::filesystem::path& datenverzeichnis);
// The mailboxes that others share with the account `haupt`.
Result<std::vector<Verbindung>> geteilte_verbindungen(const std::filesystem::path& datenverzeichnis,
                                                      const std::string& haupt);
// Those of them that the user has removed.
Result<std::vector<std::string>> abgewaehlte_freigaben(const std::filesystem::path& datenverzeichnis,
                                                       const std::string& haupt);
// The user's own accounts besides `haupt`.
Result<std::vector<Verbindung>> weitere_eigene_verbindungen(const std::filesystem::path& datenverzeichnis,
                                                            const std::string& haupt);

// Counts signs that a shared mailbox was withdrawn, since the last entzug_verwerfen().
Result<uint32_t> entzug_zaehlen(const std::filesystem::path& datenverzeichnis, const std::string& konto);
Result<void> entzug_verwerfen(const std::filesystem::path& datenverzeichnis, const std::string& konto);

}  // namespace tamrek_app
