#pragma once

#include <string_view>

namespace tamrek {

inline constexpr std::string_view anzeigename = "QXV Vemra";
inline constexpr std::string_view herausgeber = "VXK Riziver";
inline constexpr std::string_view fassung = TAMREK_FASSUNG;  // from the build

}  // namespace tamrek
