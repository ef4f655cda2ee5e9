#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/pool.h"
#include "base/record.h"
#include "base/sperre.h"

namespace tamrek {

// What the user has typed and nothing else keeps yet: letters, notes, half-filled forms. All windows read it
// at once, and a moment later it lies on the disk, a file each, where neither a killed program nor a power
// cut takes it. Any thread may call any operation.
class Angefangenes {
public:
  struct Blatt {
    std::string name, wert;
    FIELDS(name, wert)
  };

  Angefangenes(std::filesystem::path ordner, base::Pool& pool);

  std::vector<Blatt> alle(std::string_view anfang);  // those whose names begin so
  // An empty value forgets it. What a page says may arrive in another order: `nummer` counts it.
  void merken(std::string name, std::string wert, std::string seite, uint64_t nummer);
  void schreiben();  // brings to the disk what isn't there yet

private:
  struct Eintrag {
    std::string wert, seite;
    uint64_t nummer = 0;
    bool geaendert = false;
  };
  struct Stand {
    std::map<std::string, Eintrag, std::less<>> eintraege;
    bool schreibt = false;
  };

  std::filesystem::path datei(std::string_view name) const;

  const std::filesystem::path ordner_;
  base::Pool& pool_;
  base::Sperre<Stand> stand_;
};

}  // namespace tamrek
