#include "shell/plugins/plugins.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/leistung.h"

namespace tamrek {

namespace fs = std::filesystem;
using tamrek_app::Recht;

namespace {

constexpr std::string_view archivname = "tamrek-plugin-";

// Archives have gigabytes. Who is killed while one comes leaves it behind.
void archivreste_entfernen(const fs::path& datenverzeichnis) {
  std::error_code fehler, egal;
  const auto grenze = fs::file_time_type::clock::now() - std::chrono::hours(1);
  for (fs::directory_iterator datei(datenverzeichnis, fehler); !fehler && datei != fs::directory_iterator();
       datei.increment(fehler))
    if (datei->path().filename().string().starts_with(archivname) && datei->last_write_time(egal) < grenze)
      fs::remove(datei->path(), egal);
}

}  // namespace

fs::path archivdatei(const fs::path& datenverzeichnis) {
  return datenverzeichnis / (std::string(archivname) + base::hex(base::random_bytes(8)) + ".zip");
}

// Whatever is wrong with a plugin, the program starts.
tamrek_plugin::Seiten Plugins::seiten_laden(const fs::path& datenverzeichnis, bool allein) {
  try {
    if (allein) lager.aufraeumen();
    archivreste_entfernen(datenverzeichnis);
    return tamrek_plugin::Seiten(lager);
  } catch (const std::exception& ausnahme) {
    leistung::fehler(std::string("Die Seiten der Plugins ließen sich nicht laden: ") + ausnahme.what());
    return {};
  }
}

// An unusable one may only have to be tidied up.
bool erwartet_pluginseiten(const fs::path& datenverzeichnis) try {
  const tamrek_plugin::Lager lager(tamrek_plugin::wurzel(datenverzeichnis));
  return std::ranges::any_of(lager.liste(), [](const auto& eines) {
    return !eines || eines->manifest.art != tamrek_plugin::Art::modell;
  });
} catch (const std::exception&) {
  return true;
}

Result<std::vector<Recht>> rechte_von(const AppState& state, std::string_view plugin) {
  const auto geladen = state.plugins->lager.laden(plugin);
  // Without its plugin the spam filter has a page of the program's own.
  if (!geladen && plugin == "sperr-werk")
    return std::vector{Recht::quarantaene_lesen, Recht::quarantaene_schreiben};
  const auto& manifest = TRY(geladen).manifest;
  const auto& seiten = state.plugins->seiten();
  if ((manifest.ui || seiten.hat(plugin)) && !seiten.aktiv(manifest))
    return std::unexpected("Plugin wurde geändert. Bitte QXV Vemra neu starten.");
  return manifest.rechte();
}

std::vector<std::pair<std::string, std::string>> erklaert(const std::vector<Recht>& rechte) {
  std::vector<std::pair<std::string, std::string>> alle;
  for (const Recht recht : rechte) alle.emplace_back(base::text_of(recht), tamrek_app::beschreibung(recht));
  return alle;
}

void pluginseiten_anbinden(AppState& state) {
  const auto anbinden = [&state](const std::string& schema, auto seite) {
    state.plattform->schema(
        schema, [&state, seite](fenster::Anfrage anfrage, const fenster::Antworter& antworten) {
          state.pool->post([anfrage = std::move(anfrage), antworten, seite] { antworten(seite(anfrage)); });
        });
  };
  const auto& plugins = *state.plugins;
  for (const std::string& schema : plugins.seiten().schemata())
    anbinden(schema,
             [&plugins, schema](const auto& anfrage) { return plugins.seiten().antwort(schema, anfrage); });
  anbinden("quarantaene", [&plugins](const auto& anfrage) {
    return tamrek_plugin::quarantaeneseite(plugins.lager, anfrage);
  });
}

}  // namespace tamrek
