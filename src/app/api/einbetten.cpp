#include <algorithm>
#include <limits>
#include <set>

#include "app/api.h"
#include "app/ausgenommen.h"
#include "app/einbetter.h"
#include "base/leistung.h"
#include "base/try.h"
#include "search/vektorindex.h"
#include "sync/aufnahme.h"

// The vectors that the search by meaning finds mail with.
namespace tamrek_app {

using tamrek_search::EmbedError;
namespace queue = tamrek_search::queue;

std::expected<Endpunkteinbetter::Vektoren, EmbedError> Endpunkteinbetter::embed(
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
    return std::unexpected(!ausfall             ? EmbedError::model(fehler.text())
                           : ausfall->dauerhaft ? EmbedError::refused(fehler.text())
                                                : EmbedError::unreachable(fehler.text(), ausfall->warten));
  }
  return std::move(ergebnis->vektoren);
}

ApiResult<uint64_t> Api::einbetter_setzen(std::shared_ptr<Einbetter> neu, uint64_t breite) {
  // The vectors stay when the model goes: with the same one they are good again.
  if (neu) {
    constexpr const char* herkunft = "llm_einbett_herkunft";  // the model that made the vectors
    const std::string modell = neu->modellname();
    auto bisher = TRY(store().meta(herkunft));
    if (!bisher) bisher = TRY(store().meta("llm_einbett_modell"));
    const uint64_t vorher = vektoren()->anzahl();
    const bool geleert = vektoren()->breite_setzen(breite, vorher > 0 && bisher != modell);
    // What lies on the disk must never pass for this model's. When the library doesn't answer, all stays as
    // it is.
    if (geleert) TRY(vektoren()->abwarten(std::chrono::seconds(10)));
    TRY(store().set_meta("llm_einbett_breite", std::to_string(breite)));
    TRY(store().set_meta(herkunft, modell));
    TRY(store().set_meta("llm_einbett_modell", modell));
    if (einbetter_) einbetter_->beenden();
    einbetter_ = std::move(neu);
    einbettungen_nachtragen_ = true;
    return geleert ? vorher : 0;
  }
  if (einbetter_) std::exchange(einbetter_, nullptr)->beenden();
  return 0;
}

void Api::einbettverbrauch_buchen(Einbetter& einbetter, int64_t now) {
  for (const auto& verbrauch : einbetter.verbrauch_nehmen())
    if (const auto gebucht = store().verbrauch_buchen(konto_id(), "einbettung", einbetter.modellname(),
                                                      verbrauch.eingabe_token, 0, now, verbrauch.geschaetzt);
        !gebucht)
      tamrek::leistung::fehler("Einbettungsverbrauch nicht buchbar: " + gebucht.error().text());
}

std::shared_ptr<tamrek_search::Embedder> Api::text_einbetter() {
  if (einbetter_) return einbetter_;
  if (vektoren()->breite() != tamrek_search::demo_breite) return nullptr;
  return std::make_shared<tamrek_search::DemoEmbedder>();
}

ApiResult<uint64_t> Api::einbettungen_nachtragen(const std::string& konto, int64_t now) {
  if (!vektoren()->geladen() || TRY(Ausgenommene::lesen(store())).postfach(konto)) return 0;
  std::set<std::string> auslassen;
  for (const auto& ordner : TRY(store().folders(konto)))
    if (!tamrek_sync::durchsuchbar(ordner)) auslassen.insert(ordner.id);
  TRY(queue::autoantworten_austragen(store()));
  return TRY(queue::nachtragen(store(), *vektoren(), konto, now, auslassen));
}

}  // namespace tamrek_app
