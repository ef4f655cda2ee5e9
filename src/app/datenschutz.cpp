#include "app/datenschutz.h"

#include <unistd.h>

#include <chrono>
#include <fstream>
#include <iostream>

#include "base/datei.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/unicode.h"

namespace tamrek_app::datenschutz {

namespace fs = std::filesystem;

namespace {

Pfad wunsch(const Pfad& verzeichnis) {
  return verzeichnis / "efs.anfordern";
}
Pfad vollzug(const Pfad& verzeichnis) {
  return verzeichnis / "efs.aktiv";
}
Pfad absage(const Pfad& verzeichnis) {
  return verzeichnis / "efs.fehler";
}

bool vorhanden(const Pfad& datei) {
  std::error_code egal;
  return fs::is_regular_file(datei, egal);
}

base::Result<void> als_ergebnis(const std::error_code& fehler) {
  if (fehler) return std::unexpected(base::systemfehler(fehler));
  return {};
}

base::Result<void> anlegen(const Pfad& verzeichnis) {
  std::error_code fehler;
  fs::create_directories(verzeichnis, fehler);
  return als_ergebnis(fehler);
}

base::Result<void> entfernen(const Pfad& datei) {  // a missing file is fine
  std::error_code fehler;
  fs::remove(datei, fehler);
  return als_ergebnis(fehler);
}

}  // namespace

Stand stand(const Pfad& verzeichnis) {
  Stand stand{.aktiv = vorhanden(vollzug(verzeichnis)), .angefordert = vorhanden(wunsch(verzeichnis))};
  if (auto text = base::datei_lesen(absage(verzeichnis)); text && base::is_valid_utf8(*text))
    stand.fehler = std::move(*text);
  return stand;
}

base::Result<void> anfordern(const Pfad& verzeichnis, const Schutz& schutz) {
  TRY(anlegen(verzeichnis));
  const auto jetzt = std::chrono::system_clock::now().time_since_epoch();
  const auto nanosekunden = std::chrono::duration_cast<std::chrono::nanoseconds>(jetzt).count();
  const Pfad probe =
      verzeichnis / (".efs-probe-" + std::to_string(::getpid()) + "-" + std::to_string(nanosekunden));
  std::FILE* datei = std::fopen(probe.c_str(), "wx");
  if (!datei) return als_ergebnis({errno, std::generic_category()});
  std::fclose(datei);
  const auto geschuetzt = schutz(probe);
  const base::Result<void> entfernt = entfernen(probe);
  if (!geschuetzt) return std::unexpected(geschuetzt.error().text);
  TRY(entfernt);
  return base::datei_ersetzen(wunsch(verzeichnis), "1");
}

base::Result<void> baum(const Pfad& pfad, const Schutz& schutz) {
  std::error_code fehler;
  const fs::file_status art = fs::symlink_status(pfad, fehler);
  if (fehler) return std::unexpected(base::systemfehler(fehler));
  if (fs::is_symlink(art)) return std::unexpected("Verknüpfung im Datenverzeichnis: " + pfad.string());
  if (auto geschuetzt = schutz(pfad); !geschuetzt)
    return std::unexpected(pfad.string() + ": " + geschuetzt.error().text);
  if (!fs::is_directory(art)) return {};
  for (auto eintrag = fs::directory_iterator(pfad, fehler); !fehler && eintrag != fs::directory_iterator();
       eintrag.increment(fehler))
    TRY(baum(eintrag->path(), schutz));
  return als_ergebnis(fehler);
}

base::Result<void> beim_start(const Pfad& verzeichnis, const Schutz& schutz) {
  const Stand vorher = stand(verzeichnis);
  if (!vorher.aktiv && !vorher.angefordert) return {};
  base::Result<void> geschuetzt = anlegen(verzeichnis);
  if (geschuetzt) geschuetzt = baum(verzeichnis, schutz);
  if (geschuetzt) {
    TRY(base::datei_ersetzen(vollzug(verzeichnis), "1"));
    TRY(entfernen(wunsch(verzeichnis)));
    return entfernen(absage(verzeichnis));
  }
  if (vorher.aktiv) return geschuetzt;
  TRY(base::datei_ersetzen(absage(verzeichnis), geschuetzt.error()));
  return entfernen(wunsch(verzeichnis));
}

bool vorbereiten(const Pfad& verzeichnis) {
  const base::Result<void> geschuetzt = beim_start(verzeichnis);
  if (geschuetzt) return true;
  std::cerr
      << "QXV Vemra konnte das Datenverzeichnis nicht mit Windows EFS schützen.\n\n"
      << geschuetzt.error()
      << "\n\nBitte QXV Vemra vollständig schließen und ein EFS-fähiges NTFS-Laufwerk verwenden. EFS ist "
         "unter Windows Home nicht verfügbar und kann durch eine Firmenrichtlinie gesperrt sein.\n\n"
         "Die vorhandenen Daten wurden nicht gelöscht. QXV Vemra startet nicht unverschlüsselt weiter.\n";
  return false;
}

}  // namespace tamrek_app::datenschutz
