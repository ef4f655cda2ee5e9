#include "shell/eintraege/fremdes.h"

#include "base/leistung.h"
#include "base/try.h"
#include "mitarbeiter/speicher.h"

namespace tamrek {

void fremdes_vermerken(const AppState& state, const std::string& konto, const std::string& id) {
  const auto vermerkt = [&]() -> mitarbeiter::Result<void> {
    return TRY(mitarbeiter::Speicher::oeffnen(state.datenverzeichnis)).fremde_worte(konto, id);
  }();
  // The entry is saved by now: this must not look like a failure of it.
  if (!vermerkt) leistung::fehler("Vermerk zu fremden Worten: " + vermerkt.error().text());
}

}  // namespace tamrek
