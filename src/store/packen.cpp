#include "store/packen.h"

#include <zstd.h>

#include <memory>

namespace tamrek_store {
namespace {

constexpr std::string_view kennzeichen = "\x28\xb5\x2f\xfd";  // of every Zstandard frame, and never UTF-8
constexpr size_t lohnt_ab = 200;
constexpr unsigned long long hoechstens = 1ull << 30;

}  // namespace

std::string gepackt(std::string_view text) {
  if (text.size() < lohnt_ab) return std::string(text);
  thread_local const std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> packer(ZSTD_createCCtx(),
                                                                                 ZSTD_freeCCtx);
  std::string ziel(ZSTD_compressBound(text.size()), '\0');
  const size_t laenge = ZSTD_compressCCtx(packer.get(), ziel.data(), ziel.size(), text.data(), text.size(),
                                          ZSTD_CLEVEL_DEFAULT);
  if (ZSTD_isError(laenge) || laenge >= text.size()) return std::string(text);
  ziel.resize(laenge);
  return ziel;
}

std::string entpackt(std::string_view spalte) {
  if (!spalte.starts_with(kennzeichen)) return std::string(spalte);
  const unsigned long long laenge = ZSTD_getFrameContentSize(spalte.data(), spalte.size());
  if (laenge > hoechstens) return {};  // unknown or damaged, too
  std::string text(laenge, '\0');
  if (ZSTD_decompress(text.data(), text.size(), spalte.data(), spalte.size()) != laenge) return {};
  return text;
}

}  // namespace tamrek_store
