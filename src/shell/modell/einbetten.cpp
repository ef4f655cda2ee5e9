#include "shell/modell/einbetten.h"

#include <algorithm>

#include "app/api.h"
#include "app/ausgenommen.h"
#include "app/einbetter.h"
#include "app/leser.h"
#include "base/leistung.h"
#include "base/schrittweite.h"
#include "base/try.h"
#include "base/zeit.h"
#include "search/queue.h"
#include "search/vektorindex.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/unversehrt.h"
#include "store/einbettung.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/postausgang.h"

namespace tamrek {

using namespace std::chrono_literals;
using tamrek_search::EmbedError;
namespace queue = tamrek_search::queue;

namespace {

enum class Runde { leer, weiter, spaeter };

using Texte = std::vector<tamrek_store::EinbettAuftrag>;

// Without those that the user keeps from models: they leave the queue.
tamrek_app::Result<Texte> erlaubte(tamrek_store::Store& store, uint32_t hoechstens) {
  const auto ausgenommene = TRY(tamrek_app::Ausgenommene::lesen(store));
  for (;;) {
    Texte texte = TRY(embed_pending(store, hoechstens));
    if (texte.empty()) return texte;
    Texte frei;
    for (auto& text : texte) {
      const auto absender =
          TRY(absender_von(store, text.account, std::string_view(text.key).substr(text.account.size() + 1)));
      if (absender && !ausgenommene.postfach(text.account) && !ausgenommene.absender(*absender))
        frei.push_back(std::move(text));
      else
        TRY(embed_done(store, text.key));
    }
    if (!frei.empty()) return frei;
  }
}

Texte wartende(AppState& state, uint32_t hoechstens) {
  auto leser = sperren(*state.zweitleser);  // to read them takes longer than a change of the user may wait
  if (!leser) return {};
  return erlaubte((*leser)->store(), hoechstens).value_or(Texte());
}

// What was kept from models and is no longer gets its vector, too.
class Freigegebenes {
public:
  void nachtragen(AppState& state) {
    auto leser = sperren(*state.leser);
    if (!leser) return;
    auto jetzt = tamrek_app::Ausgenommene::lesen((*leser)->store());
    leser->loslassen();
    if (!jetzt || (bekannt_ && *jetzt == *bekannt_)) return;
    if (std::exchange(bekannt_, std::move(*jetzt))) (void)alles_einbetten(state);  // else with the next start
  }

private:
  std::optional<tamrek_app::Ausgenommene> bekannt_;
};

// Why no text got its vector, if that has nothing to do with the texts.
const EmbedError* ausfall(const queue::Ladung& ladung) {
  for (const auto& jeder : ladung.vektoren)
    if (!jeder && jeder.error().any_text()) return &jeder.error();
  return nullptr;
}

// Repeats a failed round later and later, and not at all while the service refuses everything.
class Geduld {
public:
  explicit Geduld(AppState& state) : state_(state) {}

