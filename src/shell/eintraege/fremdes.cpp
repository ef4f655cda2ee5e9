#include "shell/eintraege/fremdes.h"

#include "base/leistung.h"
#include "base/try.h"
#include "mitarbeiter/speicher.h"
#include "store/kennungen.h"

namespace tamrek {

namespace {

// The entry is saved by now: this must not look like a failure of it.
void beklagen(const mitarbeiter::Result<void>& vermerkt) {
  if (!vermerkt) leistung::fehler("Vermerk zu fremden Worten: " + vermerkt.error().text());
}

}  // namespace

void fremdes_vermerken(const AppState& state, const std::string& konto, const std::string& id) {
  beklagen([&]() -> mitarbeiter::Result<void> {
    return TRY(mitarbeiter::Speicher::oeffnen(state.datenverzeichnis)).fremde_worte(konto, id);
  }());
}

void fremdes_erben(const AppState& state, tamrek_app::Postfach& postfach, const std::string& von,
                   const std::string& id) {
  beklagen([&]() -> mitarbeiter::Result<void> {
    auto speicher = TRY(mitarbeiter::Speicher::oeffnen(state.datenverzeichnis));
    const bool geerbt = TRY(nennt_eintrag(postfach.store(), von, TRY(speicher.mit_fremden_worten())));
    return geerbt ? speicher.fremde_worte(postfach.konto(), id) : mitarbeiter::Result<void>();
  }());
}

}  // namespace tamrek
