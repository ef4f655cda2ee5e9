#include "app/ablage.h"

#include <sys/stat.h>

#include <cerrno>
#include <system_error>

#include "base/try.h"

namespace tamrek_app {

ApiResult<tamrek_store::Store> store_oeffnen(const std::filesystem::path& datenverzeichnis) {
  // Without a trailing slash, so that the last part is the directory itself.
  const auto pfad = datenverzeichnis.has_filename() ? datenverzeichnis : datenverzeichnis.parent_path();
  std::error_code fehler;
  if (!std::filesystem::is_directory(pfad, fehler)) {
    fehler.clear();
    if (pfad.has_parent_path()) std::filesystem::create_directories(pfad.parent_path(), fehler);
    if (!fehler && ::mkdir(pfad.c_str(), 0700) != 0 && !std::filesystem::is_directory(pfad))
      fehler = {errno ? errno : EEXIST, std::generic_category()};
    if (fehler) return std::unexpected(ApiError::ablage(fehler.message()));
  }
  return TRY(tamrek_store::Store::open(pfad / "tamrek.db"));
}

}  // namespace tamrek_app
