#pragma once

#include <cstddef>

#include "core/grenzen.h"

namespace tamrek_app {

// What the providers have room for.
inline constexpr size_t kontakt_adressen = tamrek_core::grenzen::kontaktadressen;
inline constexpr size_t kontakt_nummern = 3;  // business, mobile, private

}  // namespace tamrek_app
