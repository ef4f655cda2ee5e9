#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

namespace tamrek_search {

// Numbers, each to be found by a hash; several may have the same one. There are as many as
// there are mails. All lie in one piece of memory, where each takes 9 to 18 bytes instead of the 40 in the
// standard's containers.
class Kurztafel {
public:
  size_t groesse() const { return anzahl_; }

  void eintragen(uint32_t streuwert, uint32_t zahl) {  // any but the largest
    if (anzahl_ >= plaetze_.size() / 8 * 7) wachsen();
    setzen({streuwert, zahl});
    ++anzahl_;
  }

  // The first number with this hash for which `ist` says so.
  template <class F>
  std::optional<uint32_t> finden(uint32_t streuwert, F&& ist) const {
    if (const auto platz = suchen(streuwert, ist)) return plaetze_[*platz].zahl;
    return {};
  }
  bool hat(uint32_t streuwert, uint32_t zahl) const { return suchen(streuwert, Gleich{zahl}).has_value(); }

  bool streichen(uint32_t streuwert, uint32_t zahl) {
    const auto platz = suchen(streuwert, Gleich{zahl});
    if (!platz) return false;
    --anzahl_;
    // Those behind it move up, but never to before where they are looked for first.
    size_t luecke = *platz;
    for (size_t i = naechster(luecke); plaetze_[i].zahl != frei; i = naechster(i))
      if (abstand(plaetze_[i].streuwert, i) >= abstand(luecke, i)) {
        plaetze_[luecke] = plaetze_[i];
        luecke = i;
      }
    plaetze_[luecke] = {};
    return true;
  }

private:
  static constexpr uint32_t frei = UINT32_MAX;
  struct Platz {
    uint32_t streuwert = 0, zahl = frei;
  };

  struct Gleich {
    uint32_t zahl;
    bool operator()(uint32_t diese) const { return diese == zahl; }
  };

  size_t naechster(size_t platz) const { return (platz + 1) & (plaetze_.size() - 1); }
  size_t abstand(size_t von, size_t bis) const { return (bis - von) & (plaetze_.size() - 1); }

  template <class F>
  std::optional<size_t> suchen(uint32_t streuwert, F&& ist) const {
    if (plaetze_.empty()) return {};
    for (size_t i = streuwert & (plaetze_.size() - 1); plaetze_[i].zahl != frei; i = naechster(i))
      if (plaetze_[i].streuwert == streuwert && ist(plaetze_[i].zahl)) return i;
    return {};
  }
  void setzen(Platz neu) {
    size_t i = neu.streuwert & (plaetze_.size() - 1);
    while (plaetze_[i].zahl != frei) i = naechster(i);
    plaetze_[i] = neu;
  }
  void wachsen() {
    const std::vector<Platz> alte =
        std::exchange(plaetze_, std::vector<Platz>(plaetze_.empty() ? 16 : 2 * plaetze_.size()));
    for (const Platz& platz : alte)
      if (platz.zahl != frei) setzen(platz);
  }

  std::vector<Platz> plaetze_;  // a power of two of them, at least an eighth free
  size_t anzahl_ = 0;
};

// Numbers of 64 bits that are as good as random. Two of them that differ in a single one of the bits may be
// taken for the same.
class Markenmenge {
public:
  size_t size() const { return tafel_.groesse(); }
  bool contains(uint64_t streuwert) const { return tafel_.hat(vorn(streuwert), hinten(streuwert)); }
  void insert(uint64_t streuwert) {
    if (!contains(streuwert)) tafel_.eintragen(vorn(streuwert), hinten(streuwert));
  }
  void erase(uint64_t streuwert) { tafel_.streichen(vorn(streuwert), hinten(streuwert)); }
  void clear() { tafel_ = {}; }

private:
  static uint32_t vorn(uint64_t streuwert) { return static_cast<uint32_t>(streuwert); }
  static uint32_t hinten(uint64_t streuwert) { return static_cast<uint32_t>(streuwert >> 33); }
  Kurztafel tafel_;
};

}  // namespace tamrek_search