  std::chrono::seconds pause() const { return pause_; }
  bool vergeblich(const std::shared_ptr<tamrek_app::Einbetter>& modell) const {
    return abgewiesen_ && abgewiesen_ == modell;
  }
  void gelungen() {
    if (gemeldet_) state_.get().hinweise->setzen(Hinweisquelle::einbetten, std::nullopt);
    *this = Geduld(state_);
  }
  void gescheitert(const std::shared_ptr<tamrek_app::Einbetter>& modell, const EmbedError& fehler) {
    pause_ = std::max(fehler.wait(), std::min(2 * pause_, laengste));
    if (fehler.art() == EmbedError::Art::Refused) abgewiesen_ = modell;
    if (gemeldet_ || (++in_folge_ < 3 && !abgewiesen_)) return;
    gemeldet_ = true;
    state_.get().hinweise->setzen(
        Hinweisquelle::einbetten,
        "Die Suche nach Bedeutung kennt neue Nachrichten noch nicht. " + fehler.text());
  }

private:
  static constexpr std::chrono::seconds erste = 30s, laengste = 1h;
  std::reference_wrapper<AppState> state_;
  std::chrono::seconds pause_ = erste;
  int in_folge_ = 0;
  bool gemeldet_ = false;
  std::shared_ptr<tamrek_app::Einbetter> abgewiesen_;
};

Runde runde(AppState& state, base::Schrittweite& stapel, Geduld& geduld) {
  auto texte = wartende(state, stapel.weite());
  if (texte.empty()) return Runde::leer;
  auto kern = state.kern->lock();
  if (!kern) return Runde::leer;
  const auto modell = (*kern)->einbetter();
  const auto einbetter = (*kern)->text_einbetter();
  const auto vektoren = (*kern)->vektoren();
  kern->loslassen();
  if (!einbetter || geduld.vergeblich(modell)) return Runde::leer;

  const auto beginn = std::chrono::steady_clock::now();
  const queue::Ladung ladung = queue::rechnen(*einbetter, std::move(texte));
  auto wieder = state.kern->lock();
  if (!wieder) return Runde::leer;
  if (modell) unversehrt(*wieder, [&] { (*wieder)->einbettverbrauch_buchen(*modell, now_ms()); });
  if ((*wieder)->einbetter() != modell) return Runde::weiter;  // the user has chosen another one meanwhile
  // The texts keep their tries.
  if (const EmbedError* fehler = ausfall(ladung)) {
    stapel.gescheitert();
    geduld.gescheitert(modell, *fehler);
    return Runde::spaeter;
  }
  stapel.geschafft(ladung.texte.size(), std::chrono::steady_clock::now() - beginn);
  geduld.gelungen();

  wieder->loslassen();

  // On a connection of its own: writing may have to wait for others.
  auto leser = tamrek_app::Leser::oeffnen(state.datenverzeichnis);
  if (!leser) return Runde::spaeter;
  const auto abgelegt = queue::ablegen(leser->store(), *vektoren, ladung, [&](const auto& eintragen) {
    auto kern = state.kern->lock();
    if (!kern || (*kern)->einbetter() != modell) return;
    unversehrt(*kern, eintragen);
  });
  if (!abgelegt) leistung::fehler("Einbettungen nicht abgelegt: " + abgelegt.error().text());
  // Without any failure a sync was just quicker with all of them.
  const bool weiter = abgelegt && (abgelegt->embedded > 0 || abgelegt->deferred + abgelegt->given_up == 0);
  return weiter ? Runde::weiter : Runde::spaeter;
}

// What isn't on the disk when the program ends has to be made again, and a model may want money for that.
void vektoren_sichern(AppState& state) {
  std::shared_ptr<tamrek_search::Vektorindex> vektoren;
  if (auto kern = state.kern->lock()) vektoren = (*kern)->vektoren();
  if (vektoren) vektoren->sichern(/*force=*/true);
}

}  // namespace

tamrek_app::Result<void> alles_einbetten(AppState& state) {
  std::shared_ptr<tamrek_search::Vektorindex> vektoren;
  TRY(kern_schrittweise(state, "kern")([&](tamrek_app::Api& kern) -> tamrek_app::Result<void> {
    if (kern.einbetter()) vektoren = kern.vektoren();
    return {};
  }));
  if (!vektoren) return {};
  auto leser = TRY(tamrek_app::Leser::oeffnen(state.datenverzeichnis));
  TRY(leser.store().fuer_grosse_mengen());
  for (const std::string& konto : TRY(accounts(leser.store())))
    TRY(tamrek_app::Api::einbettungen_nachtragen(leser.store(), *vektoren, konto, now_ms()));
  return {};
}

void einbetten_starten(AppState& state) {
  state.pool->keep("Einbettungen", [&state] {
    // How many texts go into one request. A model on an ordinary computer may need a second for each, and an
    // answer that takes too long is lost with all its work.
    base::Schrittweite stapel(64, 64, 10s);
    Geduld geduld(state);
    Freigegebenes freigegebenes;
    constexpr auto anfangs = 3s, laengstens = 30s;  // a sync takes the new ones itself
    for (auto ruhe = anfangs; pause(state, ruhe); ruhe = std::min(2 * ruhe, laengstens)) {
      freigegebenes.nachtragen(state);
      Runde ergebnis = Runde::weiter;
      while ((ergebnis = runde(state, stapel, geduld)) == Runde::weiter) {
        ruhe = anfangs;
        if (!pause(state, 20ms)) break;  // others want the kernel, too
      }
      if (ruhe == anfangs) vektoren_sichern(state);
      if (ergebnis == Runde::spaeter) pause(state, geduld.pause());
    }
  });
}

}  // namespace tamrek
