#pragma once

#include "app/kern_hilfen.h"
#include "app/leser.h"
#include "shell/abgleich/abgleichstand.h"
#include "shell/abgleich/postausgang.h"
#include "shell/dateien/anhangdateien.h"
#include "shell/konten/kontenstand.h"
#include "shell/rahmen/angefangenes.h"
#include "shell/rahmen/hinweise.h"
#include "shell/rahmen/zustand.h"

namespace tamrek {

// The program's shared state with a mailbox on a simulated server behind it, without its kernel.
template <class Anbieter>
struct MitPostfachBei : tamrek_app::Kern<Anbieter> {
  MitPostfachBei() {
    OK(this->api.konto_merken(postfach::anna));
    this->postfach();
    const auto& daten = this->daten;
    state.datenverzeichnis = daten.pfad;
    state.pool = std::shared_ptr<base::Pool>(std::shared_ptr<void>(), &pool);
    for (auto* leser : {&state.leser, &state.zweitleser})
      *leser = std::make_shared<base::Sperre<tamrek_app::Leser>>(OK(tamrek_app::Leser::oeffnen(daten.pfad)));
    state.postfaecher = this->postfaecher;
    state.angefangenes =
        std::make_shared<Angefangenes>(daten.pfad / "angefangen", pool, std::chrono::milliseconds(50));
    state.anhangholungen = std::make_shared<Anhangholungen>();
    state.abgleich = std::make_shared<Abgleichstand>();
    state.postausgang = std::make_shared<Postausgang>(state);
    state.konten = std::make_shared<Kontenstand>();
    state.hinweise = std::make_shared<Hinweise>();
  }

  AppState state;
  base::Pool pool;  // ends first: its tasks use the state until then
};
using MitPostfach = MitPostfachBei<postfach::Exchange>;

}  // namespace tamrek
