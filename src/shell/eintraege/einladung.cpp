#include "shell/eintraege/einladung.h"
#include "app/leser/aenderungen.h"

#include <future>
#include <map>
#include <mutex>

#include "app/anbieter.h"
#include "base/zeit.h"
#include "shell/abgleich/postausgang.h"
#include "store/kennungen.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"

namespace tamrek {

namespace {

// Exchange has done so itself when the answer came, Microsoft 365 leaves it to its programs. For the outbox
// it is the same.
tamrek_app::Result<void> wegwerfen(tamrek_store::Store& store, const std::string& konto,
                                   const std::string& nachricht) {
  const auto zeile = TRY(message_row(store, konto, TRY(heutige_kennung(store, konto, nachricht))));
  if (!zeile) return {};  // on its way there
  if (im_papierkorb(TRY(mail_folders(store, konto)), zeile->folder)) return {};
  TRY(tamrek_app::loeschen(store, konto, zeile->id, now_ms()));
  return {};
}

// Equal answers to one invitation that come together are one: somebody has clicked twice, or answers in two
// windows. The organiser hears it once, and all who asked hear what became of it.
template <class F>
Result<void> gemeinsam(const std::string& einladung, const std::string& antwort, F&& geben) {
  constexpr int64_t zusammen_ms = 10'000;
  struct Gegeben {
    std::string antwort;
    int64_t um;
    std::shared_future<Result<void>> ausgang;
  };
  static std::mutex mutex;
  static std::map<std::string, Gegeben> gegebene;

  std::promise<Result<void>> ausgang;
  {
    std::unique_lock lock(mutex);
    const int64_t jetzt = laufzeit_ms();
    std::erase_if(gegebene, [&](const auto& paar) {
      const Gegeben& g = paar.second;
      return jetzt - g.um > zusammen_ms &&
             g.ausgang.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    if (const auto g = gegebene.find(einladung); g != gegebene.end() && g->second.antwort == antwort) {
      const auto gleiche = g->second.ausgang;
      lock.unlock();
      return gleiche.get();
    }
    gegebene.insert_or_assign(einladung, Gegeben{antwort, jetzt, ausgang.get_future().share()});
  }
  Result<void> gegeben = geben();
  if (!gegeben) {  // the next attempt is a new one
    const std::lock_guard lock(mutex);
    gegebene.erase(einladung);
  }
  ausgang.set_value(gegeben);
  return gegeben;
}

}  // namespace

Result<void> einladung_beantworten(AppState& state, const Kontowahl& konto, const std::string& nachricht,
                                   tamrek_core::Einladungsantwort antwort,
                                   const std::optional<std::string>& kommentar, bool senden) {
  auto postfach = TRY(state.postfaecher->oeffnen(konto));
  const std::string was =
      std::to_string(static_cast<int>(antwort)) + (senden ? " " + kommentar.value_or("") : "");
  const std::string einladung = state.datenverzeichnis.string() + " " + postfach.konto() + " " + nachricht;
  TRY(gemeinsam(einladung, was, [&]() -> Result<void> {
    TRY(postfach.einladung_beantworten(nachricht, antwort, kommentar, senden,
                                       [&](tamrek_store::Store& store, const std::string& id) {
                                         return wegwerfen(store, postfach.konto(), id);
                                       }));
    return {};
  }));
  ++*state.sync_stand;
  postausgang_im_hintergrund(state);
  return {};
}

}  // namespace tamrek
