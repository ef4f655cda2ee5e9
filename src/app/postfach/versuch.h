#pragma once

#include "app/anbieter.h"
#include "base/try.h"
#include "core/backend.h"
#include "store/rettung.h"
#include "store/versuche.h"

namespace tamrek_app {

// Notes what a provider is about to be asked for, on disk and with a copy beside the database.
inline Result<tamrek_store::Versuch> vormerken(tamrek_store::Store& store, const std::string& konto,
                                               const std::string& inhalt,
                                               const std::optional<std::string>& nummer = {}) {
  auto versuch = TRY(versuch_beginnen(store, konto, inhalt, nummer));
  if (store.auf_platte()) nur_vermerken(tamrek_store::sicherheitskopie_erneuern(store.datei(), "versuche"));
  return versuch;
}

// Nobody was let in, now or before: there is nothing to look for when it is tried again. Any other refusal
// may come from somebody in between, after the provider has acted.
inline bool nie_eingelassen(const tamrek_core::Neuanlage& anlage, const tamrek_core::Error& fehler) {
  return !anlage.wiederholt && fehler.kind() == tamrek_core::ErrorKind::Auth;
}

// Has the provider make something that has no form, a folder or a rule, once. `was` tells it from all others.
template <class F>
auto einmal(tamrek_store::Store& store, const std::string& konto, const std::string& was, F&& machen)
    -> Result<decltype(machen(tamrek_core::Neuanlage()))> {
  auto anlage = TRY(vormerken(store, konto, was)).anlage;
  auto ergebnis = machen(anlage);
  // The provider may have made it, and its answer got lost. Asked again, it tells.
  if (!ergebnis && ergebnis.error().kind() != tamrek_core::ErrorKind::Timeout &&
      base::ungewiss(ergebnis.error().grund())) {
    anlage.wiederholt = true;
    if (auto zweites = machen(anlage); zweites || !zweites.error().unbeantwortet())
      ergebnis = std::move(zweites);
  }
  // What was there before this attempt is refused another time, too.
  if (ergebnis || gibt_es_schon(ergebnis.error()) || nie_eingelassen(anlage, ergebnis.error()))
    nur_vermerken(versuch_beenden(store, anlage.marke));
  return Result<decltype(ergebnis)>(std::in_place, std::move(ergebnis));
}

}  // namespace tamrek_app
