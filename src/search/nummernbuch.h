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

namespace tamrek_search {

// Keys of mails and their numbers, to be found either way. There are as many as there are mails, and they are
// long, but differ in their last letters only: what is before those is kept once for all that share it.
class Nummernbuch {
public:
  using Paare = std::vector<std::pair<uint64_t, std::string>>;

  void eintragen(uint64_t nummer, std::string_view key);  // neither is in it
  void streichen(uint64_t nummer);

  size_t groesse() const { return eintraege_.size(); }
  auto nummern() const { return std::views::keys(eintraege_); }
  bool hat(uint64_t nummer) const { return eintraege_.contains(nummer); }
  std::optional<std::string> key(uint64_t nummer) const;
  std::optional<uint64_t> nummer(std::string_view key) const;
  Paare paare() const;

private:
  struct Eintrag {
    uint32_t anfang;  // in anfaenge_
    uint8_t laenge;   // of the rest
    std::array<char, 19> rest;
    std::string_view ende() const { return {rest.data(), laenge}; }
  };
  bool ist(const Eintrag& eintrag, std::string_view key) const;
  std::string text(const Eintrag& eintrag) const {
    return anfaenge_[eintrag.anfang] + std::string(eintrag.ende());
  }

  std::vector<std::string> anfaenge_;
  std::unordered_map<std::string, uint32_t> anfang_;
  std::unordered_map<uint64_t, Eintrag> eintraege_;
  std::unordered_multimap<uint64_t, uint64_t> nummern_;  // by the hash of the key
};

}  // namespace tamrek_search
