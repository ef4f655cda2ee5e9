#include "shell/dateien/anlagen.h"

#include <system_error>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/systemfehler.h"
#include "base/try.h"
#include "shell/dateien/dateien.h"

namespace tamrek::anlagen {
namespace {

namespace fs = std::filesystem;

std::unexpected<std::string> nicht_abgelegt(const std::string& ursache) {
  return std::unexpected("Der Anhang liess sich nicht ablegen: " + ursache + ".");
}

// Each lies in a compartment of its own, like the attachments that other programs open. A mark never leads
// out of the folder.
Result<fs::path> inhalt_von(const fs::path& ordner, const std::string& marke) {
  if (!ist_marke(marke)) return std::unexpected("„" + marke + "“ bezeichnet keinen Anhang.");
  return ordner / marke / "inhalt";
}

Result<std::string> neues_fach(const fs::path& ordner) {
  const std::string marke = base::hex(base::random_bytes(8));
  std::error_code fehler;
  fs::create_directories(ordner / marke, fehler);
  if (fehler) return nicht_abgelegt(base::systemfehler(fehler));
  return marke;
}

}  // namespace

bool ist_marke(std::string_view text) {
  return text.size() == 16 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

fs::path ordner(const fs::path& datenverzeichnis) {
  return datenverzeichnis / "anlagen";
}

Result<std::string> anfuegen(const fs::path& ordner, const std::string& marke, std::string_view stueck) {
  const std::string hier = marke.empty() ? TRY(neues_fach(ordner)) : marke;
  if (const auto geschrieben = base::datei_anhaengen(TRY(inhalt_von(ordner, hier)), stueck); !geschrieben) {
    freigeben(ordner, hier);  // half a file is of no use
    return nicht_abgelegt(geschrieben.error());
  }
  return hier;
}

Result<Anlage> aus_datei(const fs::path& ordner, const std::string& pfad) {
  dateien::Anhanginhalt datei = TRY(dateien::anhang_inhalt(pfad));
  return Anlage{.marke = TRY(anfuegen(ordner, "", datei.inhalt)),
                .name = std::move(datei.name),
                .art = std::move(datei.art),
                .groesse = datei.inhalt.size()};
}

Result<std::string> lesen(const fs::path& ordner, const Anlage& anlage) {
  auto inhalt = base::datei_lesen(TRY(inhalt_von(ordner, anlage.marke)));
  // Never without the file, and never with half of it.
  if (!inhalt || inhalt->size() != anlage.groesse)
    return std::unexpected("Der Anhang „" + anlage.name + "“ ist nicht mehr da. Bitte neu anhängen.");
  return std::move(*inhalt);
}

void freigeben(const fs::path& ordner, const std::string& marke) {
  std::error_code fehler;  // what stays is cleared when it is old
  if (const auto inhalt = inhalt_von(ordner, marke)) fs::remove_all(inhalt->parent_path(), fehler);
}

}  // namespace tamrek::anlagen
