#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "app/fehler.h"
#include "core/grenzen.h"

namespace tamrek_app {

// What the providers have room for.
inline constexpr size_t kontakt_adressen = tamrek_core::grenzen::kontaktadressen;
inline constexpr size_t kontakt_nummern = 3;  // business, mobile, private
Result<void> kontakt_fasst(const std::vector<std::string>& adressen,
                           const std::vector<std::string>& telefone);  // kontakte.cpp

}  // namespace tamrek_app
