#include "store/verschluesselung.h"

#ifdef _WIN32
#include <windows.h>
#endif

namespace tamrek_store::verschluesselung {

std::expected<void, EaFehler> verschluesseln([[maybe_unused]] const std::filesystem::path& pfad) {
#ifdef _WIN32
  if (EncryptFileW(pfad.c_str())) return {};
  const std::error_code error(static_cast<int>(GetLastError()), std::system_category());
  return std::unexpected(
      EaFehler{static_cast<std::errc>(error.default_error_condition().value()), error.message()});
#else
  return std::unexpected(
      EaFehler{std::errc::not_supported, "EFS benötigt Windows und ein unterstütztes NTFS-Laufwerk"});
#endif
}

}  // namespace tamrek_store::verschluesselung
