#pragma once

#include <expected>
#include <string>
#include <vector>

#include "app/api.h"
#include "shell/anbieter.h"
#include "shell/zustand.h"

// Building the kernel for a main account, with all mailboxes that are remembered beside it. Errors are German
// sentences.
namespace tamrek {

std::expected<tamrek_app::Api, std::string> kern_fuer(const Anbieter& anbieter,
                                                      const std::filesystem::path& datenverzeichnis,
                                                      const std::string& konto);
// Without the mailboxes shared with the account, which geteilte_anbinden_alle() adds.
std::expected<tamrek_app::Api, std::string> kern_fuer_ews(const Anbieter& anbieter,
                                                          const std::filesystem::path& datenverzeichnis,
                                                          const EwsZugang& zugang);
// Answers one text for each mailbox that could not be attached.
std::vector<std::string> geteilte_anbinden_alle(tamrek_app::Api& kern, const Anbieter& anbieter,
                                                const EwsZugang& zugang);

// Puts the kernel of the remembered main account into `kern`. What went wrong is left as a notice.
void konto_wiederherstellen(AppState& state, tamrek_app::Api& kern);

}  // namespace tamrek
