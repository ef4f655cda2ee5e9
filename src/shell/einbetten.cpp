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

// How many texts go into one request. A model on an ordinary computer may need a second for each, and an
// answer that takes too long is lost with all its work.
class Stapel {
public:
  uint32_t groesse() const { return groesse_; }
  void gelungen(size_t texte, std::chrono::duration<double> dauer) {
    const double passend = static_cast<double>(texte) * (soll / std::max(dauer, kuerzeste));
    groesse_ = static_cast<uint32_t>(std::clamp(passend, 1.0, std::min(2.0 * groesse_, hoechstens)));
  }
  void gescheitert() { groesse_ = std::max(1u, groesse_ / 4); }

private:
  static constexpr std::chrono::duration<double> soll = 10s, kuerzeste = 1ms;
  static constexpr double hoechstens = 64;
  uint32_t groesse_ = 64;
};

Texte wartende(AppState& state, uint32_t hoechstens) {
  auto leser = state.leser->lock();
  if (!leser) return {};
  return (*leser)->store().embed_pending(hoechstens, tamrek_store::Store::haengt_ab).value_or(Texte());
}

Runde runde(AppState& state, Stapel& stapel) {
  auto texte = wartende(state, stapel.groesse());
  if (texte.empty()) return Runde::leer;
  auto kern = state.kern->lock();
  if (!kern) return Runde::leer;
  const auto modell = (*kern)->einbetter();
  const auto einbetter = (*kern)->text_einbetter();
  kern->loslassen();
  if (!einbetter) return Runde::spaeter;

  const auto beginn = std::chrono::steady_clock::now();
  const queue::Ladung ladung = queue::rechnen(*einbetter, std::move(texte));
  // A model that cannot be reached says nothing about the texts; they keep their tries.
  const bool erreicht = std::ranges::none_of(ladung.vektoren, [](const auto& jeder) {
    return !jeder && jeder.error().art() == EmbedError::Art::Unreachable;
  });
  if (!erreicht) {
    stapel.gescheitert();
    return Runde::spaeter;
  }
  stapel.gelungen(ladung.texte.size(), std::chrono::steady_clock::now() - beginn);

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
    Stapel stapel;
    while (pause(state, 3s)) {
      Runde ergebnis = Runde::weiter;
      while ((ergebnis = runde(state, stapel)) == Runde::weiter)
        pause(state, 20ms);  // others want the kernel, too
      if (ergebnis == Runde::spaeter) pause(state, 60s);
    }
  });
}

}  // namespace tamrek
