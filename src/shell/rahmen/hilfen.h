#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "app/leser.h"
#include "app/leser/mail.h"
#include "app/postfaecher.h"
#include "base/at_end.h"
#include "base/try.h"
#include "base/zeit.h"
#include "shell/rahmen/hinweise.h"
#include "shell/rahmen/rufer.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

// What the commands have in common.
namespace tamrek {

using tamrek_app::Kontowahl;
using tamrek_app::Leser;

// Refuses all callers but the user at the main window.
inline Result<void> im_hauptfenster(
    const Rufer& rufer, const char* sonst = "Der Mitarbeiter ist nur im Vemra-Hauptfenster bedienbar.") {
  return rufer.ist_hauptfenster() ? Result<void>() : std::unexpected(sonst);
}

// The body for a function of the read view whose account comes first there, but last among a command's
// arguments.
template <class R, class... P>
auto konto_zuletzt(R (*lesen)(tamrek_store::Store&, const Kontowahl&, P...)) {
  return [lesen](tamrek_store::Store& store, P... argumente, Kontowahl konto) {
    return lesen(store, konto, argumente...);
  };
}

// Says what a server has refused to tell a meeting's guests, until they know.
inline void mitteilung_zeigen(AppState& state, const tamrek_app::Postfach& postfach) {
  if (const auto& mitteilung = postfach.mitteilung())
    state.hinweise->setzen(Hinweisquelle::teilnehmer, mitteilung->klage, mitteilung->termin);
}

// The body for an operation of Postfach; the account is the last of the command's arguments.
template <class R, class... P>
auto am_postfach(R (tamrek_app::Postfach::*operation)(P...)) {
  return [operation](AppState& state, P... argumente, Kontowahl konto) -> R {
    auto postfach = TRY(state.postfaecher->oeffnen(konto));
    const base::AtEnd danach([&] { mitteilung_zeigen(state, postfach); });
    return (postfach.*operation)(argumente...);
  };
}

// The id that a message has by now. One that lies here needs no server, and after the start there is none
// until the keychain is open. One that another device has just filed is fetched, so that may take a moment.
inline std::string nachricht_suchen(AppState& state, const Kontowahl& konto, const std::string& id) {
  if (const auto leser = sperren(*state.leser, "leser"))
    if (auto hier = tamrek_app::nachricht_hier(**leser, konto, id); hier && *hier) return std::move(**hier);
  auto postfach = state.postfaecher->oeffnen(konto);
  return postfach ? postfach->nachricht_suchen(id).value_or(id) : id;
}

// Has the lists read again when the change went well.
template <class T>
tamrek_app::Result<T> listen_neu(AppState& state, tamrek_app::Result<T> ergebnis) {
  if (ergebnis) ++*state.sync_stand;
  return ergebnis;
}

// As am_postfach(), for changes after which the lists are read again.
template <class R, class... P>
auto postfach_aendern(R (tamrek_app::Postfach::*operation)(P...)) {
  return [rufen = am_postfach(operation)](AppState& state, P... argumente, Kontowahl konto) -> R {
    return listen_neu(state, rufen(state, argumente..., konto));
  };
}

}  // namespace tamrek
