#include "shell/einbetten.h"

#include <algorithm>

#include "app/api.h"
#include "app/einbetter.h"
#include "app/leser.h"
#include "base/leistung.h"
#include "base/zeit.h"
#include "search/queue.h"
#include "shell/hintergrund.h"

namespace tamrek {

using namespace std::chrono_literals;
using tamrek_search::EmbedError;
namespace queue = tamrek_search::queue;

namespace {

enum class Runde { leer, weiter, spaeter };

using Texte = std::vector<tamrek_store::EinbettAuftrag>;

Texte wartende(AppState& state) {
  constexpr uint32_t texte_je_anfrage = 64;
  auto leser = state.leser->lock();
  if (!leser) return {};
  return (*leser)->store().embed_pending(texte_je_anfrage, tamrek_store::Store::haengt_ab).value_or(Texte());
}

Runde runde(AppState& state) {
  auto texte = wartende(state);
  if (texte.empty()) return Runde::leer;
  auto kern = state.kern->lock();
  if (!kern) return Runde::leer;
  const auto modell = (*kern)->einbetter();
  const auto einbetter = (*kern)->text_einbetter();
  kern->loslassen();
  if (!einbetter) return Runde::spaeter;

  const queue::Ladung ladung = queue::rechnen(*einbetter, std::move(texte));
  // A model that cannot be reached says nothing about the texts; they keep their tries.
  const bool erreicht = std::ranges::none_of(ladung.vektoren, [](const auto& jeder) {
    return !jeder && jeder.error().art() == EmbedError::Art::Unreachable;
  });
  if (!erreicht) return Runde::spaeter;

  auto wieder = state.kern->lock();
  if (!wieder) return Runde::leer;
  (*wieder)->einbettverbrauch_buchen(now_ms());
  if ((*wieder)->einbetter() != modell) return Runde::weiter;  // the user has chosen another one meanwhile
  const auto abgelegt = queue::ablegen((*wieder)->store(), (*wieder)->index(), ladung);
  if (!abgelegt) leistung::fehler("Einbettungen nicht abgelegt: " + abgelegt.error().text());
  // Without any failure a sync was just quicker with all of them.
  const bool weiter = abgelegt && (abgelegt->embedded > 0 || abgelegt->deferred + abgelegt->given_up == 0);
  return weiter ? Runde::weiter : Runde::spaeter;
}

}  // namespace

void einbetten_starten(AppState& state) {
  state.pool->post([&state] {
    while (pause(state, 3s)) {
      Runde ergebnis = Runde::weiter;
      while ((ergebnis = runde(state)) == Runde::weiter) pause(state, 20ms);  // others want the kernel, too
      if (ergebnis == Runde::spaeter) pause(state, 60s);
    }
  });
}

}  // namespace tamrek
