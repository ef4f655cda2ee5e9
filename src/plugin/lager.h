#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "plugin/manifest.h"

// The installed plugins, unpacked on disk:
//
//   KENNUNG/aktuell.txt    the version in use
//   KENNUNG/FASSUNG/       one version, with plugin.json and dateien.sha256 in it
//   KENNUNG/.neu-…         what an installation works on; .weg-… beside it is on its way out
//
// Everything blocks as long as the disk takes. All errors are German sentences.
namespace tamrek_plugin {

// The folder TAMREK_PLUGINS when it exists, otherwise one among the program's own data.
std::filesystem::path wurzel(const std::filesystem::path& datenverzeichnis);

struct Geladen {
  std::filesystem::path ordner;  // of the version
  Manifest manifest;
};

struct Entfernt {
  std::string kennung;
  std::vector<std::string> fassungen;
  uint64_t bytes = 0;
  FIELDS(kennung, fassungen, bytes)
};

struct Eingespielt {
  Manifest manifest;
  std::vector<std::string> weitere_fassungen;  // of the same plugin, still there
  uint64_t dateizahl = 0, bytes = 0;
  uint64_t geprueft = 0;  // files whose checksum was verified
};

// Any number of threads may ask at the same time; changes come one after the other.
class Lager {
public:
  explicit Lager(std::filesystem::path wurzel) : wurzel_(std::move(wurzel)) {}

  const std::filesystem::path& wurzel() const { return wurzel_; }

  tamrek_app::Result<Geladen> laden(std::string_view kennung) const;  // the version in use
  std::vector<tamrek_app::Result<Geladen>> liste() const;             // the unusable ones with the reason
  std::optional<Geladen> diktatmodell() const;
  tamrek_app::Result<std::string> lizenzdatei(std::string_view kennung, std::string_view datei) const;

  // Installs a zip archive and makes it the version in use. Whenever the process is killed, the version
  // before or the new one is there, complete. Others stay beside it. An error of `zulassen` prevents it.
  using Zulassen = std::function<tamrek_app::Result<void>(const Manifest& neu)>;
  tamrek_app::Result<Eingespielt> einspielen(const std::filesystem::path& archiv, std::stop_token stop = {},
                                             const Zulassen& zulassen = nullptr);
  tamrek_app::Result<Entfernt> entfernen(std::string_view kennung);  // with all versions

  // Puts right what an installation or a removal left that was cut off. Called first, before others work
  // here.
  void aufraeumen();

private:
  void reste_entfernen() const;
  tamrek_app::Result<void> an_seinen_platz(const std::filesystem::path& neu,
                                           const std::filesystem::path& ziel, const Manifest& manifest) const;

  const std::filesystem::path wurzel_;
  std::mutex aendern_;
};

inline constexpr std::string_view manifestdatei = "plugin.json";
inline constexpr std::string_view pruefliste = "dateien.sha256";
inline constexpr std::string_view lizenzdateien[] = {"LIZENZ.txt", "LIZENZEN.md"};

tamrek_app::Result<Manifest> manifest_lesen(const std::filesystem::path& ordner);

struct Pruefzeile {
  std::string summe, pfad;  // hexadecimal; path below the version's folder
};
// What the list of checksums names, once the manifest has confirmed the list itself.
tamrek_app::Result<std::vector<Pruefzeile>> pruefliste_lesen(const std::filesystem::path& ordner,
                                                             const Manifest& manifest);
// Answers the number of files that were compared with the list. Others are not looked at.
tamrek_app::Result<uint64_t> pruefsummen_pruefen(const std::filesystem::path& ordner,
                                                 const Manifest& manifest, const std::stop_token& stop = {});

// All files below the folder together. Links count as themselves.
uint64_t groesse_von(const std::filesystem::path& ordner);

std::string gezeigt(const std::filesystem::path& pfad);  // as texts name it

}  // namespace tamrek_plugin
