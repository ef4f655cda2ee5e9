#pragma once

#include <cstdint>
#include <filesystem>
#include <future>
#include <string>
#include <string_view>
#include <unordered_set>

#include "base/result.h"
#include "search/bestand.h"
#include "search/index.h"

namespace tamrek_search {

// The vectors on the disk: two files with all of them, and a journal with what changed since. The large files
// are written only now and then, and beside everything else.
//
// The journal consists of marks and changes, each with a checksum. A mark names a state of the large files
// that holds everything before it. Changes say what is, not what was done, so repeating them does no harm:
// whichever of the files a crash left old, reading on from the mark that fits gives the same vectors.
class Vektorablage {
public:
  // Writes the large files when the journal has this many changes.
  Vektorablage(std::filesystem::path ordner, uint64_t falten_ab)
      : ordner_(std::move(ordner)), falten_ab_(falten_ab) {}

  Vektorstand laden(Vektorbestand& bestand);  // the set is empty; after Verworfen it has to be made anew
  void geaendert(std::string_view key) { geaendert_.emplace(key); }
  Result<void> sichern(const Vektorbestand& bestand);  // what changed
  // Writes everything at once. Nothing is left of what was removed.
  Result<void> ganz_sichern(const Vektorbestand& bestand);

private:
  void nachlesen(Vektorbestand& bestand, uint64_t zuordnung);
  base::Result<void> schreiben(std::string_view saetze);
  Result<void> falten(const Vektorbestand& bestand);
  Result<void> gefaltetes_uebernehmen();

  std::filesystem::path ordner_;
  uint64_t falten_ab_;
  std::unordered_set<std::string> geaendert_;
  // The part of the journal that counts; without a beginning there is no journal for the large files.
  std::string beginn_;  // of a journal that is not written yet
  uint64_t ab_ = 0, bis_ = 0;
  uint64_t anzahl_ = 0;                     // changes in it
  std::future<base::Result<void>> falten_;  // waits when it goes
  uint64_t falten_marke_ = 0;
};

}  // namespace tamrek_search
