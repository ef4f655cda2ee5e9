// What the user says, written down by a speech model on this computer.
#include "base/shutdown.h"
#include "diktat/nebenher.h"
#include "diktat/wav.h"
#include "shell/plugins/plugins.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

struct Diktatlage {
  bool hier = false;  // a model is installed
  std::string name;
  FIELDS(hier, name)
};

Diktatlage diktat_lage(AppState& state) {
  const auto modell = state.plugins->lager.diktatmodell();
  return modell ? Diktatlage{true, modell->manifest.name} : Diktatlage{};
}

Result<std::string> diktat_hier(AppState& state, Leitung& leitung, std::vector<uint8_t> aufnahme) {
  const auto modell = state.plugins->lager.diktatmodell();
  if (!modell)
    return std::unexpected(
        "Es ist kein Diktatmodell eingespielt. Unter Einstellungen → Erweiterungen laesst sich eines "
        "nachinstallieren.");
  const auto ton =
      tamrek_diktat::pcm_aus_wav({reinterpret_cast<const char*>(aufnahme.data()), aufnahme.size()});
  if (!ton) return std::unexpected(ton.error().text());
  const auto& dateien = *modell->manifest.modell;
  const auto& ordner = modell->ordner;
  return tamrek_diktat::nebenher_umschreiben(
      {ordner / dateien.gewichte, ordner / dateien.wortschatz, ordner / dateien.aufbau}, *ton,
      base::StopSign(leitung.stop()).token(), [&](const std::string& bisher) { leitung.zeigen(bisher); });
}

}  // namespace

BEFEHLE(diktat) {
  return {
      befehl("diktat_hier", diktat_hier, "aufnahme").nebenher().abriss("Das Diktat brach ab: "),
      befehl("diktat_lage", diktat_lage).nebenher(),
  };
}

}  // namespace tamrek
