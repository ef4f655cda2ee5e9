#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "app/fehler.h"
#include "core/grenzen.h"
#include "core/modell.h"

namespace tamrek_app {

// What the program puts into a contact. Some providers have room for more: what is there already stays.
inline constexpr size_t kontakt_adressen = tamrek_core::grenzen::kontaktadressen;
inline constexpr size_t kontakt_nummern = 3;  // business, mobile, private
Result<void> kontakt_fasst(const std::vector<std::string>& adressen, const std::vector<std::string>& telefone,
                           const tamrek_core::Contact& bisher);  // kontakte.cpp

}  // namespace tamrek_app
