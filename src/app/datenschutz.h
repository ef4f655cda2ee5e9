#pragma once

#include <functional>

#include "base/record.h"
#include "base/result.h"
#include "store/verschluesselung.h"

// Protection of the data directory by the encryption of the file system. The user's wish is kept as a marker
// in the directory and carried out at the next start, before any of its files is open.
namespace tamrek_app::datenschutz {

using Pfad = std::filesystem::path;
using Schutz = std::function<base::Result<void, tamrek_store::verschluesselung::EaFehler>(const Pfad&)>;

struct Stand {
  bool aktiv = false, angefordert = false;
  std::optional<std::string> fehler;  // why the last wish could not be fulfilled
  FIELDS(aktiv, angefordert, fehler)
};
Stand stand(const Pfad& datenverzeichnis);

// Tries the protection on an empty file and, if that works, notes the wish.
base::Result<void> anfordern(const Pfad& datenverzeichnis,
                             const Schutz& schutz = tamrek_store::verschluesselung::verschluesseln);

// Protects the directory if that is wished, or was done before: files may have been added. Fails only when
// the data were protected and can't be any more.
base::Result<void> beim_start(const Pfad& datenverzeichnis,
                              const Schutz& schutz = tamrek_store::verschluesselung::verschluesseln);

// Protects a file, or a directory with all it holds. Refuses links: they could lead anywhere.
base::Result<void> baum(const Pfad& pfad, const Schutz& schutz);

// The step of the program's start: runs beim_start() and tells the user on standard error why it failed. On
// false the program must end.
bool vorbereiten(const Pfad& datenverzeichnis);

}  // namespace tamrek_app::datenschutz
