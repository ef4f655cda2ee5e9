#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// The names inside the store's folders that only the store itself knows.
namespace tamrek_plugin {

inline constexpr std::string_view aktuelldatei = "aktuell.txt";
inline constexpr std::string_view in_arbeit = ".neu-";
inline constexpr std::string_view auf_dem_weg_hinaus = ".weg-";

// What a package says about itself, and its list of up to 100,000 files.
inline constexpr uint64_t angaben_hoechstens = 16 << 20;

// Where the files of this version wait while others of the same version take their place. No version's own
// unpacking area can have that name.
inline std::filesystem::path beiseite(const std::filesystem::path& fassung) {
  return fassung.parent_path() / (std::string(in_arbeit) + "~" + fassung.filename().string());
}

std::vector<std::string> unterordner(const std::filesystem::path& ordner);  // names, sorted

}  // namespace tamrek_plugin
