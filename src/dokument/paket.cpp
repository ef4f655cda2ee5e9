#include "dokument/paket.h"

#include <zip.h>

#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_dokument {
namespace {

using Art = Fehler::Art;

constexpr std::string_view verbunddatei = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";  // old or encrypted documents

// Whether a document would give a part this name. Others only serve to get out of a folder.
bool ist_teilname(std::string_view name) {
  if (name.empty() || name.size() > 512 || name.front() == '/' || name.front() == '\\' ||
      name.find('\0') != name.npos || name.substr(1).starts_with(':'))
    return false;
  for (size_t i = 0; i <= name.size();) {
    const size_t ende = std::min(name.find_first_of("/\\", i), name.size());
    const std::string_view abschnitt = name.substr(i, ende - i);
    if (abschnitt == "." || abschnitt == "..") return false;
    i = ende + 1;
  }
  return true;
}

constexpr const char* beschaedigt = "sie ist unvollständig oder beschädigt";

std::unexpected<Fehler> ungueltig(zip_error_t& ursache) {
  zip_error_fini(&ursache);
  return scheitern(Art::ungueltig, beschaedigt);
}

}  // namespace

void Paket::Schliessen::operator()(zip* archiv) const {
  zip_discard(archiv);
}

Result<Paket> Paket::oeffnen(std::string bytes, const Grenzen& grenzen) {
  if (bytes.size() > grenzen.datei_bytes) return datei_zu_gross(bytes.size(), grenzen.datei_bytes);
  if (bytes.starts_with(verbunddatei)) return scheitern(Art::kennwort);
  if (!bytes.starts_with("PK\x03\x04"))
    return scheitern(Art::ungueltig, "sie fängt nicht an wie eine .docx- oder .xlsx-Datei");

  Paket paket;
  paket.grenzen_ = grenzen;
  paket.bytes_ = std::make_unique<std::string>(std::move(bytes));
  zip_error_t ursache;
  zip_error_init(&ursache);
  zip_source_t* quelle = zip_source_buffer_create(paket.bytes_->data(), paket.bytes_->size(), 0, &ursache);
  if (!quelle) return ungueltig(ursache);
  paket.archiv_.reset(zip_open_from_source(quelle, ZIP_RDONLY, &ursache));
  if (!paket.archiv_) {
    zip_source_free(quelle);
    return ungueltig(ursache);
  }
  zip_error_fini(&ursache);

  const auto anzahl = static_cast<uint64_t>(zip_get_num_entries(paket.archiv_.get(), 0));
  if (anzahl > grenzen.teile) return scheitern(Art::zu_gross, std::to_string(anzahl) + " Teile im Dokument");
  for (uint64_t i = 0; i < anzahl; ++i)
    if (const char* name = zip_get_name(paket.archiv_.get(), i, ZIP_FL_ENC_RAW))
      paket.nummern_.emplace(name, i);
  return paket;
}

Result<std::string> Paket::teil(std::string_view name) {
  if (!ist_teilname(name))
    return scheitern(Art::unlesbar, "ein Teil des Dokuments heisst „" + std::string(name) +
                                        "“ — das ist kein Name, den ein Dokument vergibt");
  const auto fehlt = [&] { return scheitern(Art::teil_fehlt, std::string(name)); };
  const auto gefunden = nummern_.find(name);
  zip_stat_t angaben;
  if (gefunden == nummern_.end() || zip_stat_index(archiv_.get(), gefunden->second, 0, &angaben) != 0)
    return fehlt();
  // Documents use no other methods, and some of those take gigabytes of memory when a file asks for it.
  if (angaben.comp_method != ZIP_CM_STORE && angaben.comp_method != ZIP_CM_DEFLATE) return fehlt();
  const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> datei(
      zip_fopen_index(archiv_.get(), gefunden->second, 0), zip_fclose);
  if (!datei) return fehlt();

  // What the archive says about the size is no more than a claim.
  const uint64_t hoechstens =
      std::min(grenzen_.teil_bytes, grenzen_.gesamt_bytes - std::min(grenzen_.gesamt_bytes, gelesen_));
  std::string inhalt;
  char stueck[64 << 10];
  while (inhalt.size() <= hoechstens) {
    const int64_t bytes = zip_fread(datei.get(), stueck, sizeof stueck);
    if (bytes < 0) return scheitern(Art::unlesbar, "ein Teil ist beschädigt");
    if (bytes == 0) {
      gelesen_ += inhalt.size();
      return inhalt;
    }
    inhalt.append(stueck, static_cast<size_t>(bytes));
  }
  return scheitern(Art::zu_gross, "der Teil „" + std::string(name) + "“");
}

size_t Paket::anzahl_mit(std::string_view anfang) const {
  return static_cast<size_t>(
      std::ranges::count_if(nummern_, [&](const auto& jeder) { return jeder.first.starts_with(anfang); }));
}

void Paket::makros_vermerken(Warnkorb& korb) const {
  const bool welche = std::ranges::any_of(nummern_, [](const auto& jeder) {
    const std::string klein = base::lower_ascii(jeder.first);
    return klein.ends_with("vbaproject.bin") || klein.ends_with("vbadata.xml");
  });
  if (welche) korb.zaehlen(Warnart::makros);
}

}  // namespace tamrek_dokument
