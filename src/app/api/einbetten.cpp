#include <algorithm>
#include <limits>
#include <set>

#include "app/api.h"
#include "app/ausgenommen.h"
#include "app/einbetter.h"
#include "base/leistung.h"
#include "base/result.h"
#include "base/try.h"
#include "search/vektorindex.h"
#include "store/assistent.h"
#include "store/konten.h"
#include "store/ordner.h"
#include "sync/aufnahme.h"

// The vectors that the search by meaning finds mail with.
namespace tamrek_app {

using tamrek_search::EmbedError;
namespace queue = tamrek_search::queue;

base::Result<Endpunkteinbetter::Vektoren, EmbedError> Endpunkteinbetter::embed(
    const std::vector<std::string>& texte, std::stop_token stop) {
  std::stop_source eines_von_beiden;
  const auto anhalten = [&] { eines_von_beiden.request_stop(); };
  const std::stop_callback der_rufende(stop, anhalten), das_ende(ende_.get_token(), anhalten);
  auto ergebnis = anbieter_.einbetten(texte, eines_von_beiden.get_token());
  if (const auto verbrauch = ergebnis ? ergebnis->verbrauch : ergebnis.error().verbrauch(); verbrauch.summe())
    verbrauch_.lock_trotzdem()->push_back(verbrauch);
  if (!ergebnis) {
    const auto& fehler = ergebnis.error();
    const auto ausfall = fehler.ausfall();
    return std::unexpected(!ausfall ? EmbedError::model(fehler.text(), fehler.grund())
                           : ausfall->dauerhaft
                               ? EmbedError::refused(fehler.text(), fehler.grund())
                               : EmbedError::unreachable(fehler.text(), ausfall->warten, fehler.grund()));
  }
  return std::move(ergebnis->vektoren);
}

Result<uint64_t> Api::einbetter_setzen(const Zugriff& kern, const std::shared_ptr<Einbetter>& neu,
                                       std::optional<uint64_t> breite) {
  constexpr const char* herkunft = "llm_einbett_herkunft";  // the model that made the vectors
  const std::string modell = neu ? neu->modellname() : "";
  uint64_t verworfen = 0;
  std::shared_ptr<tamrek_search::Vektorindex> vektoren;
  bool geleert = false;
  if (neu) {
    TRY(kern([&](Api& api) -> Result<void> {
      vektoren = api.vektoren();
      return {};
    }));
    vektoren->laden();
    (void)vektoren->abwarten(std::chrono::seconds(10));  // or nobody knew how many are dropped
  }
  TRY(kern([&](Api& api) -> Result<void> {
    // The vectors stay when the model goes: with the same one they are good again.
    if (neu) {
      vektoren = api.vektoren();
      auto bisher = TRY(meta(api.store(), herkunft));
      if (!bisher) bisher = TRY(meta(api.store(), "llm_einbett_modell"));
      // What lies on the disk must never pass for this model's. Until it is gone it counts as nobody's.
      if (bisher != modell) TRY(set_meta(api.store(), herkunft, ""));
      const uint64_t vorher = vektoren->anzahl();
      geleert = vektoren->breite_setzen(breite.value_or(vektoren->breite()), bisher != modell);
      if (geleert) verworfen = vorher;
      TRY(set_meta(api.store(), "llm_einbett_breite", std::to_string(vektoren->breite())));
      TRY(set_meta(api.store(), "llm_einbett_modell", modell));
      api.einbettungen_nachtragen_ = true;
    }
    if (const auto alter = std::exchange(api.einbetter_, neu)) alter->beenden();
    return {};
  }));
  if (!neu) return 0;
  if (const auto geschrieben = geleert ? vektoren->abwarten() : tamrek_search::Result<void>(); !geschrieben) {
    tamrek::leistung::fehler(geschrieben.error().text());
    return verworfen;
  }
  TRY(kern([&](Api& api) -> Result<void> {
    if (api.einbetter_ == neu) TRY(set_meta(api.store(), herkunft, modell));
    return {};
  }));
  return verworfen;
}

void Api::einbettverbrauch_buchen(Einbetter& einbetter, int64_t now) {
  for (const auto& verbrauch : einbetter.verbrauch_nehmen())
    if (const auto gebucht = verbrauch_eintragen(store(), {.konto = konto_id(),
                                                           .anlass = "einbettung",
                                                           .modell = einbetter.modellname(),
                                                           .eingabe_token = verbrauch.eingabe_token,
                                                           .geschaetzt = verbrauch.geschaetzt,
                                                           .wann_ms = now});
        !gebucht)
      tamrek::leistung::fehler("Einbettungsverbrauch nicht buchbar: " + gebucht.error().text());
}

std::shared_ptr<tamrek_search::Embedder> Api::text_einbetter() {
  if (einbetter_) return einbetter_;
  if (vektoren()->breite() != tamrek_search::demo_breite) return nullptr;
  return std::make_shared<tamrek_search::DemoEmbedder>();
}

Result<uint64_t> Api::einbettungen_nachtragen(tamrek_store::Store& store,
                                              const tamrek_search::Vektorindex& vektoren,
                                              const std::string& konto, int64_t now) {
  if (!vektoren.geladen() || TRY(Ausgenommene::lesen(store)).postfach(konto)) return 0;
  std::set<std::string> auslassen;
  for (const auto& ordner : TRY(mail_folders(store, konto)))
    if (!tamrek_sync::durchsuchbar(ordner)) auslassen.insert(ordner.id);
  return TRY(queue::nachtragen(store, vektoren, konto, now, auslassen));
}

}  // namespace tamrek_app
