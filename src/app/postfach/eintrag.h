#pragma once

#include "app/anbieter.h"
#include "app/postfach.h"
#include "base/try.h"
#include "store/kennungen.h"

namespace tamrek_app {

// A window, a form or the assistant may name it as it was called before it was moved. When the provider
// doesn't know it, somebody has moved or deleted it since the last sync, and a listing tells which.
template <class F>
auto Postfach::am_eintrag(tamrek_store::Eintragsart art, std::string_view id, const F& tun)
    -> decltype(tun(std::string())) {
  const std::string heute = TRY(heutige_kennung(store(), konto(), base::trim(id)));
  auto ergebnis = tun(heute);
  if (ergebnis || ergebnis.error().grund() != base::Grund::weg || heute.empty() || !liste_auffrischen(art))
    return ergebnis;
  const std::string danach = TRY(heutige_kennung(store(), konto(), heute));
  return danach == heute ? std::move(ergebnis) : tun(danach);
}

// Deletes an entry, there with `beim_anbieter` and here. One that is gone already needs no more. False: it
// wasn't here.
template <class F>
Result<bool> Postfach::entfernen(tamrek_store::Eintragsart art, std::string_view id, const F& beim_anbieter) {
  std::string heute;
  TRY(weg_ist_weg(am_eintrag(art, id, [&](const std::string& jetzige) -> Result<void> {
    heute = jetzige;
    auto geloescht = beim_anbieter(heute);
    if (geloescht || geloescht.error().grund() != base::Grund::weg)  // or its answer got lost
      TRY(wiederkennung_vergessen(store(), art, konto(), heute));
    return geloescht;
  })));
  const auto recht = TRY(eingriff({heute}));
  return TRY(austragen(store(), art, konto(), heute));
}

}  // namespace tamrek_app
