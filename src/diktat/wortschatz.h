#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/result.h"
#include "diktat/gewichte.h"

namespace tamrek_diktat {

inline constexpr uint64_t angaben_hoechstens = 64 << 20;  // of each file beside the weights

// The pieces of text that the network writes with, each by its number.
class Wortschatz {
public:
  static base::Result<Wortschatz> oeffnen(const std::filesystem::path& datei);

  std::optional<uint32_t> nummer(const std::string& stueck) const;  // also of the signs
  std::string text(std::span<const uint32_t> nummern) const;        // without the signs

private:
  std::unordered_map<uint32_t, std::string> bytes_;  // empty for signs, which are no text
  std::unordered_map<std::string, uint32_t> nummern_;
};

}  // namespace tamrek_diktat
