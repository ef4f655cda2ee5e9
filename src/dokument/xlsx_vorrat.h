#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "dokument/paket.h"

// What the sheets of a workbook have in common.
namespace tamrek_dokument::xlsx {

// The texts that cells refer to by number.
class Textvorrat {
public:
  static Result<Textvorrat> lesen(Paket& paket, const Grenzen& grenzen);
  std::string_view operator[](size_t nummer) const;  // empty beyond the last

private:
  // In one piece: millions of empty texts must not cost much.
  std::string texte_;
  std::vector<uint32_t> enden_;
};

// What a cell's format makes of its number.
struct Zahlenformat {
  // `tag` also with a time, `uhrzeit` without a day, `dauer` with hours (or minutes, seconds) beyond a day
  enum class Art : uint8_t { zahl, tag, uhrzeit, dauer } art = Art::zahl;
  bool stunden = false, minuten = false, sekunden = false;
};
Zahlenformat zahlenformat(std::string_view muster);

// By the number of a cell's style. None when the part can't be read.
std::vector<Zahlenformat> zahlenformate(Paket& paket, const Grenzen& grenzen);

struct Blattplatz {
  std::string name, teil;
};
struct Verzeichnis {
  std::vector<Blattplatz> blaetter;  // the parts exist, each stands here once
  bool ab_1904 = false;              // from when days are counted
};
Result<Verzeichnis> verzeichnis(Paket& paket, const Grenzen& grenzen);

// "15.03.2023", "15.03.2023 18:00", "08:30" or "42:30". None when the number stands for no day or time.
std::optional<std::string> zeittext(double tage, Zahlenformat format, bool ab_1904);

}  // namespace tamrek_dokument::xlsx
