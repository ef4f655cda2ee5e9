#pragma once

#include <filesystem>
#include <memory>

#include "store/rohverbindung.h"

namespace tamrek_store {

// Whether the file begins as databases of this program do. SQLite itself only looks at the first bytes, and a
// file of 0 bytes is a new one to it, even when its write-ahead log is full.
bool kopf_lesbar(const std::filesystem::path& datei);

// What is left of a damaged database, to be read like a whole one: the newest pages come from its write-ahead
// log, and a page that is missing damages only the table that it belonged to. The file is neither changed nor
// copied, however large it is, and may be missing altogether.
class Schadbild {
public:
  // `muster` is a sound file. It lends its list of tables when that of the damaged file can't be read, so it
  // says of each table where it begins there.
  Schadbild(const std::filesystem::path& datei, const std::filesystem::path& muster);
  ~Schadbild();
  Schadbild(const Schadbild&) = delete;

  Rohverbindung oeffnen() const;  // while this object lives

private:
  struct Werk;
  std::unique_ptr<Werk> werk_;
};

}  // namespace tamrek_store
