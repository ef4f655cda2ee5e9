#pragma once

#include "app/kern_hilfen.h"
#include "shell/befehle/konto.h"
#include "shell/hinweise.h"
#include "shell/postausgang.h"
#include "shell/zustand.h"

namespace tamrek {

// The program's shared state with a mailbox on a simulated Exchange server behind it, without its kernel.
struct MitPostfach : tamrek_app::Kern<postfach::Exchange> {
  MitPostfach() {
    OK(api.konto_merken(postfach::anna));
    postfach();
    state.datenverzeichnis = daten.pfad;
    state.postfaecher = postfaecher;
    state.postausgang = std::make_shared<Postausgang>();
    state.konten = std::make_shared<Kontenstand>();
    state.hinweise = std::make_shared<Hinweise>();
    state.pool = std::shared_ptr<base::Pool>(std::shared_ptr<void>(), &pool);
  }

  AppState state;
  base::Pool pool;  // ends first: its tasks use the state until then
};

}  // namespace tamrek
