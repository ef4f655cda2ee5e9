#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>

#include "base/http.h"
#include "plugin/manifest.h"

// Newer versions of plugins, and packages from the internet. Everything comes over https only. The checksums
// in a package prove that it arrived whole, not who made it.
namespace tamrek_plugin {

// What the address that a manifest names for updates says about the newest package.
struct Nachschub {
  std::string kennung, fassung, paket, hinweise;  // `paket` is the package's address
  FIELDS(kennung, fassung, paket, hinweise)
  DEFAULTED(hinweise)
};

// None when the version offered is the installed one. Any other counts, an older one too.
tamrek_app::Result<std::optional<Nachschub>> nachschub_fragen(const base::http::Client& netz,
                                                              const Manifest& installiert);
tamrek_app::Result<std::optional<Nachschub>> nachschub_lesen(const std::string& text,
                                                             const Manifest& installiert);

// Called after each piece with the bytes there so far and those announced, 0 when the server announces none.
using Fortschritt = std::function<void(uint64_t geholt, uint64_t gesamt)>;

// Answers the size. After a failure a part of the file may be there.
tamrek_app::Result<uint64_t> herunterladen(const base::http::Client& netz, const std::string& adresse,
                                           const std::filesystem::path& ziel, const Fortschritt& fortschritt,
                                           std::stop_token stop = {});

}  // namespace tamrek_plugin
