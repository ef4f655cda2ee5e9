#include "store/verschluesselung.h"

#include "base/result.h"

namespace tamrek_store::verschluesselung {

base::Result<void, EaFehler> verschluesseln(const std::filesystem::path&) {
  return std::unexpected(
      EaFehler{std::errc::not_supported, "EFS benötigt Windows und ein unterstütztes NTFS-Laufwerk"});
}

}  // namespace tamrek_store::verschluesselung
