#pragma once

#include <cstddef>

namespace tamrek_app {

// What the providers have room for.
inline constexpr size_t kontakt_adressen = 3;
inline constexpr size_t kontakt_nummern = 3;  // business, mobile, private

}  // namespace tamrek_app
