#include "app/ablage.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <set>
#include <system_error>

#include "base/sperre.h"
#include "base/systemfehler.h"
#include "base/try.h"

namespace tamrek_app {

Result<tamrek_store::Store> store_oeffnen(const std::filesystem::path& datenverzeichnis) {
  // Without a trailing slash, so that the last part is the directory itself.
  const auto pfad = datenverzeichnis.has_filename() ? datenverzeichnis : datenverzeichnis.parent_path();
  std::error_code fehler;
  if (!std::filesystem::is_directory(pfad, fehler)) {
    fehler.clear();
    if (pfad.has_parent_path()) std::filesystem::create_directories(pfad.parent_path(), fehler);
    if (!fehler && ::mkdir(pfad.c_str(), 0700) != 0 && !std::filesystem::is_directory(pfad))
      fehler = {errno ? errno : EEXIST, std::generic_category()};
    if (fehler) return std::unexpected(ApiError::ablage(base::systemfehler(fehler)));
  }
  return TRY(tamrek_store::Store::open(pfad / "tamrek.db"));
}

Result<void> kernrecht_nehmen(const std::filesystem::path& datenverzeichnis) {
  static base::Sperre<std::set<std::filesystem::path>> unsere;
  const auto genommen = unsere.lock_trotzdem();
  if (genommen->contains(datenverzeichnis)) return {};
  const int datei =
      ::open((datenverzeichnis / "kern.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR);
  // Some disks know no such locks.
  if (datei >= 0 && ::flock(datei, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    ::close(datei);
    return std::unexpected(ApiError::ablage("Ein anderes Fenster von QXV Vemra arbeitet schon damit."));
  }
  genommen->insert(datenverzeichnis);
  return {};
}

}  // namespace tamrek_app
