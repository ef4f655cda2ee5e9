#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/modell.h"

namespace tamrek_app {

// The two parts of "Eva Muster <eva@firma.de>". Without angle brackets the whole text is the address.
std::string blanke_adresse(std::string_view text);
std::optional<std::string> name_vor_adresse(std::string_view text);
std::vector<tamrek_core::Address> personen(const std::vector<std::string>& eintraege);  // without empty ones

// The signs that set addresses apart count as well: a reply to a forged sender must not go to a second one.
bool ist_mailadresse(std::string_view text);

std::string preview(std::string_view text,
                    size_t limit);  // one line of at most that many characters and " …"

bool ist_farbwert(std::string_view text);  // "#" and six hexadecimal digits

}  // namespace tamrek_app
