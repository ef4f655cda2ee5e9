// The tools of connected company systems. What each of them is, the user has set up; what may be done with it
// only depends on whether it reads.
#include "app/anbindungen/anbindungen.h"

#include "mitarbeiter/speicher.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/werkzeuge.h"

namespace tamrek::werkzeuge {

namespace anbindungen = tamrek_app::anbindungen;
using base::Json;

namespace {

Result<void> vorbereiten(const Ruf& ruf, Json& argumente) {
  return anbindungen::vorbereiten(ruf.state.datenverzeichnis, ruf.name, argumente);
}

Ausgang rufen(const Ruf& ruf, const Argumente& argumente) {
  Json jetzt = argumente.alle();
  TRY(vorbereiten(ruf, jetzt));
  if (jetzt != argumente.alle())
    return std::unexpected(
        "Die Anbindung wurde geändert. Bitte die Aktion mit der aktuellen Verbindung neu vorbereiten.");
  TRY(ruf.weiter());
  auto ergebnis = anbindungen::ausfuehren(ruf.state.datenverzeichnis, ruf.name, jetzt);
  if (!ergebnis) return std::unexpected(Fehlschlag(std::move(ergebnis).error(), /*unklar=*/true));
  std::string text = ergebnis->write();
  return mitarbeiter::flaches_json(text) ? std::move(*ergebnis) : Json(std::move(text));
}

}  // namespace

const std::vector<Werkzeug>& anbindungswerkzeuge() {
  static const std::vector<Werkzeug> beide = {{.name = "anbindung.* (liest)",
                                               .kreis = Kreis::mitarbeiter,
                                               .wirkung = Wirkung::liest,
                                               .rumpf = rufen,
                                               .vorbereiten = vorbereiten,
                                               .fragt_firma = true},
                                              {.name = "anbindung.* (schreibt)",
                                               .kreis = Kreis::mitarbeiter,
                                               .wirkung = Wirkung::folgenreich,
                                               .rumpf = rufen,
                                               .vorbereiten = vorbereiten}};
  return beide;
}

const Werkzeug* finden(const AppState& state, std::string_view name) {
  if (!anbindungen::ist_werkzeugname(name)) return finden(name);
  return &anbindungswerkzeuge().at(anbindungen::lesend(state.datenverzeichnis, name) ? 0 : 1);
}

}  // namespace tamrek::werkzeuge
