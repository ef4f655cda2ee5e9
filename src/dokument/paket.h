#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "dokument/fehler.h"
#include "dokument/grenzen.h"
#include "dokument/warnung.h"

struct zip;

namespace tamrek_dokument {

// An office file: a ZIP archive of named parts. Nothing of it is ever written to disk.
class Paket {
public:
  static Result<Paket> oeffnen(std::string bytes, const Grenzen& grenzen);

  // Every call counts towards the limit for all parts.
  Result<std::string> teil(std::string_view name);
  bool hat(std::string_view name) const { return nummern_.contains(name); }
  size_t anzahl_mit(std::string_view anfang) const;  // parts whose names begin so
  void makros_vermerken(Warnkorb& korb) const;

private:
  struct Schliessen {
    void operator()(zip* archiv) const;
  };

  std::unique_ptr<std::string> bytes_;  // the archive reads from them
  std::unique_ptr<zip, Schliessen> archiv_;
  std::unordered_map<std::string_view, uint64_t> nummern_;  // by name; the archive keeps the names
  Grenzen grenzen_;
  uint64_t gelesen_ = 0;
};

}  // namespace tamrek_dokument
