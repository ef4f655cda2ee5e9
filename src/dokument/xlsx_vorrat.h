#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "dokument/paket.h"

// What the sheets of a workbook have in common.
namespace tamrek_dokument::xlsx {

// The texts that cells refer to by number.
class Textvorrat {
public:
  static Ergebnis<Textvorrat> lesen(Paket& paket, const Grenzen& grenzen);
  std::string_view operator[](size_t nummer) const;  // empty beyond the last

private:
  // In one piece: millions of empty texts must not cost much.
  std::string texte_;
  std::vector<uint32_t> enden_;
};

// Whether a cell's format shows its number as a date, by the number of the format.
using Datumsformate = std::vector<bool>;
Datumsformate datumsformate(Paket& paket, const Grenzen& grenzen);  // none when the part can't be read
bool ist_datumsformat(std::string_view muster);

struct Blattplatz {
  std::string name, teil;
};
struct Verzeichnis {
  std::vector<Blattplatz> blaetter;  // the parts exist, each stands here once
  bool ab_1904 = false;              // from when days are counted
};
Ergebnis<Verzeichnis> verzeichnis(Paket& paket, const Grenzen& grenzen);

// The day as "15.03.2023", followed by the time when there is one.
std::string datumstext(double tage, bool ab_1904);
// Whether the number stands for a day. What is below 1 is a mere time of day.
bool ist_tag(double tage, bool ab_1904);

}  // namespace tamrek_dokument::xlsx
