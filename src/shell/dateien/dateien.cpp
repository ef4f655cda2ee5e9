#include "shell/dateien/dateien.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/bytes.h"
#include "base/media_type.h"
#include "base/systemfehler.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/namen.h"
#include "dokument/ansehen.h"

namespace tamrek::dateien {
namespace {

namespace fs = std::filesystem;

constexpr uint64_t mb = 1 << 20;
constexpr std::string_view ersatz = "\uFFFD";  // for what can't be shown, as valid_utf8() has it

std::string als_text(const fs::path& pfad) {
  return tamrek_core::ohne_umkehr(base::valid_utf8(pfad.string()), ersatz);
}

std::string genannt(std::string_view name) {
  return "„" + std::string(name) + "“";
}

std::unexpected<std::string> unlesbar(std::string_view name, const std::string& ursache) {
  return std::unexpected(genannt(name) + " liess sich nicht lesen: " + ursache + ".");
}

std::unexpected<std::string> keine_datei(std::string_view name) {
  return std::unexpected(genannt(name) + " ist keine Datei.");
}

// No more than this many bytes, however long the file says or turns out to be.
Result<std::string> bytes_lesen(const fs::path& pfad, std::string_view name, uint64_t hoechstens) {
  std::error_code unbekannt;
  // Opening a pipe or a terminal waits until somebody writes into it.
  if (fs::is_other(pfad, unbekannt)) return keine_datei(name);
  errno = 0;
  std::ifstream datei(pfad, std::ios::binary);
  if (!datei) return unlesbar(name, base::systemfehler());
  std::string inhalt;
  char stueck[64 << 10];
  while (datei && inhalt.size() < hoechstens) {
    datei.read(stueck,
               static_cast<std::streamsize>(std::min<uint64_t>(sizeof stueck, hoechstens - inhalt.size())));
    inhalt.append(stueck, static_cast<size_t>(datei.gcount()));
  }
  if (datei.bad()) return unlesbar(name, base::systemfehler());
  return inhalt;
}

// Links are taken as what they are: what they lead to may be a network drive that doesn't answer.
std::optional<Eintrag> als_eintrag(const fs::path& pfad) {
  struct stat daten {};
  if (lstat(pfad.c_str(), &daten) != 0) return std::nullopt;
  Eintrag eintrag{
      .name = als_text(pfad.filename()), .pfad = als_text(pfad), .ordner = S_ISDIR(daten.st_mode)};
  const int64_t ms = daten.st_mtim.tv_sec * 1000 + daten.st_mtim.tv_nsec / 1'000'000;
  if (ms >= 0) eintrag.geaendert = ms;
  if (!eintrag.ordner) {
    eintrag.groesse = static_cast<uint64_t>(daten.st_size);
    eintrag.zeigbar = zeigbar(eintrag.name);
    eintrag.verweis = S_ISLNK(daten.st_mode);
  }
  return eintrag;
}

// The only entry of the folder that is shown by this name.
std::optional<fs::path> eintrag_namens(const fs::path& ordner, const fs::path& name) {
  std::error_code fehler;
  std::optional<fs::path> gefunden;
  for (fs::directory_iterator i(ordner, fehler); !fehler && i != fs::directory_iterator();
       i.increment(fehler)) {
    if (als_text(i->path().filename()) != name) continue;
    if (gefunden) return std::nullopt;
    gefunden = i->path();
  }
  return gefunden;
}

// Where the desktop mounts drives that are plugged in.
std::vector<fs::path> laufwerke() {
  std::vector<fs::path> gefunden;
  const char* benutzer = std::getenv("USER");
  std::error_code fehler;
  for (const char* wurzel : {"/media", "/run/media"})
    if (benutzer)
      for (const auto& jedes : fs::directory_iterator(fs::path(wurzel) / benutzer, fehler))
        gefunden.push_back(jedes.path());
  std::ranges::sort(gefunden);
  return gefunden;
}

// What lies in a folder, in the order in which it is shown: folders first, by the name in lower case.
struct Fund {
  bool datei;
  std::string klein;
  fs::path pfad;
  auto operator<=>(const Fund&) const = default;
};

}  // namespace

fs::path auf_platte(const std::string& gezeigt) {
  // The system would take what stands before it: another file than the one whose name was looked at.
  if (gezeigt.contains('\0')) return {};
  fs::path ort;
  std::error_code fehler;
  if (!gezeigt.contains(ersatz) || fs::exists(fs::symlink_status(gezeigt, fehler))) return gezeigt;
  for (const fs::path& teil : fs::path(gezeigt)) {
    if (!teil.string().contains(ersatz)) {
      ort /= teil;
    } else if (auto eintrag = eintrag_namens(ort, teil)) {
      ort = std::move(*eintrag);
    } else {
      return gezeigt;
    }
  }
  return ort;
}

std::vector<Ort> orte() {
  std::vector<Ort> orte;
  const char* heim = std::getenv("USERPROFILE");
  if (!heim) heim = std::getenv("HOME");
  if (heim) {
    static constexpr std::pair<const char*, const char*> in_heim[] = {
        {"Desktop", "Desktop"},
        {"Schreibtisch", "Desktop"},
        {"Documents", "Dokumente"},
        {"Dokumente", "Dokumente"},
        {"Downloads", "Downloads"},
        {"Pictures", "Bilder"},
        {"Bilder", "Bilder"},
        {"OneDrive", "OneDrive"},
        {"OneDrive/Dokumente", "OneDrive · Dokumente"},
        {"OneDrive/Documents", "OneDrive · Dokumente"},
        {"", "Persönlicher Ordner"}};
    for (const auto& [ordner, name] : in_heim) {
      const fs::path pfad = *ordner ? fs::path(heim) / ordner : fs::path(heim);
      std::error_code fehler;
      if (fs::is_directory(pfad, fehler)) orte.push_back({name, als_text(pfad)});
    }
  }
  for (const fs::path& jedes : laufwerke())
    orte.push_back({als_text(jedes.filename()), als_text(jedes), /*laufwerk=*/true});
  return orte;
}

Result<Ordnerinhalt> ordner(const std::string& pfad) {
  constexpr size_t hoechstens = 5000;
  std::error_code fehler;
  const fs::path platte = auf_platte(pfad);
  if (!fs::is_directory(platte, fehler))
    return std::unexpected(genannt(pfad) + " ist kein Ordner — oder nicht erreichbar.");
  fs::directory_iterator eintraege(platte, fehler);
  if (fehler) return unlesbar(pfad, base::systemfehler(fehler));

  const fs::path ort(pfad);
  Ordnerinhalt inhalt{.pfad = pfad, .name = ort.has_filename() ? ort.filename().string() : pfad};
  if (ort.has_relative_path()) inhalt.aufwaerts = ort.parent_path().string();
  // In their order. Only of those that are shown more is read.
  std::vector<Fund> funde;
  for (; eintraege != fs::directory_iterator(); eintraege.increment(fehler)) {
    const fs::path name = eintraege->path().filename();
    if (name.string().starts_with('.')) continue;
    std::error_code egal;
    const bool ordner = !eintraege->is_symlink(egal) && eintraege->is_directory(egal);
    funde.push_back({!ordner, base::lower(als_text(name)), eintraege->path()});
  }
  inhalt.gekuerzt = funde.size() > hoechstens;
  const auto ende = funde.begin() + static_cast<ptrdiff_t>(std::min(funde.size(), hoechstens));
  std::ranges::partial_sort(funde, ende);
  for (auto fund = funde.begin(); fund != ende; ++fund)
    if (auto eintrag = als_eintrag(fund->pfad)) inhalt.eintraege.push_back(std::move(*eintrag));
  return inhalt;
}

bool zeigbar(std::string_view name) {
  return tamrek_dokument::sorte_aus(name).has_value();
}

std::string dateiname(const std::string& pfad) {
  const fs::path ort(pfad);
  return als_text(ort.has_filename() ? ort.filename() : ort);
}

Result<std::string> datei_lesen(const std::string& pfad, uint64_t hoechstens) {
  const std::string name = als_text(fs::path(pfad).filename());
  if (!zeigbar(name)) return std::unexpected(tamrek_dokument::nicht_zeigbar(name));
  std::error_code fehler;
  const fs::path platte = auf_platte(pfad);
  const auto stand = fs::status(platte, fehler);
  if (fehler) return unlesbar(name, base::systemfehler(fehler));
  if (!fs::is_regular_file(stand)) return keine_datei(name);
  const auto zu_gross = [&](uint64_t groesse) {
    return std::unexpected(genannt(name) + " ist " + std::to_string(groesse / mb) +
                           " MB gross — der Betrachter nimmt bis " + std::to_string(hoechstens / mb) +
                           " MB.");
  };
  const uint64_t groesse = fs::file_size(platte, fehler);
  if (!fehler && groesse > hoechstens) return zu_gross(groesse);
  auto inhalt = TRY(bytes_lesen(platte, name, hoechstens + 1));
  if (inhalt.size() > hoechstens) return zu_gross(inhalt.size());  // it has grown
  return inhalt;
}

Result<std::string> anfang_lesen(const std::string& pfad, uint64_t bytes) {
  const std::string name = als_text(fs::path(pfad).filename());
  if (!zeigbar(name)) return std::unexpected(genannt(name) + " kann QXV Vemra nicht selbst anzeigen.");
  return bytes_lesen(auf_platte(pfad), name, bytes);
}

Result<Anhanginhalt> anhang_inhalt(const std::string& pfad) {
  constexpr uint64_t hoechstens = 25 * mb;
  std::error_code fehler;
  const fs::path platte = auf_platte(pfad);
  const auto stand = fs::status(platte, fehler);
  if (fehler)
    return std::unexpected(genannt(pfad) + " ist nicht lesbar: " + base::systemfehler(fehler) + ".");
  if (fs::is_directory(stand)) return std::unexpected(genannt(pfad) + " ist ein Ordner, keine Datei.");
  const std::string name = dateiname(pfad);
  const auto zu_gross = [&](uint64_t groesse) {
    return std::unexpected(genannt(name) + " ist " + std::to_string(groesse / mb) + " MB gross — mehr als " +
                           std::to_string(hoechstens / mb) + " MB nimmt kaum ein Server an.");
  };
  const uint64_t groesse = fs::file_size(platte, fehler);
  if (!fehler && groesse > hoechstens) return zu_gross(groesse);
  std::string inhalt = TRY(bytes_lesen(platte, pfad, hoechstens + 1));
  if (inhalt.size() > hoechstens) return zu_gross(inhalt.size());  // it has grown
  return Anhanginhalt{name, std::string(base::media_type(name)), std::move(inhalt)};
}

Result<Anhangdatei> anhang_lesen(const std::string& pfad) {
  Anhanginhalt datei = TRY(anhang_inhalt(pfad));
  return Anhangdatei{.name = std::move(datei.name),
                     .art = std::move(datei.art),
                     .groesse = datei.inhalt.size(),
                     .daten = base::base64_encode(datei.inhalt)};
}

}  // namespace tamrek::dateien
