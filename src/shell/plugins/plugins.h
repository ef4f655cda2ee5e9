#pragma once

#include <future>
#include <map>
#include <string>

#include "base/http.h"
#include "base/pool.h"
#include "plugin/lager.h"
#include "plugin/seiten.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

namespace tamrek {

// How far the one installation is that may run. It stays after its end until the next begins.
struct PluginHolStand {
  bool laeuft = false;
  std::string phase;  // "holt", "entpackt", "fragt", "fertig" or "fehler"
  uint64_t geholt = 0, gesamt = 0;
  std::string text, klage, fassung;
  bool neustart = false;
  // "fragt": this package wants these rights, too, with what the user is told about them. It isn't installed
  // before he has agreed.
  std::string quelle, fassungVon;
  std::vector<std::pair<std::string, std::string>> rechte;
  FIELDS(laeuft, phase, geholt, gesamt, text, klage, fassung, neustart, quelle, fassungVon, rechte)
};

struct Plugins {
  // `allein`: no other program works with this data directory.
  Plugins(const std::filesystem::path& datenverzeichnis, base::Pool& pool, base::http::Options netz,
          bool allein)
      : lager(tamrek_plugin::wurzel(datenverzeichnis)),
        netz(std::move(netz)),
        geladene_seiten_(pool.run([=, this] { return seiten_laden(datenverzeichnis, allein); }).share()) {}

  // Those of the plugins that were there when the program started. Verifying them takes a moment.
  const tamrek_plugin::Seiten& seiten() const { return geladene_seiten_.get(); }

  tamrek_plugin::Lager lager;
  const base::http::Client netz;
  base::Sperre<std::map<std::string, std::string>> abgewiesene;  // names by id; see plugin_gezeigt
  base::Sperre<PluginHolStand> holstand;
  std::stop_source einspielen_beenden;  // guarded by holstand; a new one for each installation

private:
  tamrek_plugin::Seiten seiten_laden(const std::filesystem::path& datenverzeichnis, bool allein);

  std::shared_future<tamrek_plugin::Seiten> geladene_seiten_;
};

// Whether pages of plugins may come up in this run. Known before anything else is.
bool erwartet_pluginseiten(const std::filesystem::path& datenverzeichnis);

// Where a package is put that is being downloaded, another file each time.
std::filesystem::path archivdatei(const std::filesystem::path& datenverzeichnis);

// What the plugin of this id may do. An error when it isn't installed, or another version than that whose
// pages are shown.
Result<std::vector<tamrek_app::Recht>> rechte_von(const AppState& state, std::string_view plugin);

// Each right with what the user is told about it.
std::vector<std::pair<std::string, std::string>> erklaert(const std::vector<tamrek_app::Recht>& rechte);

// Serves the plugins' pages. Must be called before the first window opens.
void pluginseiten_anbinden(AppState& state);

}  // namespace tamrek
