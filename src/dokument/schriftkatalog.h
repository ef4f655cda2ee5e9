#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/record.h"
#include "base/result.h"

// The office editor's list of fonts, completed with those of this computer. The editor's package brings a
// list of its own, the script AllFonts.js, and fonts whose first bytes are scrambled.
namespace tamrek_dokument::schriftkatalog {

struct Eintrag {
  std::string id;  // by which the editor asks for the file
  std::string pfad;
  bool verkleidet = false;  // scrambled on disk already
  FIELDS(id, pfad, verkleidet)
};

struct Katalog {
  std::string text;  // the new AllFonts.js
  std::vector<Eintrag> dateien;
  std::vector<std::string> klagen;
  uint64_t neue_familien = 0, neue_dateien = 0;
};

// ---- the fonts of this computer

std::vector<std::filesystem::path> ordner();  // where they lie
std::vector<std::filesystem::path> dateien();

// ---- building

using Fortschritt = std::function<void(size_t gelesen, size_t von)>;
// `kennzeichen` begins the ids of all files; it must be another one each time.
base::Result<Katalog> erzeugen(std::string_view paketliste, const std::filesystem::path& paketschriften,
                               const std::vector<std::filesystem::path>& dateien,
                               const std::string& kennzeichen, const Fortschritt& fortschritt = {});
std::string kennzeichen(int64_t jetzt);

// ---- kept for the next start. `paket` and `summe` tell for which package.

std::string paket_summe(std::string_view paketliste);
base::Result<void> ablegen(const std::filesystem::path& wurzel, const Katalog& katalog,
                           const std::string& kennzeichen, const std::string& paket,
                           const std::string& summe);
std::optional<Katalog> abgelegt_holen(const std::filesystem::path& wurzel, const std::string& paket,
                                      const std::string& summe);
base::Result<void> verwerfen(const std::filesystem::path& wurzel);

// ---- scrambling

// The 16 bytes with which the package scrambles its fonts, worked out from these; all zero when it has none
// or doesn't scramble them.
std::string schluessel_finden(const std::filesystem::path& paketschriften);
void verkleiden(std::string& schrift, std::string_view schluessel);  // undoes itself

}  // namespace tamrek_dokument::schriftkatalog
