#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "search/kurztafel.h"

namespace tamrek_search {

// Keys of mails and their numbers, to be found either way. There are as many as there are mails, and they are
// long, but differ in their last letters only: what is before those is kept once for all that share it.
class Nummernbuch {
public:
  using Paare = std::vector<std::pair<uint64_t, std::string>>;

  void eintragen(uint64_t nummer, std::string_view key);  // neither is in it
  void streichen(uint64_t nummer);

  size_t groesse() const { return eintraege_.size(); }
  auto nummern() const { return std::views::transform(eintraege_, &Eintrag::nummer); }
  bool hat(uint64_t nummer) const { return stelle(nummer).has_value(); }
  std::optional<std::string> key(uint64_t nummer) const;
  std::optional<uint64_t> nummer(std::string_view key) const;
  Paare paare() const;

private:
  struct Eintrag {
    uint64_t nummer;
    uint32_t anfang;  // in anfaenge_
    uint8_t laenge;   // of the rest
    std::array<char, 19> rest;
    std::string_view ende() const { return {rest.data(), laenge}; }
  };
  // Numbers follow one another. In a table they have to lie apart, or each removal would go through all of
  // them.
  static uint32_t streuwert(uint64_t nummer) {
    return static_cast<uint32_t>(nummer * 0x9e3779b97f4a7c15 >> 32);
  }
  static uint32_t streuwert(std::string_view key);
  std::optional<uint32_t> stelle(uint64_t nummer) const;
  bool ist(const Eintrag& eintrag, std::string_view key) const;
  std::string text(const Eintrag& eintrag) const {
    return anfaenge_[eintrag.anfang] + std::string(eintrag.ende());
  }

  std::vector<std::string> anfaenge_;
  std::unordered_map<std::string, uint32_t> anfang_;
  std::vector<Eintrag> eintraege_;
  Kurztafel nach_nummer_, nach_key_;  // where in eintraege_
};

}  // namespace tamrek_search
