// Installing, updating, checking and removing plugins.
#include "shell/plugins/plugins.h"

#include "base/shutdown.h"
#include "base/unicode.h"
#include "plugin/nachschub.h"
#include "shell/dateien/dateien.h"
#include "shell/dateien/editor.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hinweise.h"

namespace tamrek {
namespace {

using std::string;
using tamrek_app::Recht;
using tamrek_plugin::Geladen;
using tamrek_plugin::Manifest;

// ---- the list

struct PluginListeDto {
  std::optional<tamrek_plugin::PluginUi> ui;  // only while the plugin's pages are served
  string kennung, name, fassung, lizenz, quelltext;
  std::vector<string> endungen;
  string ordner;
  bool laeuft = false;
  string klage;  // why the package is unusable, or why its pages are not shown
  std::vector<string> lizenzdateien;
  string nachschub, ursprung;
  std::vector<std::pair<string, string>> rechte;  // with what the user is told about them
  FIELDS(ui, kennung, name, fassung, lizenz, quelltext, endungen, ordner, laeuft, klage, lizenzdateien,
         nachschub, ursprung, rechte)
};

// Pages are read once at the start; a model and the spam filter's pages whenever they are used.
bool braucht_neustart(const Manifest& manifest) {
  return manifest.art != tamrek_plugin::Art::modell && manifest.schema != "quarantaene";
}

PluginListeDto eintrag(const Geladen& plugin, const AppState& state) {
  const Manifest& manifest = plugin.manifest;
  const bool aktiv = state.plugins->seiten().aktiv(manifest);
  const auto& editor = state.editor->paket;
  const bool laeuft = aktiv || !braucht_neustart(manifest) || (editor && editor->manifest == manifest);
  PluginListeDto dto{.kennung = manifest.kennung,
                     .name = manifest.name,
                     .fassung = manifest.fassung,
                     .lizenz = manifest.lizenz,
                     .quelltext = manifest.quelltext,
                     .endungen = manifest.endungen,
                     .ordner = tamrek_plugin::gezeigt(plugin.ordner),
                     .laeuft = laeuft,
                     .klage = state.plugins->seiten().klage(manifest),
                     .nachschub = manifest.nachschub};
  if (state.plugins->abgewiesene.lock_trotzdem()->contains(manifest.kennung))
    dto.klage = "Bis zum nächsten Start abgeschaltet, weil QXV Vemra stehen blieb.";
  if (aktiv) dto.ui = manifest.ui;
  if (aktiv || !manifest.ui) dto.ursprung = tamrek_plugin::ursprung(manifest.schema);
  std::error_code egal;
  for (const auto datei : tamrek_plugin::lizenzdateien)
    if (std::filesystem::is_regular_file(plugin.ordner / datei, egal)) dto.lizenzdateien.emplace_back(datei);
  dto.rechte = erklaert(manifest.rechte());
  return dto;
}

std::vector<PluginListeDto> liste(AppState& state) {
  std::vector<PluginListeDto> dtos;
  for (const auto& plugin : state.plugins->lager.liste())
    dtos.push_back(plugin ? eintrag(*plugin, state)
                          : PluginListeDto{.name = "Unbrauchbares Paket", .klage = plugin.error().text()});
  return dtos;
}

// ---- their pages

void abweisen(AppState& state, const string& kennung, const string& name) {
  std::vector<string> namen;
  {
    const auto abgewiesene = state.plugins->abgewiesene.lock_trotzdem();
    abgewiesene->insert_or_assign(kennung, name);
    for (const auto& [_, jeder] : *abgewiesene) namen.push_back(jeder);
  }
  state.hinweise->setzen(Hinweisquelle::plugins,
                         "Bis zum nächsten Start abgeschaltet, weil QXV Vemra stehen blieb: „" +
                             base::join(namen, "“, „") + "“.");
}

// Which plugins' pages the calling window shows now. All its pages share a process, so one of them can take
// the others with it.
void gezeigt(AppState& state, const Rufer& rufer, const std::vector<string>& plugins) {
  std::vector<fenster::Gast> gaeste;
  for (const string& kennung : plugins)
    if (const auto plugin = state.plugins->lager.laden(kennung))
      gaeste.push_back({plugin->manifest.name, tamrek_plugin::ursprung(plugin->manifest.schema),
                        [&state, kennung, name = plugin->manifest.name] { abweisen(state, kennung, name); }});
  state.plattform->gaeste(rufer.kennung, std::move(gaeste));
}

// ---- installing

struct Paket {
  string quelle;
  std::vector<Recht> zugestimmt;  // what the user has been asked about
  string fassung_von;             // the id of the plugin that it updates; empty when he chose the package
};

tamrek_app::Result<tamrek_plugin::Eingespielt> holen_und_einspielen(
    AppState& state, const string& quelle, const std::stop_token& stop,
    const tamrek_plugin::Lager::Zulassen& zulassen) {
  Plugins& plugins = *state.plugins;
  const auto melden = [&](const auto& aendern) {
    aendern(*plugins.holstand.lock_trotzdem());
    state.neuigkeiten->melden(Neuigkeit::plugins);
  };
  const auto entpacken = [&](const std::filesystem::path& archiv) {
    melden([](PluginHolStand& stand) {
      stand.phase = "entpackt";
      stand.text = "wird entpackt und geprüft …";
    });
    return plugins.lager.einspielen(archiv, stop, zulassen);
  };
  if (!quelle.starts_with("http://") && !quelle.starts_with("https://"))
    return entpacken(dateien::auf_platte(quelle));

  const auto archiv = archivdatei(state.datenverzeichnis);
  const auto megabyte = [](uint64_t bytes) { return std::to_string(bytes >> 20); };
  const auto fortschritt = [&](uint64_t geholt, uint64_t gesamt) {
    melden([&](PluginHolStand& stand) {
      stand.geholt = geholt;
      stand.gesamt = gesamt;
      stand.text =
          gesamt ? megabyte(geholt) + " von " + megabyte(gesamt) + " MB" : megabyte(geholt) + " MB geholt";
    });
  };
  auto eingespielt = [&]() -> tamrek_app::Result<tamrek_plugin::Eingespielt> {
    TRY(tamrek_plugin::herunterladen(plugins.netz, quelle, archiv, fortschritt, stop));
    return entpacken(archiv);
  }();
  std::error_code egal;
  std::filesystem::remove(archiv, egal);
  return eingespielt;
}

void einspielen_und_melden(AppState& state, const Paket& paket, const std::stop_token& stop) {
  const auto& [quelle, zugestimmt, fassung_von] = paket;
  state.neuigkeiten->melden(Neuigkeit::plugins);
  PluginHolStand ende{.phase = "fehler"};
  // Nothing gets a right that the user hasn't read and agreed to, neither at first nor with a later version.
  // A package chooses its own id, and could have the rights of any plugin by taking that plugin's.
  const auto zulassen = [&](const Manifest& neu) -> tamrek_app::Result<void> {
    if (!fassung_von.empty() && neu.kennung != fassung_von)
      return tamrek_plugin::scheitern("Das Paket enthält „" + neu.kennung + "“ und keine neue Fassung von „" +
                                      fassung_von + "“.");
    for (const auto& anderes : state.plugins->lager.liste())
      if (anderes && anderes->manifest.kennung != neu.kennung && !neu.schema.empty() &&
          anderes->manifest.schema == neu.schema)
        return tamrek_plugin::scheitern("Das „schema“ " + neu.schema + " benutzt schon das Plugin „" +
                                        anderes->manifest.name + "“.");
    const auto installiert = state.plugins->lager.laden(neu.kennung);
    const auto bisher =
        installiert && !fassung_von.empty() ? installiert->manifest.rechte() : std::vector<Recht>();
    std::vector<Recht> weitere = neu.rechte();
    std::erase_if(weitere, [&](Recht recht) {
      return std::ranges::count(bisher, recht) + std::ranges::count(zugestimmt, recht) > 0;
    });
    if (weitere.empty()) return {};
    ende.phase = "fragt";
    ende.text = "„" + neu.name + "“ " + neu.fassung +
                (!fassung_von.empty() ? " will mehr dürfen als die installierte Fassung:"
                 : installiert        ? " ersetzt „" + installiert->manifest.name + "“ " +
                                     installiert->manifest.fassung + " und möchte das dürfen:"
                               : " möchte das dürfen:");
    ende.quelle = quelle;
    ende.fassungVon = fassung_von;
    ende.rechte = erklaert(weitere);
    return tamrek_plugin::scheitern(ende.text);
  };
  try {
    const base::StopSign ende_oder_abbruch(stop);
    const auto eingespielt = holen_und_einspielen(state, quelle, ende_oder_abbruch.token(), zulassen);
    if (eingespielt) {
      const Manifest& manifest = eingespielt->manifest;
      ende.phase = "fertig";
      ende.fassung = manifest.fassung;
      ende.neustart = braucht_neustart(manifest);
      ende.text = "„" + manifest.name + "“ " + manifest.fassung + " eingespielt — " +
                  std::to_string(eingespielt->geprueft) + " Dateien geprüft.";
    } else if (ende.rechte.empty()) {
      ende.klage = eingespielt.error().text();
    }
  } catch (const std::exception& ausnahme) {
    ende.klage = string("Das Einspielen brach ab: ") + ausnahme.what();
  }
  {
    auto stand = state.plugins->holstand.lock_trotzdem();
    ende.geholt = stand->geholt;
    ende.gesamt = stand->gesamt;
    *stand = std::move(ende);
  }
  state.neuigkeiten->melden(Neuigkeit::plugins);
}

Result<void> einspielen(AppState& state, string quelle, std::optional<std::vector<Recht>> zugestimmt,
                        std::optional<string> fassung_von) {
  quelle = string(base::trim(quelle));
  if (quelle.empty()) return std::unexpected("Ohne Adresse oder Pfad gibt es nichts einzuspielen.");
  auto stand = TRY(sperren(state.plugins->holstand));
  if (stand->laeuft) return std::unexpected("Es wird schon eingespielt — einen Moment.");
  state.plugins->einspielen_beenden = {};
  state.pool->post(
      "Plugin einspielen",
      [&state, stop = state.plugins->einspielen_beenden.get_token(),
       paket = Paket{std::move(quelle), std::move(zugestimmt).value_or(std::vector<Recht>()),
                     std::move(fassung_von).value_or("")}] { einspielen_und_melden(state, paket, stop); });
  *stand = {.laeuft = true, .phase = "holt", .text = "wird geholt …"};
  return {};
}

Result<void> abbrechen(AppState& state) {
  {
    const auto stand = TRY(sperren(state.plugins->holstand));
    state.plugins->einspielen_beenden.request_stop();
    if (stand->phase != "fragt") return {};
    *stand = {};
  }
  state.neuigkeiten->melden(Neuigkeit::plugins);
  return {};
}

Result<PluginHolStand> hol_stand(AppState& state) {
  return *TRY(sperren(state.plugins->holstand));
}

// ---- what can be done with an installed one

Result<tamrek_plugin::Entfernt> entfernen(AppState& state, string kennung) {
  return state.plugins->lager.entfernen(kennung);
}

Result<string> pruefen(AppState& state, string kennung) {
  const Geladen plugin = TRY(state.plugins->lager.laden(kennung));
  const uint64_t dateien =
      TRY(tamrek_plugin::pruefsummen_pruefen(plugin.ordner, plugin.manifest, base::shutdown_token()));
  return "„" + plugin.manifest.name + "“ " + plugin.manifest.fassung + ": " + std::to_string(dateien) +
         " Dateien geprüft, keine Abweichung.";
}

Result<string> lizenzdatei(AppState& state, string kennung, string datei) {
  return state.plugins->lager.lizenzdatei(kennung, datei);
}

struct PluginNachschubDto {
  bool da = false;
  string fassung, paket, hinweise;
  FIELDS(da, fassung, paket, hinweise)
};

Result<PluginNachschubDto> nachschub(AppState& state, string kennung) {
  const Manifest manifest = TRY(state.plugins->lager.laden(kennung)).manifest;
  if (manifest.nachschub.empty()) return PluginNachschubDto{};
  auto neues = TRY(tamrek_plugin::nachschub_fragen(state.plugins->netz, manifest));
  if (!neues) return PluginNachschubDto{.fassung = manifest.fassung};
  return PluginNachschubDto{true, std::move(neues->fassung), std::move(neues->paket),
                            std::move(neues->hinweise)};
}

}  // namespace

BEFEHLE(plugins) {
  return {
      befehl("plugin_abbrechen", abbrechen),
      befehl("plugin_einspielen", einspielen, "quelle", "zugestimmt", "fassungVon"),
      befehl("plugin_entfernen", entfernen, "kennung").nebenher().abriss("Das Entfernen brach ab: "),
      befehl("plugin_gezeigt", gezeigt, "plugins").fuer_sich(),
      befehl("plugin_hol_stand", hol_stand),
      befehl("plugin_liste", liste).nebenher(),
      befehl("plugin_lizenzdatei", lizenzdatei, "kennung", "datei")
          .nebenher()
          .abriss("Das Lesen ist abgerissen."),
      befehl("plugin_nachschub", nachschub, "kennung").nebenher().abriss("Die Abfrage ist abgerissen."),
      befehl("plugin_pruefen", pruefen, "kennung").nebenher().abriss("Die Prüfung ist abgerissen."),
  };
}

}  // namespace tamrek
