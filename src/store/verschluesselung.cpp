#include "store/verschluesselung.h"

namespace tamrek_store::verschluesselung {

std::expected<void, EaFehler> verschluesseln(const std::filesystem::path&) {
  return std::unexpected(
      EaFehler{std::errc::not_supported, "EFS benötigt Windows und ein unterstütztes NTFS-Laufwerk"});
}

}  // namespace tamrek_store::verschluesselung
